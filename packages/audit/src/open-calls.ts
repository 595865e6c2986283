import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { isRecord, patiently, readJson, replaceFile } from '#common';
import type { AuditInput } from '#contracts/audit';

/** A call that was sent and whose end is not recorded yet. Each is a file of its own beside the log. */
interface OpenCall {
  /** When it began, in milliseconds since 1970. */
  at: number;
  call: AuditInput;
}

const folderOf = (logFile: string) => `${logFile}.open`;

/** Notes a call, and gives back what forgets it. */
export function openCall(logFile: string, call: AuditInput): () => void {
  const file = path.join(folderOf(logFile), `${randomUUID()}.json`);
  const note: OpenCall = { at: Date.now(), call };
  replaceFile(file, JSON.stringify(note));
  return () => patiently(() => fs.rmSync(file, { force: true }));
}

/** The calls that ended with their process, each handed over once: `enter` must have recorded it when it returns. */
export function takeOpenCalls(logFile: string, enter: (open: OpenCall) => void): void {
  const folder = folderOf(logFile);
  if (!fs.existsSync(folder)) return;
  for (const name of fs.readdirSync(folder).filter((one) => one.endsWith('.json'))) {
    const file = path.join(folder, name);
    const open = readJson<OpenCall | null>(file, null, isRecord);
    if (open) enter(open);
    fs.rmSync(file, { force: true });
  }
}
