import type {
  WebChatAnswer,
  WebChatConversation,
  WebChatModel,
  WebChatPlace,
  WebChatRequest,
  WebChatSession,
} from '#contracts/web-chat';
import { failureText, type Reply, type RequestOptions, request } from '#kit';
import { path } from '../gateway.ts';

// The web client's chat lives on the page's own origin, and knows no gateway.

/** As a list shows it. */
export type WebChatRow = Omit<WebChatSession, 'createdAt'>;

export function webChatModel(): Promise<Reply<WebChatModel>> {
  return ask('/config/model');
}

export function webChatSessions(signal: AbortSignal): Promise<Reply<{ sessions: WebChatRow[] }>> {
  return ask('/web/sessions', { signal });
}

export function webChatSession(id: string, signal: AbortSignal): Promise<Reply<WebChatConversation>> {
  return ask(path`/web/sessions/${id}`, { signal });
}

export function beginWebChat(signal: AbortSignal): Promise<Reply<{ session: { id: string } }>> {
  return ask('/web/sessions', { body: {}, signal });
}

export function renameWebChat(id: string, title: string): Promise<Reply<{ title: string }>> {
  return ask(path`/web/sessions/${id}/rename`, { body: { title } });
}

export function deleteWebChat(id: string): Promise<Reply<{ deleted: string }>> {
  return ask(path`/web/sessions/${id}`, { method: 'DELETE' });
}

/** The server knows how long a model may take. Beside the answer stands which conversation it is in, if any reply came. */
export async function sendWebChat(
  turn: WebChatRequest,
): Promise<{ reply: Reply<WebChatAnswer>; place?: WebChatPlace }> {
  const reply = await ask<WebChatAnswer>('/web/chat', { body: turn, timeoutMs: 0 });
  return { reply, place: reply.body?.sessionId ? reply.body : undefined };
}

/** Why something failed, in words for the user. */
export function webChatFault(reply: Reply<unknown>, what: string): string {
  return failureText(reply, what, '连不上服务，检查网络或稍后再试。');
}

/** What is no JSON did not come from the service. */
async function ask<T>(address: string, options: RequestOptions = {}): Promise<Reply<T>> {
  const reply = await request<T>(address, { cache: 'no-store', ...options });
  return reply.ok && !reply.body ? { ...reply, ok: false } : reply;
}
