import fs from 'node:fs';
import path from 'node:path';
import { describeError, isInside } from '#common';
import type { ZipReader } from './zip.ts';
import type { ZipEntry } from './zip-write.ts';

/**
 * The files of an archive in memory. An archive of a few bytes can unpack to more than fits there, so all of them
 * together may hold `maxBytes`. A fault names its file; its `cause` is the reader's own.
 */
export function unpackFiles(zip: ZipReader, maxBytes: number): ZipEntry[] {
  let left = maxBytes;
  return zip.names
    .filter((name) => !name.endsWith('/'))
    .map((name) => {
      try {
        const data = zip.read(name, left);
        left -= data.length;
        return { name, data };
      } catch (cause) {
        throw new Error(`${name}: ${describeError(cause)}`, { cause });
      }
    });
}

/** Writes files below a folder. A name that leads out of it fails. */
export function writeFiles(folder: string, files: ZipEntry[]): void {
  for (const { name, data } of files) {
    const target = path.resolve(folder, name);
    if (target === path.resolve(folder) || !isInside(folder, target)) throw new Error(`unsafe_target:${name}`);
    fs.mkdirSync(path.dirname(target), { recursive: true });
    fs.writeFileSync(target, data);
  }
}
