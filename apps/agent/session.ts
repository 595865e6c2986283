import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { zstdCompressSync } from 'node:zlib';
import { type SessionEvent, type SessionHeader, sessionDirName } from '#contracts/agent-runtime';
import { Conversation } from './conversation.ts';
import { beforeEnd } from './ending.ts';
import type { Message } from './model/question.ts';
import type { Reply } from './model/reply.ts';

const FILE_NAME = 'session.v1.jsonl.zstd';
/** So much of an answer is lost at most when the process is killed while it comes in. */
const STORE_EVERY_MS = 250;

/** What was said so far, kept in memory for the model and in a file for later turns. */
export class Session {
  readonly header: SessionHeader;
  readonly #conversation: Conversation;
  readonly #file: string;
  /** What came in of an answer since it was stored last. */
  #heard = '';
  #storing?: NodeJS.Timeout;

  private constructor(header: SessionHeader, conversation: Conversation, file: string) {
    this.header = header;
    this.#conversation = conversation;
    this.#file = file;
    beforeEnd(() => this.#storeHeard());
  }

  /** `begin` is what a sub-agent already knows of its parent's conversation. */
  static create(
    home: string,
    header: Omit<SessionHeader, 'type' | 'id' | 'createdAt'>,
    begin: Message[] = [],
  ): Session {
    const full: SessionHeader = { type: 'session', id: `session-${randomUUID()}`, createdAt: Date.now(), ...header };
    const folder = path.join(home, 'sessions', sessionDirName(header.cwd), full.id);
    fs.mkdirSync(folder, { recursive: true });
    const session = new Session(full, new Conversation(begin), path.join(folder, FILE_NAME));
    session.#append(full);
    return session;
  }

  /** Takes up a stored session, in whichever working folder it began; null when there is none with this id. */
  static async open(home: string, id: string): Promise<Session | null> {
    const file = findSession(path.join(home, 'sessions'), id);
    if (!file) return null;
    const { readSessionBuffer } = await import('#contracts/session-files');
    const { header, events } = readSessionBuffer(fs.readFileSync(file));
    // The header may be lost with a damaged frame; the folder still names the session
    const known = { type: 'session', createdAt: 0, cwd: '', ...header, id } as SessionHeader;
    const conversation = new Conversation();
    for (const event of events) conversation.take(event as unknown as SessionEvent);
    return new Session(known, conversation, file);
  }

  get id(): string {
    return this.header.id;
  }

  get messages(): Message[] {
    return this.#conversation.messages;
  }

  /** The model refused the last question as well. */
  get refusedBefore(): boolean {
    return this.#conversation.withdrawn;
  }

  /** The user's message. When a failed turn is tried again, it stands there already. */
  ask(text: string): void {
    if (this.#conversation.waitsFor(text)) return;
    this.record({ type: 'user/message', data: { content: [{ type: 'text', text }] } });
  }

  /** Something that the runtime itself has to say to the model. */
  tell(text: string): void {
    this.record({ type: 'context/message', data: { content: [{ type: 'text', text }] } });
  }

  /** A piece of an answer that is still coming in. The user has read it, so the model must know it, even if it ends there. */
  hear(piece: string): void {
    this.#heard += piece;
    this.#storing ??= setTimeout(() => this.#storeHeard(), STORE_EVERY_MS).unref();
  }

  #storeHeard(): void {
    clearTimeout(this.#storing);
    this.#storing = undefined;
    const text = this.#heard;
    this.#heard = '';
    try {
      if (text) this.record({ type: 'assistant/partial', data: { text } });
    } catch {
      // whoever stores the whole answer will say why it can't be stored
    }
  }

  answer(reply: Reply, model: string): void {
    this.#heard = '';
    const message = { role: 'assistant' as const, model, content: reply.content };
    this.record({ type: 'assistant/message', data: { message, usage: reply.usage } });
  }

  result(callId: string, text: string, isError: boolean): void {
    this.record({ type: 'tool/result', data: { callId, message: { isError, content: [{ type: 'text', text }] } } });
  }

  /** The model took the conversation only after it had been shortened so many times. It goes on from that one. */
  shorten(times: number): void {
    this.record({ type: 'context/shortened', data: { times } });
  }

  /** Takes back what the model was told last and never takes: the user's words, or all that its tools gave. */
  withdraw(): void {
    this.#heard = '';
    do this.record({ type: 'context/withdrawn', data: {} });
    while (this.messages.at(-1)?.content.at(-1)?.type === 'tool_result');
  }

  record(event: EventBody): void {
    const stored = { time: Date.now(), ...event } as SessionEvent;
    this.#append(stored);
    this.#conversation.take(stored);
  }

  /** Every append is a frame of its own, so that one cut short by a crash costs itself alone. */
  #append(line: SessionHeader | SessionEvent): void {
    fs.appendFileSync(this.#file, zstdCompressSync(`${JSON.stringify(line)}\n`), { mode: 0o600 });
  }
}

// Omit on each member of the union, not on what they have in common
type EventBody = SessionEvent extends infer E ? (E extends SessionEvent ? Omit<E, 'time'> : never) : never;

function findSession(root: string, id: string): string | null {
  if (!/^[\w-]+$/.test(id) || !fs.existsSync(root)) return null;
  for (const folder of fs.readdirSync(root)) {
    const file = path.join(root, folder, id, FILE_NAME);
    if (fs.existsSync(file)) return file;
  }
  return null;
}
