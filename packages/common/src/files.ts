import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';

export interface WriteOptions {
  /** Only the owner may read the file. Use it for whatever holds a key, a token or a password. */
  private?: boolean;
  /**
   * What is left beside the file, damaged or half written, has a name that begins with a dot: for folders whose files
   * are listed, copied or packed.
   */
  hideRemains?: boolean;
}

export interface ReplaceOptions extends WriteOptions {
  /** False: not forced to the disk. For files that are replaced often and can be worked out again after a power cut. */
  flush?: boolean;
}

/** Replaces a file whole or not at all, creating its folder. The new file has the rights of the old one. */
export function replaceFile(file: string, data: string | Uint8Array, options: ReplaceOptions = {}): void {
  const temporary = temporaryOf(file, options);
  try {
    const handle = openToWrite(temporary, 'w', rightsFor(file, options));
    try {
      fs.writeFileSync(handle, data);
      if (options.flush !== false) fs.fsyncSync(handle);
    } finally {
      fs.closeSync(handle);
    }
    patiently(() => fs.renameSync(temporary, file));
  } catch (error) {
    fs.rmSync(temporary, { force: true });
    throw error;
  }
}

/**
 * The same for many megabytes, while other work goes on: whoever reads the old file gets it to its end. `isWanted` is
 * asked when everything is written; false leaves the old file as it is.
 */
export async function replaceLargeFile(
  file: string,
  data: string | Uint8Array | Iterable<string>,
  { isWanted = () => true, ...options }: WriteOptions & { isWanted?(): boolean } = {},
): Promise<boolean> {
  const temporary = temporaryOf(file, options);
  try {
    await fs.promises.mkdir(path.dirname(file), { recursive: true });
    await fs.promises.writeFile(temporary, data, { mode: rightsFor(file, options), flush: true });
    const wanted = isWanted();
    if (wanted) patiently(() => fs.renameSync(temporary, file));
    else fs.rmSync(temporary);
    return wanted;
  } catch (error) {
    await fs.promises.rm(temporary, { force: true });
    throw error;
  }
}

function temporaryOf(file: string, options: WriteOptions): string {
  return `${remainsOf(file, options)}.tmp-${process.pid}-${randomBytes(3).toString('hex')}`;
}

function rightsFor(file: string, options: WriteOptions): number {
  return options.private ? 0o600 : (fs.statSync(file, { throwIfNoEntry: false })?.mode ?? 0o644) & 0o777;
}

/** Opens a file, and makes its folder where there is none. Asking for the folder first would cost each write its time. */
export function openToWrite(file: string, flags: 'w' | 'a+', rights: number): number {
  const open = () => patiently(() => fs.openSync(file, flags, rights));
  try {
    return open();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    fs.mkdirSync(path.dirname(file), { recursive: true });
    return open();
  }
}

const BUSY_CODES = ['EBUSY', 'EPERM', 'EACCES'];
const LONGEST_PAUSE_MS = 128;
const MOMENT_MS = 255;

/** Windows refuses a file while another program has it open, as virus scanners and backups do for a moment. */
export function patiently<T>(act: () => T, limitMs = MOMENT_MS): T {
  let waitedMs = 0;
  for (let pauseMs = 1; ; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
    try {
      return act();
    } catch (error) {
      const busy = process.platform === 'win32' && BUSY_CODES.includes((error as NodeJS.ErrnoException).code ?? '');
      if (!busy || waitedMs >= limitMs) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs);
      waitedMs += pauseMs;
    }
  }
}

const FRESH_MS = 5000;

/** Moves programs and whole folders: scanners look at fresh ones for seconds, and so long may one that ended stay open. */
export function renamePatiently(from: string, to: string): void {
  patiently(() => fs.renameSync(from, to), FRESH_MS);
}

type Guard<T> = (value: unknown) => value is T;
type Check<T> = Guard<T> | ((value: unknown) => boolean);

/**
 * Reads a JSON document. A missing, unreadable or damaged one, or one that `check` refuses, gives the fallback.
 * Reading changes nothing; `replaceJson` sets a damaged document aside before it writes.
 */
export function readJson<T>(file: string, fallback: T, check?: Check<T>): T {
  const found = parseFile(file);
  if (found === undefined || (check && !check(found))) return fallback;
  return found as T;
}

/**
 * Replaces a JSON document. What stands there and is damaged (or refused by `check`) is kept beside it as
 * `<file>.damaged-<ms>`, so that a reader's fallback never erases what a person could still repair.
 */
export function replaceJson(
  file: string,
  value: unknown,
  options: WriteOptions & { check?: (value: unknown) => boolean } = {},
): void {
  setAsideDamaged(file, options.check, options);
  replaceFile(file, `${JSON.stringify(value, null, 2)}\n`, options);
}

/** Moves a damaged JSON document out of the way and gives its new name; null when there was nothing to move. */
export function setAsideDamaged(
  file: string,
  check?: (value: unknown) => boolean,
  options: WriteOptions = {},
): string | null {
  if (!fs.existsSync(file)) return null;
  const found = parseFile(file);
  if (found !== undefined && (!check || check(found))) return null;
  return setAside(file, options);
}

export function setAside(file: string, options: WriteOptions = {}): string {
  const remains = remainsOf(file, options);
  let kept = `${remains}.damaged-${Date.now()}`;
  for (let n = 1; fs.existsSync(kept); n++) kept = `${remains}.damaged-${Date.now()}-${n}`;
  if (options.private) makePrivate(file); // it may hold a key, whatever rights it was written with
  patiently(() => fs.renameSync(file, kept));
  return kept;
}

function makePrivate(file: string): void {
  try {
    fs.chmodSync(file, 0o600);
  } catch {
    // somebody else's file; its owner decides
  }
}

function remainsOf(file: string, options: WriteOptions): string {
  return options.hideRemains ? path.join(path.dirname(file), `.${path.basename(file)}`) : file;
}

function parseFile(file: string): unknown {
  try {
    return parseJsonFile(file);
  } catch {
    return undefined;
  }
}

/** What a JSON file says. It throws where `readJson` gives its fallback: for callers that tell people the reason. */
export function parseJsonFile(file: string): unknown {
  return JSON.parse(patiently(() => fs.readFileSync(file, 'utf8')).replace(/^\uFEFF/, ''));
}

/** Changes whenever the file does, also when somebody replaced it within one clock tick or gave it its old date. */
export function fileVersion(file: string): string {
  const stat = fs.statSync(file, { bigint: true, throwIfNoEntry: false });
  return stat ? `${stat.ino}:${stat.size}:${stat.mtimeNs}:${stat.ctimeNs}` : 'none';
}

/** A reader that parses a file again only when it has changed. */
export function cachedFile<T>(read: (file: string) => T): (file: string) => T {
  const seen = new Map<string, { version: string; value: T }>();
  return (file) => {
    const version = fileVersion(file);
    const known = seen.get(file);
    if (known?.version === version) return known.value;
    const value = read(file);
    seen.set(file, { version, value });
    return value;
  };
}

/** Whether there is a file of this name; a folder is none. Names that no file may have are asked for as well. */
export function isFile(file: string): boolean {
  try {
    return fs.statSync(file).isFile();
  } catch {
    return false;
  }
}

/** The beginning of a file, by which its kind shows: as many bytes as are asked for, zeros where it has fewer. */
export function firstBytes(file: string, count: number): Buffer {
  const bytes = Buffer.alloc(count);
  const handle = fs.openSync(file, 'r');
  try {
    fs.readSync(handle, bytes, 0, count, 0);
    return bytes;
  } finally {
    fs.closeSync(handle);
  }
}
