import type { DatabaseSync } from 'node:sqlite';
import { describeError } from '#common';

/** Creates what is missing of the chat database, and leaves the rest as it is. */
export function prepareTables(db: DatabaseSync): void {
  db.exec(TABLES);
  addMissingColumns(db);
  db.exec(LIST_INDEXES);
}

const TABLES = `
  CREATE TABLE IF NOT EXISTS sessions (
    id TEXT PRIMARY KEY, title TEXT, app_id TEXT, mode TEXT, cwd TEXT,
    created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, source TEXT NOT NULL DEFAULT 'local'
  );
  CREATE TABLE IF NOT EXISTS messages (
    id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL, seq INTEGER NOT NULL, role TEXT NOT NULL,
    text TEXT NOT NULL DEFAULT '', status TEXT NOT NULL DEFAULT 'ok', error TEXT, model TEXT,
    tokens_in INTEGER, tokens_out INTEGER, attachments TEXT, artifacts TEXT, trace TEXT,
    created_at INTEGER NOT NULL, UNIQUE (session_id, seq)
  );
  CREATE TABLE IF NOT EXISTS meta (k TEXT PRIMARY KEY, v TEXT);
  CREATE TABLE IF NOT EXISTS folders (
    id TEXT PRIMARY KEY, name TEXT NOT NULL, position INTEGER NOT NULL DEFAULT 0, created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS session_folders (
    session_id TEXT PRIMARY KEY, folder_id TEXT NOT NULL, updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_messages_session ON messages (session_id, seq);
  CREATE INDEX IF NOT EXISTS idx_session_folders_folder ON session_folders (folder_id);
`;

/**
 * They keep the session list as quick as its one page: the newest sessions without a sort, and their counts without
 * touching the messages, whose rows hold whole answers and traces.
 */
const LIST_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_sessions_newest ON sessions (created_at DESC, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_messages_counts ON messages (session_id, role, status, created_at);
`;

/** Databases of earlier versions lack the newer columns. */
function addMissingColumns(db: DatabaseSync): void {
  for (const column of missingColumns(db)) {
    try {
      db.exec(`ALTER TABLE messages ADD COLUMN ${column} TEXT`);
    } catch (error) {
      console.warn(`[davudov] 会话库迁移：补 ${column} 列失败（${describeError(error)}）`);
    }
  }
}

function missingColumns(db: DatabaseSync): string[] {
  try {
    const known = db.prepare("SELECT name FROM pragma_table_info('messages')").all();
    return ['artifacts', 'trace'].filter((name) => !known.some((column) => column.name === name));
  } catch (error) {
    console.warn(`[davudov] 会话库迁移：读 messages 列失败（${describeError(error)}）`);
    return [];
  }
}
