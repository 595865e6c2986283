import { crc32 } from 'node:zlib';
import { UTF8_NAMES } from './zip-directory.ts';

export interface ZipEntry {
  /** Relative path with `/` between its parts. */
  name: string;
  data: Uint8Array;
}

const VERSION = 20;
// Marked as made on Unix with ordinary file rights: some programs convert the names of other archives.
const MADE_BY = (3 << 8) | VERSION;
const FILE_RIGHTS = 0o100644 * 0x10000;
const FIRST_DAY = 0x0021; // 1 January 1980: equal entries must give equal bytes, so no real time enters the archive

/** An archive with the entries stored as they are, in the given order. Equal entries always give equal bytes. */
export function buildZip(entries: ZipEntry[]): Buffer {
  const files: Uint8Array[] = [];
  const directory: Buffer[] = [];
  let at = 0;
  for (const { name, data } of entries) {
    const nameBytes = Buffer.from(name);
    const common = describe(nameBytes, data);
    const header = Buffer.concat([word(0x04034b50), common, nameBytes]);
    directory.push(word(0x02014b50), short(MADE_BY), common, Buffer.alloc(6), word(FILE_RIGHTS), word(at), nameBytes);
    files.push(header, data);
    at += header.length + data.length;
  }
  const size = directory.reduce((sum, part) => sum + part.length, 0);
  if (entries.length >= 0xffff || at + size >= 0xffffffff) throw new Error('zip64_not_supported');
  const end = [word(0x06054b50), word(0), short(entries.length), short(entries.length), word(size), word(at), short(0)];
  return Buffer.concat([...files, ...directory, ...end]);
}

/** The fields that the header before an entry and its line in the directory share. */
function describe(name: Buffer, data: Uint8Array): Buffer {
  return Buffer.concat([
    short(VERSION),
    short(UTF8_NAMES),
    short(0), // stored
    short(0),
    short(FIRST_DAY),
    word(crc32(data)),
    word(data.length),
    word(data.length),
    short(name.length),
    short(0),
  ]);
}

function short(value: number): Buffer {
  const bytes = Buffer.alloc(2);
  bytes.writeUInt16LE(value);
  return bytes;
}

function word(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}
