import fs from 'node:fs';
import { pipeline, Readable } from 'node:stream';
import { createInflateRaw } from 'node:zlib';
import {
  dataStart,
  findDirectory,
  LOCAL_HEADER_BYTES,
  LONGEST_END,
  readDirectory,
  requireReadable,
  type ZipItem,
} from './zip-directory.ts';

/** An archive on the disk. Only its directory is in memory, however large it is. */
export interface ZipFile {
  /** In the order of the central directory, each once. */
  names: string[];
  has(name: string): boolean;
  /** Fails on one that can't be unpacked. */
  entry(name: string): Promise<ZipFileEntry>;
  /** An entry as a whole; one that holds more than `maxBytes` fails before any of it is unpacked. */
  read(name: string, maxBytes: number): Promise<Buffer>;
  /** Streams end with it. */
  close(): Promise<void>;
}

export interface ZipFileEntry {
  /** Unpacked. An entry that holds more or fewer bytes than it says fails while it is read. */
  size: number;
  /** Piece by piece, from byte `start` up to and including `end`. */
  stream(range?: { start: number; end: number }): Readable;
}

type Range = { start: number; end: number };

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

function zipFile(handle: fs.promises.FileHandle, items: Map<string, ZipItem>): ZipFile {
  async function entry(name: string): Promise<ZipFileEntry> {
    const item = items.get(name);
    if (!item) throw new Error(`zip_no_entry:${name}`);
    const { method, size, packedSize, headerAt } = item;
    requireReadable(item);
    if (method === 0 ? size !== packedSize : packedSize === 0) throw new Error('zip_bad_entry');
    const at = dataStart(item, await bytesAt(handle, headerAt, LOCAL_HEADER_BYTES));
    const stored = (start: number, end: number) => Readable.from(piecesOf(handle, at + start, at + end));
    const unpacked = ({ start, end }: Range) =>
      method === 0
        ? whole(stored(start, end), end - start + 1)
        : part(whole(inflated(stored(0, packedSize - 1)), size), { start, end });
    return {
      size,
      stream: (range = { start: 0, end: size - 1 }) =>
        Readable.from(range.end < range.start ? [] : unpacked(range), { objectMode: false }),
    };
  }

  return {
    names: [...items.keys()],
    has: (name) => items.has(name),
    entry,
    async read(name, maxBytes) {
      const { size, stream } = await entry(name);
      if (size > maxBytes) throw new Error(`zip_entry_too_large:${name}`);
      return Buffer.concat(await stream().toArray());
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

const PIECE_BYTES = 64 << 10;

/** A stream of the handle's own would close the archive as soon as somebody has read enough of an entry. */
async function* piecesOf(handle: fs.promises.FileHandle, start: number, end: number): AsyncGenerator<Buffer> {
  for (let at = start; at <= end; ) {
    const piece = await bytesAt(handle, at, Math.min(PIECE_BYTES, end + 1 - at));
    if (piece.length === 0) return;
    yield piece;
    at += piece.length;
  }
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

async function* part(pieces: AsyncIterable<Buffer>, { start, end }: Range): AsyncGenerator<Buffer> {
  let at = 0;
  for await (const piece of pieces) {
    const wanted = piece.subarray(Math.max(0, start - at), end + 1 - at);
    at += piece.length;
    if (wanted.length > 0) yield wanted;
    if (at > end) return;
  }
}
