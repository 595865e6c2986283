import fs from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';

const tails = new Map<string, Promise<unknown>>();

/** Runs one change at a time to the thing that `key` names, within this process. */
export function serial<T>(key: string, change: () => Promise<T> | T): Promise<T> {
  const before = tails.get(key) ?? Promise.resolve();
  const result = before.then(change);
  const tail = result.then(
    () => {},
    () => {},
  );
  tails.set(key, tail);
  tail.then(() => {
    if (tails.get(key) === tail) tails.delete(key);
  });
  return result;
}

const LOCK_WAIT_MS = 5000;

/**
 * Runs a short synchronous change to a file that several processes share. The lock is an empty database beside the
 * file: the operating system releases it with its holder, so a crash never leaves it locked.
 */
export function withFileLock<T>(file: string, change: () => T): T {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const lock = new DatabaseSync(`${file}.lock`, { timeout: LOCK_WAIT_MS });
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return change();
  } finally {
    lock.close();
  }
}

const LONG_LOCK_WAIT_MS = 30_000;
const SQLITE_BUSY = 5;

/** Takes the same lock for a change that waits for something, without holding up this process. Gives its release. */
export async function holdFileLock(file: string): Promise<() => void> {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const lock = new DatabaseSync(`${file}.lock`, { timeout: 0 });
  for (const since = Date.now(); ; await wait(5 + Math.random() * 20)) {
    try {
      lock.exec('BEGIN EXCLUSIVE');
      return () => lock.close();
    } catch (error) {
      if ((error as { errcode?: number }).errcode === SQLITE_BUSY && Date.now() - since < LONG_LOCK_WAIT_MS) continue;
      lock.close();
      throw error;
    }
  }
}
