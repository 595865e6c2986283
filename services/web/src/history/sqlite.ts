/*
 * Keeps conversations in two SQLite tables, one for the conversations and one for their numbered
 * messages. Public methods clean their input with the shared record helpers and then run prepared
 * statements through a few small private ones. Changes that touch both tables run inside one
 * transaction, so a reader doesn't find half of them. The calls to the database are synchronous,
 * and the promises are there to fit the common interface.
 */
import fs from 'node:fs';
import path from 'node:path';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { countWithin, textOf } from '#common';
import type { WebChatConversation, WebChatMessage, WebChatSession } from '#contracts/web-chat';
import {
  checkedMessage,
  checkedSession,
  cutName,
  cutTitle,
  type History,
  MESSAGES_MAX,
  type MessageInput,
  type Renamed,
  type SessionInput,
  type SessionRecord,
} from './records.ts';

/** How long a statement waits for another process's lock. */
const BUSY_MS = 3000;

/**
 * This runs at each opening, so every statement has to tolerate what exists already. No foreign
 * key ties messages to sessions: deleting a conversation must remove its messages itself. The
 * unique pair refuses a second message with the same number.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS sessions (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL DEFAULT '',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS messages (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    session_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    role TEXT NOT NULL,
    text TEXT NOT NULL DEFAULT '',
    status TEXT NOT NULL DEFAULT 'ok',
    error TEXT,
    model TEXT,
    created_at INTEGER NOT NULL,
    UNIQUE (session_id, seq)
  );
  CREATE INDEX IF NOT EXISTS idx_web_messages_session ON messages (session_id, seq);`;

/**
 * The start of a query; whoever uses it adds the FROM. The aliases give the columns the names that
 * SessionRecord has.
 */
const SESSION = 'SELECT id, title, created_at AS createdAt, updated_at AS updatedAt';

/** Conversations in a database file. */
export class SqliteHistory implements History {
  readonly backend = 'sqlite';
  readonly file: string;
  #db: DatabaseSync;

  constructor(file: string) {
    this.file = file;
    fs.mkdirSync(path.dirname(file), { recursive: true });
    // The wait for a lock is set with the connection: the very next statement may already meet one.
    this.#db = new DatabaseSync(file, { timeout: BUSY_MS });
    try {
      // The first statement that reads the file, so one that is no database fails here and not in
      // the line that opens it. WAL lets others read while one connection writes.
      this.#db.exec(`PRAGMA journal_mode = WAL; ${SCHEMA}`);
    } catch (error) {
      // The constructor is about to throw, so nobody else would get hold of the connection to
      // close it.
      this.#db.close();
      throw error;
    }
  }

  async info() {
    // The table name goes straight into the SQL, so pass nothing but fixed names like the two
    // below.
    const count = (table: string) => Number(this.#row(`SELECT count(*) AS n FROM ${table}`)?.n);
    return {
      backend: this.backend,
      file: this.file,
      sessions: count('sessions'),
      messages: count('messages'),
    } as const;
  }

  async listSessions({ limit }: { limit?: number } = {}): Promise<WebChatSession[]> {
    return this.#rows<WebChatSession>(
      `${SESSION}, (SELECT count(*) FROM messages WHERE session_id = sessions.id) AS messageCount
       FROM sessions ORDER BY updated_at DESC, created_at DESC LIMIT ?`,
      countWithin(limit, 100, 500),
    );
  }

  async getSession(id: string): Promise<WebChatConversation | null> {
    const session = this.#session(textOf(id));
    if (!session) return null;
    // Descending order makes the limit pick the latest messages; they are reversed afterwards to
    // read from oldest to newest.
    const rows = this.#rows(
      'SELECT * FROM messages WHERE session_id = ? ORDER BY seq DESC LIMIT ?',
      session.id,
      MESSAGES_MAX,
    );
    return { ...session, messages: rows.reverse().map(messageOf) };
  }

  async createSession(input: SessionInput = {}): Promise<SessionRecord> {
    const { id, title, createdAt } = checkedSession(input);
    this.#run(
      'INSERT INTO sessions (id, title, created_at, updated_at) VALUES (?, ?, ?, ?) ON CONFLICT (id) DO NOTHING',
      ...[id, title, createdAt, createdAt],
    );
    // Read back rather than built from the input: when the id was taken, the caller gets the
    // stored title and times.
    return this.#session(id)!;
  }

  async renameSession(named: string, wanted: string): Promise<Renamed> {
    const [id, title] = [textOf(named), cutName(wanted)];
    if (!id || !title) return { ok: false, reason: 'title_required' };
    // No row changed means that there is no such conversation, which saves a lookup beforehand.
    const changes = this.#run('UPDATE sessions SET title = ?, updated_at = ? WHERE id = ?', title, Date.now(), id);
    return changes ? { ok: true, id, title } : { ok: false, reason: 'not_found' };
  }

  async deleteSession(named: string) {
    const id = textOf(named);
    return this.#together(() => {
      this.#run('DELETE FROM messages WHERE session_id = ?', id);
      return { deleted: this.#run('DELETE FROM sessions WHERE id = ?', id) > 0 };
    });
  }

  async appendMessage(input: MessageInput) {
    const { sessionId, role, text, status, error, model, at } = checkedMessage(input);
    return this.#together(() => {
      // Begins the conversation or moves its time forward, never back: with 3000 stored, a message
      // of 2000 leaves 3000.
      this.#run(
        `INSERT INTO sessions (id, created_at, updated_at) VALUES (?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET updated_at = max(updated_at, excluded.updated_at)`,
        ...[sessionId, at, at],
      );
      // Without messages max gives NULL, which becomes 0, so the first number is 1. The
      // transaction already holds the write lock, so another process can't take the same number
      // before the insert.
      const last = this.#row('SELECT max(seq) AS seq FROM messages WHERE session_id = ?', sessionId);
      const seq = Number(last?.seq ?? 0) + 1;
      this.#run(
        `INSERT INTO messages (session_id, seq, role, text, status, error, model, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        ...[sessionId, seq, role, text, status, error, model, at],
      );
      return { id: sessionId, seq };
    });
  }

  async setTitleIfEmpty(id: string, wanted: string) {
    const title = cutTitle(wanted);
    if (!title) return { ok: false };
    // The check for an empty title is part of the update, so no other writer can get in between.
    // The time of the last change stays as it is, and a missing conversation also counts as
    // unchanged.
    const changes = this.#run("UPDATE sessions SET title = ? WHERE id = ? AND title = ''", title, textOf(id));
    return { ok: true, changed: changes > 0 };
  }

  async close(): Promise<void> {
    try {
      this.#db.close();
    } catch {} // it is closed already
  }

  #session(id: string): SessionRecord | undefined {
    return this.#rows<SessionRecord>(`${SESSION} FROM sessions WHERE id = ?`, id)[0];
  }

  #row(sql: string, ...values: SQLInputValue[]) {
    return this.#rows(sql, ...values)[0];
  }

  #rows<T = Record<string, unknown>>(sql: string, ...values: SQLInputValue[]): T[] {
    return this.#db
      .prepare(sql)
      .all(...values)
      .map((row) => ({ ...row }) as T);
  }

  #run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#db.prepare(sql).run(...values).changes);
  }

  /** All of it or nothing. */
  #together<T>(change: () => T): T {
    // Takes the write lock at the start instead of at the first write. The change has to be
    // synchronous: given a promise, this would commit before the work was done.
    this.#db.exec('BEGIN IMMEDIATE');
    try {
      const result = change();
      this.#db.exec('COMMIT');
      return result;
    } catch (error) {
      // A failed COMMIT ends up here too. An error from ROLLBACK is dropped so that the caller
      // sees the first one.
      try {
        this.#db.exec('ROLLBACK');
      } catch {} // the fault itself has ended the transaction
      throw error;
    }
  }
}

/**
 * Leaves out the status 'ok' and an empty error or model, so that a message looks the same as one
 * from the log.
 */
function messageOf(row: Record<string, unknown>): WebChatMessage {
  const { role, text, status, error, model, created_at: at } = row;
  return {
    ...({ role, text, at } as WebChatMessage),
    ...(status !== 'ok' && { status: String(status) }),
    ...(error ? { error: String(error) } : {}),
    ...(model ? { model: String(model) } : {}),
  };
}
