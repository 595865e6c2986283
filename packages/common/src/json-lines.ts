import fs from 'node:fs';
import path from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import type { WriteOptions } from './files.ts';

const LF = 10;
const CHUNK = 1 << 20;

/**
 * Appends one record as one whole line in a single write. When a crash left the last line without its line feed,
 * the new line begins on a line of its own, so that the torn one cannot swallow it.
 */
export function appendLine(file: string, record: unknown, options: WriteOptions = {}): void {
  appendLines(file, [record], options);
}

export function appendLines(file: string, records: unknown[], options: WriteOptions = {}): void {
  if (records.length === 0) return;
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const handle = fs.openSync(file, 'a+', options.private ? 0o600 : 0o644);
  try {
    const lines = records.map((record) => `${typeof record === 'string' ? record : JSON.stringify(record)}\n`).join('');
    const data = Buffer.from(endsOpen(handle) ? `\n${lines}` : lines);
    const written = fs.writeSync(handle, data);
    if (written < data.length) throw new Error(`only ${written} of ${data.length} bytes written to ${file}`); // disk full
  } finally {
    fs.closeSync(handle);
  }
}

function endsOpen(handle: number): boolean {
  const { size } = fs.fstatSync(handle);
  if (size === 0) return false;
  const last = Buffer.alloc(1);
  fs.readSync(handle, last, 0, 1, size - 1);
  return last[0] !== LF;
}

/** All records of a JSON Lines file, oldest first. Damaged lines are skipped; a missing file has none. */
export function readLines<T = Record<string, unknown>>(file: string): T[] {
  return [...eachLine<T>(file)];
}

/** The same records one by one, without holding the whole file. */
export function* eachLine<T = Record<string, unknown>>(file: string, from = 0): Generator<T> {
  for (const line of eachTextLine(file, from)) {
    const record = parseRecord<T>(line);
    if (record !== undefined) yield record;
  }
}

/** The raw lines of a text file, cut at line feeds alone, empty ones left out. */
export function* eachTextLine(file: string, from = 0): Generator<string> {
  const handle = openFile(file);
  if (handle === null) return;
  try {
    const decoder = new StringDecoder('utf8');
    const chunk = Buffer.allocUnsafe(CHUNK);
    let rest = '';
    let at = from;
    for (;;) {
      const size = fs.readSync(handle, chunk, 0, CHUNK, at);
      at += size;
      const lines = (rest + (size ? decoder.write(chunk.subarray(0, size)) : decoder.end())).split('\n');
      rest = size ? lines.pop()! : '';
      for (const line of lines) if (line.trim()) yield line;
      if (!size) return;
    }
  } finally {
    fs.closeSync(handle);
  }
}

/** The newest records first, read from the end of the file: the first few cost the same however long the log is. */
export function* eachLineBackwards<T = Record<string, unknown>>(file: string): Generator<T> {
  for (const line of eachTextLineBackwards(file)) {
    const record = parseRecord<T>(line);
    if (record !== undefined) yield record;
  }
}

/** The raw lines from the last to the first, empty ones left out. */
export function* eachTextLineBackwards(file: string): Generator<string> {
  const handle = openFile(file);
  if (handle === null) return;
  try {
    let at = fs.fstatSync(handle).size;
    let rest: Buffer = Buffer.alloc(0);
    while (at > 0) {
      const size = Math.min(64 << 10, at);
      at -= size;
      const chunk = Buffer.allocUnsafe(size);
      fs.readSync(handle, chunk, 0, size, at);
      const joined = rest.length ? Buffer.concat([chunk, rest]) : chunk;
      let end = joined.length;
      for (let i = joined.lastIndexOf(LF, end - 1); i >= 0; i = i > 0 ? joined.lastIndexOf(LF, i - 1) : -1) {
        const line = joined.toString('utf8', i + 1, end);
        if (line.trim()) yield line;
        end = i;
      }
      rest = joined.subarray(0, end);
    }
    const line = rest.toString('utf8');
    if (line.trim()) yield line;
  } finally {
    fs.closeSync(handle);
  }
}

/** Null when there is no such file, or none that can be read. */
function openFile(file: string): number | null {
  try {
    const handle = fs.openSync(file, 'r');
    if (fs.fstatSync(handle).isFile()) return handle;
    fs.closeSync(handle);
  } catch {}
  return null;
}

function parseRecord<T>(line: string): T | undefined {
  try {
    const value = JSON.parse(line);
    return value !== null && typeof value === 'object' ? (value as T) : undefined;
  } catch {
    return undefined;
  }
}
