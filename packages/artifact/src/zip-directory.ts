/** What the directory says of an entry. */
export interface ZipItem {
  method: number;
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
  const entries = new Map<string, ZipItem>();
  let at = 0;
  for (let n = 0; n < count; n++) {
    if (at + 46 > directory.length || directory.readUInt32LE(at) !== DIRECTORY_HEADER) throw new Error('zip_bad_entry');
    const nameEnd = at + 46 + directory.readUInt16LE(at + 28);
    if (nameEnd > directory.length) throw new Error('zip_bad_entry');
    entries.set(directory.toString('utf8', at + 46, nameEnd), {
      method: directory.readUInt16LE(at + 10),
      packedSize: directory.readUInt32LE(at + 20),
      size: directory.readUInt32LE(at + 24),
      headerAt: directory.readUInt32LE(at + 42),
    });
    at = nameEnd + directory.readUInt16LE(at + 30) + directory.readUInt16LE(at + 32);
  }
  return entries;
}

function findEndRecord(end: Buffer): number {
  const last = end.length - END_BYTES;
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT); at--) {
    if (end.readUInt32LE(at) === END_RECORD) return at;
  }
  throw new Error('zip_no_eocd');
}

/** Where an entry's bytes begin behind its own header, of which `header` holds the fixed part. */
export function dataStart({ headerAt }: ZipItem, header: Buffer): number {
  if (header.length < LOCAL_HEADER_BYTES || header.readUInt32LE(0) !== LOCAL_HEADER) {
    throw new Error('zip_bad_local_header');
  }
  return headerAt + LOCAL_HEADER_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28);
}
