/*
 * Keeps conversations in memory and records their changes as lines of a file. Opening replays the
 * file into a map, reads are answered from that map, and writes go through one private method that
 * appends a record and then applies it. Replay and live changes share the same apply step, so a
 * new kind of record has to be handled there to survive a restart.
 */
import fs from 'node:fs';
import path from 'node:path';
import { appendLine, countWithin, eachLine, textOf } from '#common';
import type { WebChatConversation, WebChatMessage, WebChatSession } from '#contracts/web-chat';
import {
  checkedMessage,
  checkedSession,
  cutName,
  cutTitle,
  type History,
  MESSAGES_MAX,
  type MessageInput,
  type MessageRecord,
  type Renamed,
  type SessionInput,
  type SessionRecord,
  timeOr,
} from './records.ts';

/** A line of the log. */
type LogRecord =
  | { op: 'session' | 'title' | 'rename'; id: string; title: string; at: number }
  | ({ op: 'msg'; seq: number } & MessageRecord)
  | { op: 'delete'; id: string; at: number };

/**
 * The messages stay sorted by seq, which the numbering of the next message relies on. All of them
 * are held, though a reader gets no more than the latest 500.
 */
interface Held {
  session: SessionRecord;
  messages: (MessageRecord & { seq: number })[];
}

/**
 * Conversations in a log that only grows. What is in memory is always what reading the file again would give: each
 * change is written first and then applied in the same way as at the start.
 */
export class JsonlHistory implements History {
  readonly backend = 'jsonl';
  readonly file: string;
  #held = new Map<string, Held>();

  constructor(file: string) {
    this.file = file;
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.closeSync(fs.openSync(file, 'a+')); // fails now rather than at the first message
    for (const record of eachLine<LogRecord>(file)) this.#apply(record);
  }

  async info() {
    const messages = this.#held.values().reduce((sum, held) => sum + held.messages.length, 0);
    return { backend: this.backend, file: this.file, sessions: this.#held.size, messages } as const;
  }

  async listSessions({ limit }: { limit?: number } = {}): Promise<WebChatSession[]> {
    return [...this.#held.values()]
      .map(({ session, messages }) => ({ ...session, messageCount: messages.length }))
      .sort((a, b) => b.updatedAt - a.updatedAt || b.createdAt - a.createdAt)
      .slice(0, countWithin(limit, 100, 500));
  }

  async getSession(id: string): Promise<WebChatConversation | null> {
    const held = this.#held.get(textOf(id));
    return held ? { ...held.session, messages: held.messages.slice(-MESSAGES_MAX).map(messageOf) } : null;
  }

  async createSession(input: SessionInput = {}): Promise<SessionRecord> {
    const { id, title, createdAt: at } = checkedSession(input);
    // A conversation that exists gets no second record, which would move its updatedAt.
    if (!this.#held.has(id)) this.#write({ op: 'session', id, title, at });
    return { ...this.#held.get(id)!.session };
  }

  async renameSession(named: string, wanted: string): Promise<Renamed> {
    const [id, title] = [textOf(named), cutName(wanted)];
    if (!id || !title) return { ok: false, reason: 'title_required' };
    if (!this.#held.has(id)) return { ok: false, reason: 'not_found' };
    this.#write({ op: 'rename', id, title, at: Date.now() });
    return { ok: true, id, title };
  }

  async deleteSession(named: string) {
    const id = textOf(named);
    const deleted = this.#held.has(id);
    if (deleted) this.#write({ op: 'delete', id, at: Date.now() });
    return { deleted };
  }

  async appendMessage(input: MessageInput) {
    const message = checkedMessage(input);
    const { sessionId: id } = message;
    // One more than the last number, or 1 for a new conversation. Nothing is awaited between this
    // and the write, so two calls in this process can't get the same number.
    const seq = (this.#held.get(id)?.messages.at(-1)?.seq ?? 0) + 1;
    this.#write({ op: 'msg', seq, ...message });
    return { id, seq };
  }

  async setTitleIfEmpty(named: string, wanted: string) {
    const [id, title] = [textOf(named), cutTitle(wanted)];
    if (!title) return { ok: false };
    // False for a missing conversation as well as for one with a title; neither writes a line.
    const changed = this.#held.get(id)?.session.title === '';
    if (changed) this.#write({ op: 'title', id, title, at: Date.now() });
    return { ok: true, changed };
  }

  async close(): Promise<void> {
    // Empties the memory and leaves the file as it is.
    this.#held.clear();
  }

  #write(record: LogRecord): void {
    // If this throws, the record isn't applied, and memory doesn't get ahead of the file.
    appendLine(this.file, record);
    this.#apply(record);
  }

  #apply(record: LogRecord): void {
    const id = textOf(record.op === 'msg' ? record.sessionId : record.id);
    const at = timeOr(record.at);
    const held = this.#held.get(id);
    const session = held?.session;
    switch (record.op) {
      case 'session':
        // A title that is there already wins; a session record can fill in an empty one.
        if (id) this.#touch(id, at).session.title ||= cutTitle(record.title);
        break;
      case 'msg':
        // A message alone is enough to begin a conversation, which then has an empty title.
        if (id) addInOrder(this.#touch(id, at).messages, { ...record, at });
        break;
      case 'title':
        if (session) session.title ||= cutTitle(record.title);
        break;
      case 'rename':
        // A rename replaces the title and sets updatedAt, while the title record above leaves the
        // time alone. A name that comes out empty keeps the old title.
        if (session) Object.assign(session, { title: cutName(record.title) || session.title, updatedAt: at });
        break;
      case 'delete':
        this.#held.delete(id);
        break;
    }
  }

  /** The conversation, which is begun when there is none, as changed at this time. */
  #touch(id: string, at: number): Held {
    const held = this.#held.get(id) ?? { session: { id, title: '', createdAt: at, updatedAt: at }, messages: [] };
    // A record with an earlier time doesn't move the conversation back: 3000 followed by 2000
    // stays 3000.
    held.session.updatedAt = Math.max(held.session.updatedAt, at);
    this.#held.set(id, held);
    return held;
  }
}

function addInOrder(messages: Held['messages'], message: Held['messages'][number]): void {
  // A record without a number goes to the end: after three messages it becomes 4.
  const seq = message.seq || messages.length + 1;
  messages.push({ ...message, seq });
  // The new message is already in the list, so the one before it is at -2. With 1 and 3 held, a 2
  // is below 3 and the list is sorted to 1, 2, 3; in the usual order no sort is needed.
  if (seq < (messages.at(-2)?.seq ?? 0)) messages.sort((a, b) => a.seq - b.seq);
}

function messageOf({ role, text, at, status, error, model }: MessageRecord): WebChatMessage {
  // A status of 'ok' and an empty error or model are left out rather than returned as blanks.
  return {
    role,
    text,
    at,
    ...(status && status !== 'ok' && { status }),
    ...(error && { error }),
    ...(model && { model }),
  };
}
