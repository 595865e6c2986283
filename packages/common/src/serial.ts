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

const kept: DatabaseSync[] = [];

/** Takes the lock of a file until this process ends. False when another process holds it. */
export function keepFileLock(file: string): boolean {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const lock = new DatabaseSync(`${file}.lock`, { timeout: 0 });
  const isOurs = isTaken(lock);
  if (isOurs)
    kept.push(lock); // one that nobody refers to would be released
  else lock.close();
  return isOurs;
}

const LONG_LOCK_WAIT_MS = 30_000;
const SQLITE_BUSY = 5;

/**
 * The same for a change that waits for something, without holding up this process. Others wait for it, so it should be
 * a matter of seconds.
 */
export async function whileFileLocked<T>(file: string, change: () => Promise<T> | T): Promise<T> {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const lock = new DatabaseSync(`${file}.lock`, { timeout: 0 });
  try {
    for (const since = performance.now(); !isTaken(lock); await wait(5 + Math.random() * 20)) {
      if (performance.now() - since > LONG_LOCK_WAIT_MS) throw new Error(`${file} stays locked`);
    }
    const result = change();
    return result instanceof Promise ? await result : result; // what need not wait releases the lock at once
  } finally {
    lock.close();
  }
}

function isTaken(lock: DatabaseSync): boolean {
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return true;
  } catch (error) {
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
    throw error;
  }
}
