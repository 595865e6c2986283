import { constants } from 'node:buffer';
import { inflateRawSync } from 'node:zlib';
import { parseManifest } from './manifest.ts';
import {
  dataStart,
  END_BYTES,
  findDirectory,
  LOCAL_HEADER_BYTES,
  readDirectory,
  requireReadable,
  type ZipItem,
} from './zip-directory.ts';

/** An archive held in memory. Whoever opens a package checks its names (paths, number) and states what it may unpack to. */
export interface ZipReader {
  /** In the order of the central directory, each once. */
  names: string[];
  has(name: string): boolean;
  /** The bytes of an entry; one that holds more than `maxBytes` fails before more than that is unpacked. */
  read(name: string, maxBytes?: number): Buffer;
}

export function openZip(buf: Uint8Array): ZipReader {
  if (!(buf instanceof Uint8Array) || buf.length < END_BYTES) throw new Error('zip_too_small');
  const archive = Buffer.from(buf.buffer, buf.byteOffset, buf.length);
  const place = findDirectory(archive, archive.length);
  const entries = readDirectory(archive.subarray(place.at), place.count);
  return {
    names: [...entries.keys()],
    has: (name) => entries.has(name),
    read(name, maxBytes = constants.MAX_LENGTH) {
      const entry = entries.get(name);
      if (!entry) throw new Error(`zip_no_entry:${name}`);
      requireReadable(entry);
      return unpack(storedBytes(archive, entry), entry.method, maxBytes, name);
    },
  };
}

export function readJsonEntry(zip: ZipReader, name: string, maxBytes?: number): unknown {
  return parseManifest(zip.read(name, maxBytes));
}

function storedBytes(archive: Buffer, entry: ZipItem): Buffer {
  const start = dataStart(entry, archive.subarray(entry.headerAt, entry.headerAt + LOCAL_HEADER_BYTES));
  if (start + entry.packedSize > archive.length) throw new Error('zip_bad_entry');
  return archive.subarray(start, start + entry.packedSize);
}

function unpack(stored: Buffer, method: number, maxBytes: number, name: string): Buffer {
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
