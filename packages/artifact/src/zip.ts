import { constants } from 'node:buffer';
import { inflateRawSync } from 'node:zlib';

/** An archive held in memory. Whoever opens a package checks its names (paths, number) and states what it may unpack to. */
export interface ZipReader {
  /** In the order of the central directory, each once. */
  names: string[];
  has(name: string): boolean;
  /** The bytes of an entry; one that holds more than `maxBytes` fails before more than that is unpacked. */
  read(name: string, maxBytes?: number): Buffer;
}

interface Entry {
  method: number;
  size: number;
  headerAt: number;
}

const END_RECORD = 0x06054b50;
const DIRECTORY_HEADER = 0x02014b50;
const LOCAL_HEADER = 0x04034b50;
const END_BYTES = 22;
const MAX_COMMENT = 0xffff;

export function openZip(buf: Uint8Array): ZipReader {
  if (!(buf instanceof Uint8Array) || buf.length < END_BYTES) throw new Error('zip_too_small');
  const archive = Buffer.from(buf.buffer, buf.byteOffset, buf.length);
  const entries = readDirectory(archive);
  return {
    names: [...entries.keys()],
    has: (name) => entries.has(name),
    read(name, maxBytes = constants.MAX_LENGTH) {
      const entry = entries.get(name);
      if (!entry) throw new Error(`zip_no_entry:${name}`);
      return unpack(storedBytes(archive, entry), entry.method, maxBytes, name);
    },
  };
}

export function readJsonEntry(zip: ZipReader, name: string, maxBytes?: number): unknown {
  return JSON.parse(zip.read(name, maxBytes).toString('utf8'));
}

function readDirectory(archive: Buffer): Map<string, Entry> {
  const end = findEndRecord(archive);
  const count = archive.readUInt16LE(end + 10);
  const size = archive.readUInt32LE(end + 12);
  let at = archive.readUInt32LE(end + 16);
  if (count === 0xffff || at === 0xffffffff) throw new Error('zip64_not_supported');
  if (at + size > archive.length) throw new Error('zip_bad_cd');
  const entries = new Map<string, Entry>();
  for (let n = 0; n < count; n++) {
    if (at + 46 > archive.length || archive.readUInt32LE(at) !== DIRECTORY_HEADER) throw new Error('zip_bad_entry');
    const nameEnd = at + 46 + archive.readUInt16LE(at + 28);
    if (nameEnd > archive.length) throw new Error('zip_bad_entry');
    entries.set(archive.toString('utf8', at + 46, nameEnd), {
      method: archive.readUInt16LE(at + 10),
      size: archive.readUInt32LE(at + 20),
      headerAt: archive.readUInt32LE(at + 42),
    });
    at = nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32);
  }
  return entries;
}

function findEndRecord(archive: Buffer): number {
  const last = archive.length - END_BYTES;
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT); at--) {
    if (archive.readUInt32LE(at) === END_RECORD) return at;
  }
  throw new Error('zip_no_eocd');
}

function storedBytes(archive: Buffer, { headerAt, size }: Entry): Buffer {
  if (headerAt + 30 > archive.length || archive.readUInt32LE(headerAt) !== LOCAL_HEADER) {
    throw new Error('zip_bad_local_header');
  }
  const start = headerAt + 30 + archive.readUInt16LE(headerAt + 26) + archive.readUInt16LE(headerAt + 28);
  if (start + size > archive.length) throw new Error('zip_bad_entry');
  return archive.subarray(start, start + size);
}

function unpack(stored: Buffer, method: number, maxBytes: number, name: string): Buffer {
  if (method !== 0 && method !== 8) throw new Error(`zip_unsupported_method:${method}`);
  const tooLarge = () => new Error(`zip_entry_too_large:${name}`);
  if (method === 0) {
    if (stored.length > maxBytes) throw tooLarge();
    return Buffer.from(stored);
  }
  try {
    const bytes = inflateRawSync(stored, { maxOutputLength: Math.max(1, maxBytes) });
    if (bytes.length <= maxBytes) return bytes;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ERR_BUFFER_TOO_LARGE') throw error;
  }
  throw tooLarge();
}
