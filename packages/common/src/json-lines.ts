import fs from 'node:fs';
import { openToWrite, patiently, type WriteOptions } from './files.ts';
import { splitLines } from './processes.ts';
import { isRecord, parseJson } from './text.ts';

const LF = 10;
const CHUNK = 1 << 20;

/**
 * Appends one record as one whole line in a single write. When a crash left the last line without its line feed,
 * the new line begins on a line of its own, so that the torn one cannot swallow it.
 */
export function appendLine(file: string, record: unknown, options?: WriteOptions): void {
  appendLines(file, [record], options);
}

/** `private` counts for a file that does not exist yet. */
export function appendLines(file: string, records: unknown[], options: WriteOptions = {}): void {
  if (records.length === 0) return;
  const handle = openToWrite(file, 'a+', options.private ? 0o600 : 0o644);
  try {
    const { size } = fs.fstatSync(handle);
    const lines = records.map((record) => `${typeof record === 'string' ? record : JSON.stringify(record)}\n`).join('');
    const data = Buffer.from(endsOpen(handle, size) ? `\n${lines}` : lines);
    const written = fs.writeSync(handle, data);
    if (written === data.length) return;
    // The disk is full. Half a line would stay for good, and a log that proves itself would count as forged.
    fs.truncateSync(file, size); // by its name: on Windows a handle that appends can't shorten the file
    throw new Error(`only ${written} of ${data.length} bytes written to ${file}`);
  } finally {
    fs.closeSync(handle);
  }
}

function endsOpen(handle: number, size: number): boolean {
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
export function* eachLine<T = Record<string, unknown>>(file: string): Generator<T> {
  for (const line of eachTextLine(file)) {
    const record = parseRecord<T>(line);
    if (record !== undefined) yield record;
  }
}

/** The raw lines of a text file, cut at line feeds alone, empty ones left out. */
export function* eachTextLine(file: string): Generator<string> {
  const handle = openFile(file);
  if (handle === null) return;
  try {
    const lines: string[] = [];
    const split = splitLines((line) => lines.push(line));
    const chunk = Buffer.allocUnsafe(CHUNK);
    let size: number;
    do {
      size = fs.readSync(handle, chunk);
      if (size > 0) split.write(chunk.subarray(0, size));
      else split.end();
      for (const line of lines.splice(0)) if (line.trim()) yield line;
    } while (size > 0);
  } finally {
    fs.closeSync(handle);
  }
}

/**
 * The raw lines from the last to the first, empty ones left out. They are read from the end of the file: the first few
 * cost the same however long the log is.
 */
export function* eachTextLineBackwards(file: string): Generator<string> {
  const handle = openFile(file);
  if (handle === null) return;
  try {
    let behind: Buffer[] = []; // the later pieces of the line whose beginning is not read yet
    for (let at = fs.fstatSync(handle).size; at > 0; ) {
      const chunk = Buffer.alloc(Math.min(64 << 10, at));
      at -= chunk.length;
      fs.readSync(handle, chunk, 0, chunk.length, at);
      let end = chunk.length;
      for (let start = lineStart(chunk, end); start > 0; start = lineStart(chunk, end)) {
        const line = Buffer.concat([chunk.subarray(start, end), ...behind]).toString('utf8');
        if (line.trim()) yield line;
        behind = [];
        end = start - 1;
      }
      behind.unshift(chunk.subarray(0, end));
    }
    const line = Buffer.concat(behind).toString('utf8');
    if (line.trim()) yield line;
  } finally {
    fs.closeSync(handle);
  }
}

/** Where the line that ends at `end` begins in a piece of a file; 0 when it begins before the piece. */
function lineStart(piece: Buffer, end: number): number {
  return end > 0 ? piece.lastIndexOf(LF, end - 1) + 1 : 0;
}

/** Null when there is no such file, or none that can be read. */
function openFile(file: string): number | null {
  try {
    const handle = patiently(() => fs.openSync(file, 'r'));
    if (fs.fstatSync(handle).isFile()) return handle;
    fs.closeSync(handle);
  } catch {}
  return null;
}

/** The record of a line; undefined when it holds none. A mark that an editor put at the start of the file is no fault. */
export function parseRecord<T = Record<string, unknown>>(line: string): T | undefined {
  const value = parseJson(line.trim());
  return isRecord(value) ? (value as T) : undefined;
}
