import { type Call, type PathValues, requestOf } from '#contracts/call';
import * as calls from '#contracts/web-chat';
import { failureText, type Reply, type RequestOptions, request } from '#kit';

export type { WebChatRow } from '#contracts/web-chat';

export const webChatModel = () => ask(calls.webChatModel);
export const webChatSessions = (signal: AbortSignal) => ask(calls.listWebChats, {}, null, { signal });
export const webChatSession = (id: string, signal: AbortSignal) => ask(calls.readWebChat, { id }, null, { signal });
export const beginWebChat = (signal: AbortSignal) => ask(calls.beginWebChat, {}, null, { signal });
export const renameWebChat = (id: string, title: string) => ask(calls.renameWebChat, { id }, { title });
export const deleteWebChat = (id: string) => ask(calls.deleteWebChat, { id });

/** The server knows how long a model may take. Beside the answer stands which conversation it is in, if any reply came. */
export async function sendWebChat(
  turn: calls.WebChatRequest,
): Promise<{ reply: Reply<calls.WebChatAnswer>; place?: calls.WebChatPlace }> {
  const reply = await ask(calls.sendWebChat, {}, turn, { timeoutMs: 0 });
  return { reply, place: reply.body?.sessionId ? reply.body : undefined };
}

/** Why something failed, in words for the user. */
export function webChatFault(reply: Reply<unknown>, what: string): string {
  return failureText(reply, what, '连不上服务，检查网络或稍后再试。');
}

/** The web client's chat lives on the page's own origin, and knows no gateway. */
async function ask<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent | null,
  options: RequestOptions = {},
): Promise<Reply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  const reply = await request<Given>(address, { cache: 'no-store', ...options, ...how });
  return reply.ok && !reply.body ? { ...reply, ok: false } : reply; // what is no JSON did not come from the service
}
