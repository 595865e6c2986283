import fs from 'node:fs';
import { pipeline, Readable } from 'node:stream';
import { createInflateRaw } from 'node:zlib';
import {
  dataStart,
  findDirectory,
  LOCAL_HEADER_BYTES,
  LONGEST_END,
  readDirectory,
  type ZipItem,
} from './zip-directory.ts';

/** An archive on the disk. Only its directory is in memory, however large it is. */
export interface ZipFile {
  /** In the order of the central directory, each once. */
  names: string[];
  has(name: string): boolean;
  /** Bytes that an entry unpacks to. One that holds more or fewer fails while it is read. */
  sizeOf(name: string): number;
  /** An entry piece by piece, from its byte `start` up to and including `end`. */
  stream(name: string, range?: { start: number; end: number }): Readable;
  /** An entry as a whole; one that holds more than `maxBytes` fails before any of it is unpacked. */
  read(name: string, maxBytes: number): Promise<Buffer>;
  /** Streams end with it. */
  close(): Promise<void>;
}

const LARGEST_DIRECTORY = 32 << 20;

export async function openZipFile(file: string): Promise<ZipFile> {
  const handle = await fs.promises.open(file, 'r');
  try {
    return zipFile(handle, await directoryOf(handle));
  } catch (error) {
    await handle.close();
    throw error;
  }
}

function zipFile(handle: fs.promises.FileHandle, entries: Map<string, ZipItem>): ZipFile {
  function entryOf(name: string): ZipItem {
    const entry = entries.get(name);
    if (!entry) throw new Error(`zip_no_entry:${name}`);
    return entry;
  }

  const stream: ZipFile['stream'] = (name, range) => {
    const entry = entryOf(name);
    return Readable.from(bytesOf(handle, entry, range ?? { start: 0, end: entry.size - 1 }), { objectMode: false });
  };

  return {
    names: [...entries.keys()],
    has: (name) => entries.has(name),
    sizeOf: (name) => entryOf(name).size,
    stream,
    async read(name, maxBytes) {
      if (entryOf(name).size > maxBytes) throw new Error(`zip_entry_too_large:${name}`);
      return Buffer.concat(await stream(name).toArray());
    },
    close: () => handle.close(),
  };
}

async function directoryOf(handle: fs.promises.FileHandle): Promise<Map<string, ZipItem>> {
  const { size } = await handle.stat();
  const end = await bytesAt(handle, Math.max(0, size - LONGEST_END), Math.min(size, LONGEST_END));
  const { at, count } = findDirectory(end, size);
  if (size - at > LARGEST_DIRECTORY) throw new Error('zip_bad_cd');
  return readDirectory(await bytesAt(handle, at, size - at), count);
}

async function bytesAt(handle: fs.promises.FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position);
  return buffer.subarray(0, bytesRead);
}

async function* bytesOf(
  handle: fs.promises.FileHandle,
  entry: ZipItem,
  { start, end }: { start: number; end: number },
): AsyncGenerator<Buffer> {
  const { method, size, packedSize, headerAt } = entry;
  if (method !== 0 && method !== 8) throw new Error(`zip_unsupported_method:${method}`);
  if (method === 0 ? size !== packedSize : packedSize === 0) throw new Error('zip_bad_entry');
  const at = dataStart(entry, await bytesAt(handle, headerAt, LOCAL_HEADER_BYTES));
  if (end < start) return;
  const between = (first: number, last: number) =>
    handle.createReadStream({ start: at + first, end: at + last, autoClose: false });
  if (method === 0) yield* whole(between(start, end), end - start + 1);
  else yield* part(whole(inflated(between(0, packedSize - 1)), size), start, end);
}

function inflated(packed: Readable): Readable {
  return pipeline(packed, createInflateRaw(), () => {}); // its reader hears of a fault
}

/** Fails on a stream that doesn't hold what the directory says. */
async function* whole(pieces: Readable, size: number): AsyncGenerator<Buffer> {
  let left = size;
  for await (const piece of pieces as AsyncIterable<Buffer>) {
    left -= piece.length;
    if (left < 0) break;
    yield piece;
  }
  if (left !== 0) throw new Error('zip_bad_entry');
}

async function* part(pieces: AsyncIterable<Buffer>, start: number, end: number): AsyncGenerator<Buffer> {
  let at = 0;
  for await (const piece of pieces) {
    const wanted = piece.subarray(Math.max(0, start - at), end + 1 - at);
    at += piece.length;
    if (wanted.length > 0) yield wanted;
    if (at > end) return;
  }
}
