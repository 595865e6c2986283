import { call } from './call.ts';
import { modelSettings } from './settings.ts';

/** A conversation of the web client without what was said. Times are milliseconds. */
export interface WebChatSession {
  id: string;
  /** Empty until the first question or a person names it. */
  title: string;
  createdAt: number;
  updatedAt: number;
  messageCount: number;
}

/** As a list shows it. */
export type WebChatRow = Omit<WebChatSession, 'createdAt'>;

export interface WebChatMessage {
  role: 'user' | 'assistant';
  text: string;
  at: number;
  /** Only of an answer that didn't come; `error` says why. */
  status?: string;
  error?: string;
  model?: string;
}

export interface WebChatConversation extends Omit<WebChatSession, 'messageCount'> {
  messages: WebChatMessage[];
  /** The service still works on an answer, which will be the next message. */
  answering?: true;
}

/** One entry of what a model is given to read. */
export interface WebChatEntry {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

export interface WebChatRequest {
  /** A new one is begun when it is missing. */
  sessionId?: string;
  messages: WebChatEntry[];
}

export interface WebChatAnswer {
  content: string;
  model: string | null;
  usage: Record<string, unknown> | null;
}

/** What every reply to a `WebChatRequest` says beside its data, failed ones included. */
export interface WebChatPlace {
  sessionId: string;
  title: string;
  /** The question or its answer is missing in the stored conversation. */
  kept?: false;
}

export interface WebChatModel {
  configured: boolean;
  model: string | null;
  /** The host that is asked. */
  base: string | null;
}

/** Most characters (UTF-16 units) that one request may hold in all. */
export const WEB_CHAT_CONTEXT = 32_000;

/** The web client answers for the model in the gateway's place. */
export const webChatModel = call<null, WebChatModel>('GET', modelSettings.path);

/** `WebChatPlace` stands beside the answer. */
export const sendWebChat = call<WebChatRequest, WebChatAnswer>('POST', '/web/chat');

export const listWebChats = call<{ limit?: number }, { sessions: WebChatRow[] }>('GET', '/web/sessions');
export const beginWebChat = call<{ id?: string; title?: string }, { session: Omit<WebChatSession, 'messageCount'> }>(
  'POST',
  '/web/sessions',
);
export const readWebChat = call<null, WebChatConversation>('GET', '/web/sessions/:id');
export const deleteWebChat = call<null, { deleted: string }>('DELETE', '/web/sessions/:id');
export const renameWebChat = call<{ title: string }, { id: string; title: string }>('POST', '/web/sessions/:id/rename');
