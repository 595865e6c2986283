import { isUtf8 } from 'node:buffer';

/** What the directory says of an entry. */
export interface ZipItem {
  method: number;
  hasPassword: boolean;
  packedSize: number;
  /** Unpacked, if it is true. */
  size: number;
  headerAt: number;
}

const END_RECORD = 0x06054b50;
const DIRECTORY_HEADER = 0x02014b50;
const LOCAL_HEADER = 0x04034b50;
/** The end record without its comment: no archive is shorter. */
export const END_BYTES = 22;
/** The fixed part of the header before an entry. */
export const LOCAL_HEADER_BYTES = 30;
const MAX_COMMENT = 0xffff;
const HAS_PASSWORD = 1;
export const UTF8_NAMES = 0x0800;
/** What "made by" says there: DOS, which Windows' own tools still name, and two numbers for Windows itself. */
const MADE_ON_WINDOWS = [0, 10, 11];
/** The end record lies somewhere in the last so many bytes. */
export const LONGEST_END = END_BYTES + MAX_COMMENT;

/** Where the directory of an archive lies; `end` holds the archive's last bytes, all of them or `LONGEST_END`. */
export function findDirectory(end: Buffer, archiveSize: number): { at: number; count: number } {
  const record = findEndRecord(end);
  const count = end.readUInt16LE(record + 10);
  const size = end.readUInt32LE(record + 12);
  const at = end.readUInt32LE(record + 16);
  if (count === 0xffff || at === 0xffffffff) throw new Error('zip64_not_supported');
  if (at + size > archiveSize) throw new Error('zip_bad_cd');
  return { at, count };
}

/** `directory` begins with its first entry and may go on behind the last one. */
export function readDirectory(directory: Buffer, count: number): Map<string, ZipItem> {
  const names: StoredName[] = [];
  const items: ZipItem[] = [];
  let at = 0;
  for (let n = 0; n < count; n++) {
    if (at + 46 > directory.length || directory.readUInt32LE(at) !== DIRECTORY_HEADER) throw new Error('zip_bad_entry');
    const nameEnd = at + 46 + directory.readUInt16LE(at + 28);
    if (nameEnd > directory.length) throw new Error('zip_bad_entry');
    const flags = directory.readUInt16LE(at + 8);
    names.push({
      bytes: directory.subarray(at + 46, nameEnd),
      isMarked: (flags & UTF8_NAMES) !== 0,
      isFromWindows: MADE_ON_WINDOWS.includes(directory[at + 5]!),
    });
    items.push({
      method: directory.readUInt16LE(at + 10),
      hasPassword: (flags & HAS_PASSWORD) !== 0,
      packedSize: directory.readUInt32LE(at + 20),
      size: directory.readUInt32LE(at + 24),
      headerAt: directory.readUInt32LE(at + 42),
    });
    at = nameEnd + directory.readUInt16LE(at + 30) + directory.readUInt16LE(at + 32);
  }
  const texts = readNames(names);
  return withoutTop(new Map(items.map((item, n) => [texts[n]!, item])));
}

interface StoredName {
  bytes: Buffer;
  /** It says that it is UTF-8. */
  isMarked: boolean;
  isFromWindows: boolean;
}

/**
 * A Chinese Windows packs names in its own encoding. Short ones often pass for UTF-8, so what made the archive decides;
 * where that says nothing, the names of one archive are all taken alike. Some programs there put `\` between the parts.
 */
function readNames(names: StoredName[]): string[] {
  const unclear = names.filter(({ isMarked, isFromWindows }) => !isMarked && !isFromWindows);
  const areUtf8 = unclear.every(({ bytes }) => isUtf8(bytes));
  const chinese = new TextDecoder('gb18030');
  return names.map(({ bytes, isMarked, isFromWindows }) => {
    const name = isMarked || (areUtf8 && !isFromWindows) ? bytes.toString() : chinese.decode(bytes);
    return isFromWindows ? name.replaceAll('\\', '/') : name;
  });
}

/** `tar` names the folder that it packs in front of everything. */
function withoutTop(entries: Map<string, ZipItem>): Map<string, ZipItem> {
  if (![...entries.keys()].every((name) => name.startsWith('./'))) return entries;
  entries.delete('./');
  return new Map([...entries].map(([name, item]) => [name.slice(2), item]));
}

function findEndRecord(end: Buffer): number {
  const last = end.length - END_BYTES;
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT); at--) {
    if (end.readUInt32LE(at) === END_RECORD) return at;
  }
  throw new Error('zip_no_eocd');
}

/** Fails on an entry that is packed in a way which packages never need. */
export function requireReadable({ method, hasPassword }: ZipItem): void {
  if (hasPassword) throw new Error('zip_encrypted');
  if (method !== 0 && method !== 8) throw new Error(`zip_unsupported_method:${method}`);
}

/** Where an entry's bytes begin behind its own header, of which `header` holds the fixed part. */
export function dataStart({ headerAt }: ZipItem, header: Buffer): number {
  if (header.length < LOCAL_HEADER_BYTES || header.readUInt32LE(0) !== LOCAL_HEADER) {
    throw new Error('zip_bad_local_header');
  }
  return headerAt + LOCAL_HEADER_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28);
}
