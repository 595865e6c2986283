import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { zstdCompressSync } from 'node:zlib';
import { type MessageBlock, type SessionEvent, type SessionHeader, sessionDirName } from '#contracts/agent-runtime';
import type { Message, Reply } from './model.ts';
import { makeRoom } from './room.ts';

const FILE_NAME = 'session.v1.jsonl.zstd';

/** What was said so far, kept in memory for the model and in a file for later turns. */
export class Session {
  readonly header: SessionHeader;
  readonly messages: Message[];
  readonly #file: string;

  private constructor(header: SessionHeader, messages: Message[], file: string) {
    this.header = header;
    this.messages = messages;
    this.#file = file;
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
    const session = new Session(full, begin, path.join(folder, FILE_NAME));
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
    const session = new Session(known, [], file);
    for (const event of events) session.#recall(event as unknown as SessionEvent);
    return session;
  }

  get id(): string {
    return this.header.id;
  }

  /** The user's message. When a failed turn is tried again, it stands there already. */
  ask(text: string): void {
    const last = this.messages.at(-1);
    if (last?.role === 'user' && last.content.at(-1)?.text === text) return;
    this.record({ type: 'user/message', data: { content: [{ type: 'text', text }] } });
  }

  /** Something that the runtime itself has to say to the model. */
  tell(text: string): void {
    this.record({ type: 'context/message', data: { content: [{ type: 'text', text }] } });
  }

  answer(reply: Reply, model: string): void {
    const message = { role: 'assistant' as const, model, content: reply.content };
    this.record({ type: 'assistant/message', data: { message, usage: reply.usage } });
  }

  result(callId: string, text: string, isError: boolean): void {
    this.record({ type: 'tool/result', data: { callId, message: { isError, content: [{ type: 'text', text }] } } });
  }

  /** Leaves out of the conversation what the model has no room for, now and in later turns. False when nothing can go. */
  makeRoom(): boolean {
    if (!makeRoom(this.messages)) return false;
    this.#append({ type: 'context/shortened', time: Date.now(), data: {} });
    return true;
  }

  record(event: EventBody): void {
    const stored = { time: Date.now(), ...event } as SessionEvent;
    this.#append(stored);
    this.#recall(stored);
  }

  /** Every append is a frame of its own, so that one cut short by a crash costs itself alone. */
  #append(line: SessionHeader | SessionEvent): void {
    fs.appendFileSync(this.#file, zstdCompressSync(`${JSON.stringify(line)}\n`), { mode: 0o600 });
  }

  /** A stopped turn or a damaged file leaves gaps, and the model accepts only calls that have their results. */
  #recall(event: SessionEvent): void {
    if (event.type === 'tool/result') {
      const { callId, message } = event.data;
      if (this.#openCalls().includes(callId)) this.#addResult(callId, message.content, message.isError);
      return;
    }
    if (event.type === 'context/shortened') makeRoom(this.messages);
    const said = event.type === 'user/message' || event.type === 'context/message';
    if (!said && event.type !== 'assistant/message') return;
    for (const callId of this.#openCalls()) {
      this.#addResult(callId, [{ type: 'text', text: '已中断，没有结果' }], true);
    }
    if (said) this.#add('user', event.data.content);
    else if (this.messages.length) this.#add('assistant', event.data.message.content);
  }

  #addResult(callId: string, content: MessageBlock[], isError: boolean): void {
    this.#add('user', [{ type: 'tool_result', tool_use_id: callId, content, is_error: isError }]);
  }

  #openCalls(): string[] {
    const at = this.messages.findLastIndex((message) => message.role === 'assistant');
    const answered = new Set(this.messages.slice(at + 1).flatMap(({ content }) => content.map((b) => b.tool_use_id)));
    const calls = this.messages[at]?.content.filter((block) => block.type === 'tool_use') ?? [];
    return calls.map((call) => String(call.id)).filter((id) => !answered.has(id));
  }

  /** The two sides must alternate, so what one says in a row is one message. */
  #add(role: Message['role'], content: MessageBlock[]): void {
    if (content.length === 0) return;
    const last = this.messages.at(-1);
    if (last?.role === role) last.content.push(...content);
    else this.messages.push({ role, content: [...content] });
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
