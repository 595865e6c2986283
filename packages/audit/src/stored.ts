import fs from 'node:fs';
import { cutPoints, eachLine, eachTextLine, eachTextLineBackwards, parseRecord, readJson, replaceFile } from '#common';
import type { AuditEntry } from '#contracts/audit';

/** The end of a chain, which the next entry links to. */
export interface Tail {
  seq: number;
  hash: string;
}

/** The last entries of a file, oldest first, and how many stand before them. */
export function readNewest(
  file: string,
  limit: number,
  onWarn: (message: string) => void,
): { entries: AuditEntry[]; older: number } {
  const entries: AuditEntry[] = [];
  let read = 0;
  for (const line of eachTextLineBackwards(file)) {
    if (entries.length >= limit)
      return { entries: entries.toReversed(), older: countOlder(file, entries.at(-1), read) };
    read++;
    const entry = parseRecord<AuditEntry>(line);
    if (entry) entries.push(entry);
    else onWarn(`审计文件存在无法解析的行，已跳过: ${cutPoints(line.trim(), 80)}`);
  }
  return { entries: entries.toReversed(), older: 0 };
}

/** Entries of a chain are numbered, so that a long one need not be read from its beginning. */
function countOlder(file: string, oldest: AuditEntry | undefined, read: number): number {
  const [first] = eachLine<AuditEntry>(file);
  if (first?.seq && oldest?.seq) return Math.max(0, oldest.seq - first.seq);
  return eachTextLine(file).reduce((lines) => lines + 1, 0) - read;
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

/**
 * Written over in place, which takes a tenth of the time of a replacement: should it break off, the last entry of the log
 * leads anyway. `alone`: there is no such entry, since the log begins anew.
 */
export function writeHead(headFile: string, head: Tail & { at: string }, { alone = false } = {}): void {
  const text = JSON.stringify(head);
  if (alone || !overwrite(headFile, text)) replaceFile(headFile, text, { flush: alone });
}

/** False when there is no file yet. */
function overwrite(file: string, text: string): boolean {
  let handle: number;
  try {
    handle = fs.openSync(file, 'r+');
  } catch {
    return false;
  }
  try {
    const length = fs.writeSync(handle, text, 0);
    if (fs.fstatSync(handle).size > length) fs.ftruncateSync(handle, length);
    return true;
  } finally {
    fs.closeSync(handle);
  }
}
