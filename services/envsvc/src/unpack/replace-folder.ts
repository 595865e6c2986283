import fs from 'node:fs';
import { patiently } from '#common';

/**
 * Replaces a folder whole or not at all: `fill` works on a new one beside it, which takes its place once it is complete.
 * One folder is replaced by one process, without waits, so the names beside it are always the same.
 */
export function replaceFolder<T>(folder: string, fill: (fresh: string) => T): T {
  mendFolder(folder);
  const { fresh, old } = besides(folder);
  remove(fresh);
  fs.mkdirSync(fresh, { recursive: true });
  try {
    const result = fill(fresh);
    remove(old);
    if (fs.existsSync(folder)) patiently(() => fs.renameSync(folder, old));
    patiently(() => fs.renameSync(fresh, folder));
    return result;
  } finally {
    mendFolder(folder);
    remove(fresh);
    remove(old);
  }
}

/** Puts back a folder whose place is empty: a replacement failed at its last step, or its process ended there. */
function mendFolder(folder: string): void {
  const { old } = besides(folder);
  if (!fs.existsSync(folder) && fs.existsSync(old)) patiently(() => fs.renameSync(old, folder));
}

const besides = (folder: string) => ({ fresh: `${folder}.new`, old: `${folder}.old` });

const remove = (folder: string) => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
