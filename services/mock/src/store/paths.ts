import fs from 'node:fs';
import path from 'node:path';
import { userDataRoot } from '#profile';

/** The chat database lies with the user, not with the program, so that it outlives an installation. */
export function chatDbPath(): string {
  const named = process.env.DAVUDOV_CHAT_DB;
  return named ? path.resolve(named) : path.join(userDataRoot(), 'chat', 'davudov-chat.db');
}

/**
 * The log that takes the place of a database: the path itself when it names a log, else one beside it. Lines written
 * into a file that holds a database would destroy it, so such a file is passed over.
 */
export function chatJsonlPath(database = chatDbPath()): string {
  const log = /\.jsonl$/i.test(database) ? database : path.join(path.dirname(database), 'davudov-chat.jsonl');
  return isDatabase(log) ? `${log}.log.jsonl` : log;
}

export function chatStorePaths(): { db: string; jsonl: string } {
  return { db: chatDbPath(), jsonl: chatJsonlPath() };
}

function isDatabase(file: string): boolean {
  const head = Buffer.alloc(16);
  try {
    const handle = fs.openSync(file, 'r');
    try {
      fs.readSync(handle, head, 0, head.length, 0);
    } finally {
      fs.closeSync(handle);
    }
  } catch {
    return false; // there is no such file yet
  }
  return head.toString('latin1').startsWith('SQLite format 3');
}
