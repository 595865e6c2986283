import { cutUnits, newId, textOf } from '#common';
import type { WebChatConversation, WebChatSession } from '#contracts/web-chat';

/** Most characters of a title that is made from a question. */
export const TITLE_MAX = 24;
/** Most messages that are read of one conversation: the latest. */
export const MESSAGES_MAX = 500;

export type BackendName = 'sqlite' | 'jsonl';

/** A conversation without its messages. */
export type SessionRecord = Omit<WebChatSession, 'messageCount'>;

export interface SessionInput {
  id?: string;
  title?: string;
  at?: number;
}

export interface MessageInput {
  sessionId: string;
  role: string;
  text?: string;
  status?: string;
  error?: string | null;
  model?: string | null;
  at?: number;
}

export type Renamed = { ok: true; id: string; title: string } | { ok: false; reason: 'title_required' | 'not_found' };

/** What every way of keeping conversations can do. All of it fails by throwing. */
export interface History {
  info(): Promise<{ backend: BackendName; file: string; sessions: number; messages: number }>;
  /** Those changed last come first. */
  listSessions(options?: { limit?: number }): Promise<WebChatSession[]>;
  getSession(id: string): Promise<WebChatConversation | null>;
  /** One that exists already stays as it is. */
  createSession(session?: SessionInput): Promise<SessionRecord>;
  renameSession(id: string, title: string): Promise<Renamed>;
  deleteSession(id: string): Promise<{ deleted: boolean }>;
  /** Begins the conversation when there is none. */
  appendMessage(message: MessageInput): Promise<{ id: string; seq: number }>;
  setTitleIfEmpty(id: string, title: string): Promise<{ ok: boolean; changed?: boolean }>;
  close(): Promise<void>;
}

export function newSessionId(): string {
  return newId('wc-');
}

export function isValidSessionId(id: unknown): id is string {
  return typeof id === 'string' && /^[\w-]{4,64}$/.test(id);
}

export function checkedSession({ id = newSessionId(), title, at }: SessionInput): SessionRecord {
  const time = timeOr(at);
  return { id: requiredId(id), title: cutTitle(title), createdAt: time, updatedAt: time };
}

export type MessageRecord = Required<MessageInput> & { role: 'user' | 'assistant' };

export function checkedMessage(message: MessageInput): MessageRecord {
  const role = textOf(message.role);
  if (role !== 'user' && role !== 'assistant') throw new Error(`bad_role: ${role}`);
  return {
    sessionId: requiredId(message.sessionId),
    role,
    text: message.text ?? '',
    status: textOf(message.status) || 'ok',
    error: message.error ?? null,
    model: message.model ?? null,
    at: timeOr(message.at),
  };
}

/** A title that somebody chose is kept shorter than one that came with a conversation. */
export const cutTitle = (title: unknown) => cutUnits(textOf(title), 200);
export const cutName = (title: unknown) => cutUnits(textOf(title), 120);

export function timeOr(at: unknown): number {
  return typeof at === 'number' && Number.isFinite(at) && at > 0 ? Math.trunc(at) : Date.now();
}

function requiredId(id: unknown): string {
  const text = textOf(id);
  if (!text) throw new Error('session_id_required');
  return text;
}
