import fs from 'node:fs';
import path from 'node:path';
import { installPath } from '#common';
import { userDataRoot } from '#profile';
import * as variables from '../variables.ts';

/** The chat database lies with the user, not with the program, so that it outlives an installation. */
export function chatDbPath(): string {
  return variables.chatDatabaseFile();
}

/**
 * Keeps what was said from other accounts of this machine, for which many home folders are open. Folders that the operator
 * named stay as they are.
 */
export function closeChatFolders(): void {
  for (const folder of [path.join(userDataRoot(), 'chat'), installPath('var', 'sessions')]) {
    fs.mkdirSync(folder, { recursive: true });
    fs.chmodSync(folder, 0o700);
  }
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
