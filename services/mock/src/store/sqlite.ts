/*
 * Keeps chats, their messages and their folders in one SQLite file behind the StoreBackend
 * interface. openSqlite prepares the file and hands the open connection to the backend, whose
 * methods pass SQL and bound values to a few private helpers sharing one cache of prepared
 * statements. Work that needs several statements runs inside together, which makes it one
 * transaction. Numbers, text and JSON are turned into column values on the way in, and message
 * rows are turned back by messageRow on the way out.
 */
import fs from 'node:fs';
import path from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { isAbsent } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { ChatFolder, MessageRow, SessionRow } from '#contracts/sessions';
import {
  type FolderInput,
  INTERRUPTED_TEXT,
  listOf,
  type MessageInput,
  type MessagePatch,
  type MessageQuery,
  PENDING_PREFIX,
  type SessionInput,
  type StoreBackend,
} from './records.ts';
import { prepareTables } from './schema.ts';

/** How long a statement waits for another process's lock. */
const BUSY_MS = 3000;

/**
 * A condition that leaves out the sessions whose id starts with PENDING_PREFIX. The prefix is
 * written into the SQL itself, so it must not contain a single quote.
 */
const listed = (id: string) => `substr(${id}, 1, ${PENDING_PREFIX.length}) <> '${PENDING_PREFIX}'`;

/** Sessions with what is derived from their messages; `page` selects them. */
const sessionsSql = (page: string) => `
  SELECT s.id, coalesce(s.title, '') AS title, coalesce(s.app_id, '') AS appId, coalesce(s.mode, '') AS mode,
    coalesce(s.cwd, '') AS cwd, s.created_at AS createdAt, s.updated_at AS updatedAt, s.source,
    coalesce(f.folder_id, '') AS folderId, count(m.id) AS messageCount,
    count(m.id) FILTER (WHERE m.role = 'user') AS userCount,
    count(m.id) FILTER (WHERE m.role = 'assistant') AS assistantCount,
    count(m.id) FILTER (WHERE m.status IN ('failed', 'cancelled')) AS failedCount,
    coalesce(max(m.created_at), 0) AS lastMessageAt
  FROM (SELECT rowid AS n, * FROM sessions ${page}) s
  LEFT JOIN session_folders f ON f.session_id = s.id
  LEFT JOIN messages m ON m.session_id = s.id
  GROUP BY s.n ORDER BY s.created_at DESC, s.updated_at DESC, s.n`;

/**
 * The join with sessions keeps the count equal to what a list can show: a link whose session has
 * no record is not counted, nor is a pending one.
 */
const FOLDERS = `
  SELECT id, name, position, (
    SELECT count(*) FROM session_folders m JOIN sessions s ON s.id = m.session_id
    WHERE m.folder_id = folders.id AND ${listed('s.id')}
  ) AS count
  FROM folders ORDER BY position, created_at`;

/**
 * These names go into the SQL text of finalizeMessage, where a placeholder cannot stand for a
 * column. The satisfies clause makes a new field of MessagePatch a type error until it has a
 * column here.
 */
const MESSAGE_COLUMNS = {
  text: 'text',
  status: 'status',
  error: 'error',
  tokensIn: 'tokens_in',
  tokensOut: 'tokens_out',
  artifacts: 'artifacts',
  trace: 'trace',
} satisfies Record<keyof MessagePatch, string>;

type Row = Record<string, unknown>;

/** Opens the chat database, creating what is missing. Fails when the file is no database or stays locked. */
export function openSqlite(file: string): StoreBackend {
  // SQLite creates a missing file but not a missing directory.
  fs.mkdirSync(path.dirname(file), { recursive: true });
  // The wait for a lock is set with the connection: the very next statement may already meet one.
  const db = new DatabaseSync(file, { timeout: BUSY_MS });
  try {
    // A file that is no database is first noticed here, not when the connection is made, hence the
    // place inside the try. WAL lets others read while one process writes; with NORMAL a power cut
    // may cost the latest commits but does not corrupt the file.
    db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;');
    prepareTables(db);
  } catch (error) {
    // No backend exists yet that could close the connection later, so a failed start has to
    // release the file itself.
    db.close();
    throw error;
  }
  return new SqliteBackend(db, file);
}

class SqliteBackend implements StoreBackend {
  readonly kind = 'sqlite';
  readonly file: string;
  #db: DatabaseSync;
  /**
   * Keyed by the whole SQL text. Values must therefore be bound and not written into the text, or
   * the map would grow with each new value.
   */
  #statements = new Map<string, StatementSync>();

  constructor(db: DatabaseSync, file: string) {
    this.#db = db;
    this.file = file;
  }

  count() {
    return {
      sessions: Number(this.#first('SELECT count(*) AS n FROM sessions')?.n),
      messages: Number(this.#first('SELECT count(*) AS n FROM messages')?.n),
    };
  }

  /**
   * A key that was not set and one that holds NULL both read as an empty string.
   */
  getMeta(key: string): string {
    return String(this.#first('SELECT v FROM meta WHERE k = ?', key)?.v ?? '');
  }

  setMeta(key: string, value: string): void {
    this.#run('INSERT INTO meta (k, v) VALUES (?, ?) ON CONFLICT (k) DO UPDATE SET v = excluded.v', key, value);
  }

  /**
   * Merges into an existing record instead of replacing it: a field that already has text keeps
   * it, and the times only widen. With 100 and 200 stored as created and updated, an `at` of 50
   * gives 50 and 200, and an `at` of 150 changes neither. The source stays that of the first
   * insert.
   */
  upsertSession({ id, title, appId, mode, cwd, at, source }: Required<SessionInput>): number {
    this.#run(
      `INSERT INTO sessions (id, title, app_id, mode, cwd, created_at, updated_at, source)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET
         title = coalesce(nullif(title, ''), excluded.title), app_id = coalesce(nullif(app_id, ''), excluded.app_id),
         mode = coalesce(nullif(mode, ''), excluded.mode), cwd = coalesce(nullif(cwd, ''), excluded.cwd),
         created_at = min(created_at, excluded.created_at), updated_at = max(updated_at, excluded.updated_at)`,
      ...[id, title, appId, mode, cwd, at, at, source],
    );
    // Read back because the merge may have kept an earlier time than `at`.
    return Number(this.#first('SELECT created_at AS at FROM sessions WHERE id = ?', id)?.at);
  }

  appendMessage(message: Required<MessageInput>): { id: number; seq: number } {
    const { sessionId, role, text, status, error, model, tokensIn, tokensOut, at } = message;
    const lists = [message.attachments, message.artifacts, message.trace].map(jsonOrNull);
    // The last number is read and the next one used under the same write lock. Otherwise two
    // processes could pick the same seq and the second insert would break the UNIQUE rule.
    return this.together(() => {
      const seq = this.#lastSeq(sessionId) + 1;
      const added = this.#prepared(
        `INSERT INTO messages (session_id, seq, role, text, status, error, model, tokens_in, tokens_out,
           attachments, artifacts, trace, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(sessionId, seq, role, text, status, error, model, tokensIn, tokensOut, ...lists, at);
      return { id: Number(added.lastInsertRowid), seq };
    });
  }

  finalizeMessage(id: number, patch: MessagePatch): { ok: boolean; changes: number } {
    const fields = Object.keys(patch) as (keyof MessagePatch)[];
    // An UPDATE with nothing to set would be a syntax error. An id that matches no row is no
    // failure either: it shows as zero changes.
    if (fields.length === 0) return { ok: true, changes: 0 };
    const columns = fields.map((field) => `${MESSAGE_COLUMNS[field]} = ?`).join(', ');
    const values = fields.map((field) => columnValue(patch[field]));
    return { ok: true, changes: this.#run(`UPDATE messages SET ${columns} WHERE id = ?`, ...values, id) };
  }

  setMessageArtifacts(id: number, artifacts: ArtifactRecord[]): boolean {
    return this.#run('UPDATE messages SET artifacts = ? WHERE id = ?', JSON.stringify(artifacts), id) > 0;
  }

  moveSession(from: string, to: string, now: number): number {
    return this.together(() => {
      // Messages and record are both read before anything moves, since afterwards the old id no
      // longer finds the messages.
      const messages = this.#all('SELECT id, created_at AS at FROM messages WHERE session_id = ? ORDER BY seq', from);
      const record = this.getSession(from);
      if (!record && messages.length === 0) return 0;
      const moved = this.moveMessages(
        messages.map((message) => Number(message.id)),
        to,
      );
      const { title = '', appId = '', mode = '', cwd = '' } = record ?? {};
      // The oldest message time, or now when there are no messages; a time of 0 also counts as
      // now.
      const earliest = messages.reduce((at, message) => Math.min(at, Number(message.at) || now), now);
      // Two merges set both ends of the time span. With messages at 300 and 500 and now at 900,
      // the first brings 300 as the creation time and the second raises the update time to 900. A
      // title the target already has wins over the moved one.
      for (const at of [earliest, now]) this.upsertSession({ id: to, title, appId, mode, cwd, at, source: 'local' });
      this.#run('DELETE FROM sessions WHERE id = ?', from);
      return moved;
    });
  }

  /**
   * Appends the messages to the target in the order of `ids`. Only rows that really moved advance
   * the number, so no gaps arise: if the target ends at 4 and the second of three ids is already
   * there, the others get 5 and 6 and the result is 2.
   */
  moveMessages(ids: number[], to: string): number {
    return this.together(() => {
      const move = 'UPDATE messages SET session_id = ?, seq = ? WHERE id = ? AND session_id <> ?';
      const next = this.#lastSeq(to) + 1;
      let moved = 0;
      for (const id of ids) moved += this.#run(move, to, next + moved, id, to);
      return moved;
    });
  }

  pendingSessions(): string[] {
    // A range instead of a substr test lets the index on session_id find the rows. The upper bound
    // is the prefix followed by a very high character.
    const sql = 'SELECT DISTINCT session_id AS id FROM messages WHERE session_id >= ? AND session_id < ?';
    return this.#all(sql, PENDING_PREFIX, `${PENDING_PREFIX}\uffff`).map((row) => String(row.id));
  }

  /**
   * The limit applies inside the inner select, before the joins, so messages are counted for the
   * sessions of this page only.
   */
  listSessions(limit: number): SessionRow[] {
    return this.#all(sessionsSql(`WHERE ${listed('id')} ORDER BY created_at DESC, updated_at DESC LIMIT ?`), limit);
  }

  /**
   * Null when there is no session record, even if messages with that id exist.
   */
  getSession(id: string): SessionRow | null {
    return this.#first<SessionRow>(sessionsSql('WHERE id = ?'), id) ?? null;
  }

  getMessages(sessionId: string, { limit, newest, withArtifacts }: MessageQuery & { limit: number }): MessageRow[] {
    // The comparison also drops rows whose artifacts are NULL, because NULL <> '[]' is not true in
    // SQL.
    const which = withArtifacts ? "session_id = ? AND artifacts <> '[]'" : 'session_id = ?';
    const order = newest ? 'DESC' : 'ASC';
    const rows = this.#all(`SELECT * FROM messages WHERE ${which} ORDER BY seq ${order} LIMIT ?`, sessionId, limit);
    // The result is in ascending order either way. For the newest 3 of 10 messages the query
    // yields 10, 9, 8 and the reversal makes it 8, 9, 10.
    return (newest ? rows.reverse() : rows).map(messageRow);
  }

  getMessage(id: number): MessageRow | null {
    const row = this.#first('SELECT * FROM messages WHERE id = ?', id);
    return row ? messageRow(row) : null;
  }

  /**
   * Unlike upsertSession this overwrites an existing title, and it creates the record if there is
   * none.
   */
  renameSession(id: string, title: string, now: number): void {
    this.#run(
      `INSERT INTO sessions (id, title, created_at, updated_at, source) VALUES (?, ?, ?, ?, 'local')
       ON CONFLICT (id) DO UPDATE SET title = excluded.title, updated_at = excluded.updated_at`,
      ...[id, title, now, now],
    );
  }

  deleteSession(id: string): { deleted: boolean; messages: number } {
    return this.together(() => {
      const messages = this.#run('DELETE FROM messages WHERE session_id = ?', id);
      const records = this.#run('DELETE FROM sessions WHERE id = ?', id);
      this.#run('DELETE FROM session_folders WHERE session_id = ?', id);
      // Messages without a session record count as something deleted too; a mere folder link does
      // not.
      return { deleted: records + messages > 0, messages };
    });
  }

  listFolders(): ChatFolder[] {
    return this.#all(FOLDERS);
  }

  createFolder({ id, name, position, at }: Required<FolderInput>): void {
    this.#run(
      `INSERT INTO folders (id, name, position, created_at) VALUES (?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET name = excluded.name, position = excluded.position`,
      ...[id, name, position, at],
    );
  }

  renameFolder(id: string, name: string): boolean {
    return this.#run('UPDATE folders SET name = ? WHERE id = ?', name, id) > 0;
  }

  /**
   * The sessions of the folder stay; only their links to it go, and `detached` counts those.
   */
  deleteFolder(id: string): { deleted: boolean; detached: number } {
    return this.together(() => {
      const detached = this.#run('DELETE FROM session_folders WHERE folder_id = ?', id);
      return { deleted: this.#run('DELETE FROM folders WHERE id = ?', id) > 0, detached };
    });
  }

  setSessionFolder(sessionId: string, folderId: string, now: number): number {
    // An empty folder id takes the session out of its folder.
    if (!folderId) return this.#run('DELETE FROM session_folders WHERE session_id = ?', sessionId);
    return this.#run(
      `INSERT INTO session_folders (session_id, folder_id, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (session_id) DO UPDATE SET folder_id = excluded.folder_id, updated_at = excluded.updated_at`,
      ...[sessionId, folderId, now],
    );
  }

  failRunning(before: number): number[] {
    const stale = "status = 'running' AND created_at < ?";
    const found = this.#all(`SELECT id FROM messages WHERE ${stale}`, before).map((row) => Number(row.id));
    if (found.length === 0) return [];
    // A turn of another process may end meanwhile, and its answer must stand.
    const fail = `UPDATE messages SET status = 'failed', error = ? WHERE id = ? AND ${stale}`;
    // The filter does the updating: an id stays in the result only if its row was still running
    // and has now been changed.
    return this.together(() => found.filter((id) => this.#run(fail, INTERRUPTED_TEXT, id, before)));
  }

  /** Takes the write lock at once, so that what is read inside still holds when it is written. */
  together<T>(changes: () => T): T {
    // SQLite cannot nest BEGIN, so an inner call joins the open transaction and leaves commit or
    // rollback to the outermost one. `changes` must be synchronous, since a promise would be
    // returned and committed before its work was done.
    if (this.#db.isTransaction) return changes();
    this.#db.exec('BEGIN IMMEDIATE');
    try {
      const result = changes();
      this.#db.exec('COMMIT');
      return result;
    } catch (error) {
      try {
        this.#db.exec('ROLLBACK');
      } catch {
        // the first fault is the one to report
      }
      throw error;
    }
  }

  close(): void {
    this.#db.close();
  }

  /**
   * For a session without messages max gives NULL, which Number turns into 0, so numbering starts
   * at 1.
   */
  #lastSeq(sessionId: string): number {
    return Number(this.#first('SELECT max(seq) AS seq FROM messages WHERE session_id = ?', sessionId)?.seq);
  }

  #all<T = Row>(sql: string, ...values: SQLInputValue[]): T[] {
    const rows = this.#prepared(sql).all(...values);
    return rows.map((row) => ({ ...row }) as T);
  }

  #first<T = Row>(sql: string, ...values: SQLInputValue[]): T | undefined {
    const row = this.#prepared(sql).get(...values);
    return row && ({ ...row } as T);
  }

  #run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#prepared(sql).run(...values).changes);
  }

  #prepared(sql: string): StatementSync {
    const known = this.#statements.get(sql) ?? this.#db.prepare(sql);
    this.#statements.set(sql, known);
    return known;
  }
}

function jsonOrNull(value: unknown): string | null {
  return isAbsent(value) ? null : JSON.stringify(value);
}

/**
 * Lists and null both have the type "object" and go through jsonOrNull; strings and numbers are
 * bound as they are.
 */
function columnValue(value: unknown): SQLInputValue {
  return typeof value === 'object' ? jsonOrNull(value) : (value as SQLInputValue);
}

/**
 * Token counts that are NULL stay null, so that unknown differs from 0, while missing texts become
 * empty strings.
 */
function messageRow(row: Row): MessageRow {
  const count = (value: unknown) => (value === null ? null : Number(value));
  return {
    id: Number(row.id),
    sessionId: String(row.session_id),
    seq: Number(row.seq),
    role: row.role as MessageRow['role'],
    text: String(row.text ?? ''),
    status: (row.status ?? 'ok') as MessageRow['status'],
    error: String(row.error ?? ''),
    model: String(row.model ?? ''),
    tokensIn: count(row.tokens_in),
    tokensOut: count(row.tokens_out),
    attachments: listOf(row.attachments),
    artifacts: listOf(row.artifacts),
    trace: listOf(row.trace),
    at: Number(row.created_at),
  };
}
