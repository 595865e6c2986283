/*
 * Keeps the chat history as an append-only log of JSON lines and answers reads from a state held
 * in memory. Opening replays the log record by record. After that, a change becomes a record that
 * is appended to the file and then applied by the same applyRecord that the replay uses, so both
 * ways lead to the same state. Counts that applying a record would destroy are taken before the
 * write.
 */
import fs from 'node:fs';
import path from 'node:path';
import { appendLine, eachLine } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { ChatFolder, MessageRow, SessionRow } from '#contracts/sessions';
import { applyRecord, type ChatLogRecord, emptyState, isListed, type LogState, lastSeq } from './log-state.ts';
import {
  type FolderInput,
  INTERRUPTED_TEXT,
  type MessageInput,
  type MessagePatch,
  type MessageQuery,
  PENDING_PREFIX,
  type SessionInput,
  type StoreBackend,
} from './records.ts';

/** Opens the log and carries out everything that it holds. The log is never rewritten. */
export function openJsonl(file: string): StoreBackend {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  // A missing file means an empty history, but one that is there and cannot be read has to fail
  // here.
  if (fs.existsSync(file)) fs.accessSync(file, fs.constants.R_OK);
  const state = emptyState();
  for (const record of eachLine<ChatLogRecord>(file)) applyRecord(state, record);
  return new JsonlBackend(file, state);
}

class JsonlBackend implements StoreBackend {
  readonly kind = 'jsonl';
  readonly file: string;
  #state: LogState;

  constructor(file: string, state: LogState) {
    this.file = file;
    this.#state = state;
  }

  count() {
    return { sessions: this.#state.sessions.size, messages: this.#state.byId.size };
  }

  getMeta(key: string): string {
    return this.#state.meta.get(key) ?? '';
  }

  setMeta(key: string, value: string): void {
    this.#write({ op: 'meta', k: key, v: value });
  }

  /**
   * Reads the creation time back from the state, because the earlier one wins: a session stored
   * with 500 and given again with 900 still yields 500. The id must not be empty, since such a
   * record creates no session to read.
   */
  upsertSession(session: Required<SessionInput>): number {
    this.#write({ op: 'session', ...session });
    return this.#state.sessions.get(session.id)!.createdAt;
  }

  /**
   * Id and position are fixed before the write and stand in the record, so a replay gives the same
   * ones. With nextId 8 and a last position of 3, the message gets id 8 and seq 4.
   */
  appendMessage({ sessionId, at, ...message }: Required<MessageInput>): { id: number; seq: number } {
    const [id, seq] = [this.#state.nextId, lastSeq(this.#state, sessionId) + 1];
    this.#write({ op: 'msg', id, sessionId, seq, ...message, at });
    return { id, seq };
  }

  finalizeMessage(id: number, patch: MessagePatch): { ok: boolean; changes: number } {
    if (!this.#state.byId.has(id)) return { ok: false, changes: 0 };
    if (Object.keys(patch).length === 0) return { ok: true, changes: 0 };
    // Fields that are undefined vanish in JSON and so stay unchanged; a null error stays in the
    // record and empties the stored one.
    this.#write({ op: 'finalize', id, ...patch });
    return { ok: true, changes: 1 };
  }

  setMessageArtifacts(id: number, artifacts: ArtifactRecord[]): boolean {
    if (!this.#state.byId.has(id)) return false;
    this.#write({ op: 'set_artifacts', id, artifacts, at: Date.now() });
    return true;
  }

  moveSession(from: string, to: string, now: number): number {
    const moved = this.#messages(from).length;
    if (moved || this.#state.sessions.has(from)) this.#write({ op: 'move', from, to, at: now });
    return moved;
  }

  moveMessages(ids: number[], to: string, now: number): number {
    // An unknown id falls back to the target and is dropped along with messages already there: of
    // 4 (in the target), 5 (elsewhere) and 99 (unknown), only 5 is moved and the result is 1.
    const found = ids.filter((id) => (this.#state.byId.get(id)?.sessionId ?? to) !== to);
    if (found.length) this.#write({ op: 'move_messages', ids: found, to, at: now });
    return found.length;
  }

  pendingSessions(): string[] {
    const ids = [...this.#state.messages.keys()];
    // Moving single messages away can leave an empty list under an id, hence the check of the
    // length.
    return ids.filter((id) => id.startsWith(PENDING_PREFIX) && this.#messages(id).length > 0);
  }

  listSessions(limit: number): SessionRow[] {
    return [...this.#state.sessions.values()]
      .filter((session) => !session.id.startsWith(PENDING_PREFIX))
      .sort((a, b) => b.createdAt - a.createdAt || b.updatedAt - a.updatedAt)
      .slice(0, limit)
      .map((session) => this.getSession(session.id)!);
  }

  getSession(id: string): SessionRow | null {
    const session = this.#state.sessions.get(id);
    if (!session) return null;
    const messages = this.#messages(id);
    const count = (test: (message: MessageRow) => boolean) => messages.filter(test).length;
    return {
      ...session,
      folderId: this.#state.memberships.get(id) ?? '',
      messageCount: messages.length,
      userCount: count((message) => message.role === 'user'),
      assistantCount: count((message) => message.role === 'assistant'),
      failedCount: count((message) => message.status === 'failed' || message.status === 'cancelled'),
      lastMessageAt: messages.reduce((at, message) => Math.max(at, message.at), 0),
    };
  }

  getMessages(sessionId: string, { limit, newest, withArtifacts }: MessageQuery & { limit: number }): MessageRow[] {
    const messages = this.#messages(sessionId).filter((message) => !withArtifacts || message.artifacts.length > 0);
    // With `newest` and a limit of 2, positions 1 to 5 give 4 and 5, still ascending. The copy
    // keeps callers from changing the stored rows.
    return structuredClone(newest ? messages.slice(-limit) : messages.slice(0, limit));
  }

  getMessage(id: number): MessageRow | null {
    return structuredClone(this.#state.byId.get(id) ?? null);
  }

  renameSession(id: string, title: string, now: number): void {
    this.#write({ op: 'rename', id, title, at: now });
  }

  deleteSession(id: string): { deleted: boolean; messages: number } {
    const messages = this.#messages(id).length;
    const deleted = messages > 0 || this.#state.sessions.has(id);
    this.#write({ op: 'delete', id });
    return { deleted, messages };
  }

  /**
   * A membership can name a pending session or one that does not exist, so only listed members are
   * counted.
   */
  listFolders(): ChatFolder[] {
    return [...this.#state.folders.values()]
      .sort((a, b) => a.position - b.position || a.createdAt - b.createdAt)
      .map(({ id, name, position }) => ({
        id,
        name,
        position,
        count: this.#members(id).filter((sessionId) => isListed(this.#state, sessionId)).length,
      }));
  }

  createFolder(folder: Required<FolderInput>): void {
    this.#write({ op: 'folder', ...folder });
  }

  renameFolder(id: string, name: string, now: number): boolean {
    if (!this.#state.folders.has(id)) return false;
    this.#write({ op: 'folder_rename', id, name, at: now });
    return true;
  }

  deleteFolder(id: string): { deleted: boolean; detached: number } {
    const result = { deleted: this.#state.folders.has(id), detached: this.#members(id).length };
    this.#write({ op: 'folder_delete', id });
    return result;
  }

  setSessionFolder(sessionId: string, folderId: string, now: number): number {
    if ((this.#state.memberships.get(sessionId) ?? '') === folderId) return 0;
    this.#write({ op: 'session_folder', sessionId, folderId, at: now });
    return 1;
  }

  failRunning(before: number, now: number): number[] {
    const stale = [...this.#state.byId.values()].filter(({ status, at }) => status === 'running' && at < before);
    const ids = stale.map((message) => message.id);
    // The record names the ids and not the time limit, so a replay marks exactly these messages.
    if (ids.length) this.#write({ op: 'reap', ids, error: INTERRUPTED_TEXT, at: now });
    return ids;
  }

  /** A log has no way back: what was written before a fault stays. */
  together<T>(changes: () => T): T {
    return changes();
  }

  /**
   * The store must not be written to afterwards: the file would still take records, but message
   * ids would start again at 1.
   */
  close(): void {
    this.#state = emptyState();
  }

  /** Memory changes only once the log has the record, and by the record as a later opening will read it. */
  #write(record: ChatLogRecord): void {
    const line = JSON.stringify(record);
    appendLine(this.file, line);
    // Parsing the line again also gives the state its own copies of the caller's arrays.
    applyRecord(this.#state, JSON.parse(line));
  }

  #messages(sessionId: string): MessageRow[] {
    return this.#state.messages.get(sessionId) ?? [];
  }

  #members(folderId: string): string[] {
    return [...this.#state.memberships].filter(([, folder]) => folder === folderId).map(([sessionId]) => sessionId);
  }
}
