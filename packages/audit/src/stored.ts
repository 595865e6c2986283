import fs from 'node:fs';
import { cutPoints, eachTextLineBackwards, readJson } from '#common';
import type { AuditEntry } from '#contracts/audit';
import { parseLine } from './chain.ts';

/** The end of a chain, which the next entry links to. */
export interface Tail {
  seq: number;
  hash: string;
}

/** The last entries of a file, oldest first, and how many lines stand before them. */
export function readNewest(
  file: string,
  limit: number,
  onWarn: (message: string) => void,
): { entries: AuditEntry[]; older: number } {
  const entries: AuditEntry[] = [];
  let read = 0;
  for (const line of eachTextLineBackwards(file)) {
    if (entries.length >= limit) return { entries: entries.reverse(), older: countLines(file) - read };
    read++;
    const entry = parseLine(line);
    if (entry) entries.push(entry as unknown as AuditEntry);
    else onWarn(`审计文件存在无法解析的行，已跳过: ${cutPoints(line.trim(), 80)}`);
  }
  return { entries: entries.reverse(), older: 0 };
}

function countLines(file: string): number {
  const handle = fs.openSync(file, 'r');
  try {
    const chunk = Buffer.allocUnsafe(1 << 20);
    let lines = 0;
    let last = 10;
    for (let size = fs.readSync(handle, chunk); size > 0; size = fs.readSync(handle, chunk)) {
      const part = chunk.subarray(0, size);
      for (let at = part.indexOf(10); at >= 0; at = part.indexOf(10, at + 1)) lines++;
      last = part[size - 1]!;
    }
    return last === 10 ? lines : lines + 1;
  } finally {
    fs.closeSync(handle);
  }
}

/**
 * The head file carries the chain over a rotation. When a crash came between an entry and its head, the entry leads;
 * when the head is ahead of the entries, some were deleted, and the next link shows it.
 */
export function findTail(headFile: string, index: AuditEntry[]): Tail | null {
  const head = tailOf(readJson<Partial<Tail> | null>(headFile, null));
  const last = tailOf(index.findLast((entry) => entry.hash));
  if (!head || !last) return head ?? last;
  return last.seq > head.seq || head.seq === 0 ? last : head;
}

function tailOf(record: Partial<Tail> | null | undefined): Tail | null {
  return record?.hash ? { seq: Number(record.seq) || 0, hash: record.hash } : null;
}

/** Not flushed to the disk: after a power cut the last entry of the log leads anyway. */
export function writeHead(headFile: string, head: Tail & { at: string }): void {
  const temporary = `${headFile}.tmp-${process.pid}`;
  fs.writeFileSync(temporary, JSON.stringify(head));
  fs.renameSync(temporary, headFile);
}
