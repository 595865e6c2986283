/*
 * Puts chat messages to a chat-completions endpoint and turns what comes back into either an
 * answer or a fault with a reason. The same settings also yield a view for display that tells
 * whether a key is set without containing it.
 */
import { asRecord, fetchJson, isRecord, maskSecret, recordsIn } from '#common';
import type { WebChatAnswer, WebChatEntry, WebChatModel } from '#contracts/web-chat';
import type { ModelSettings } from '../settings.ts';

export type ModelFault = { reason: 'llm_upstream_error' | 'llm_unreachable'; message: string };

export function modelView({ base, key, name }: ModelSettings): WebChatModel {
  // Of the base address just the host is given, so a path or a login in it stays out of the view.
  // An address that can't be parsed gives null.
  return { configured: Boolean(base && key), model: name || null, base: URL.parse(base)?.host || null };
}

/** Asks the chat-completions endpoint once. */
export async function askModel(
  { base, key, name, timeoutMs }: ModelSettings,
  messages: WebChatEntry[],
): Promise<{ answer: WebChatAnswer } | { fault: ModelFault }> {
  const { ok, status, json, error, detail } = await fetchJson(`${base}/chat/completions`, {
    headers: { authorization: `Bearer ${key}` },
    body: { ...(name && { model: name }), messages, stream: false },
    timeoutMs,
  });
  const body = asRecord(json);
  if (error) return { fault: { reason: 'llm_unreachable', message: `大模型不可达：${detail || error}` } };
  if (!ok) {
    const told = asRecord(body.error).message;
    const message = typeof told === 'string' && told ? told : `上游 HTTP ${status}`;
    // some endpoints repeat the key that they refuse, and this is shown and kept
    return { fault: { reason: 'llm_upstream_error', message: message.replaceAll(key, maskSecret(key)) } };
  }
  // The first choice counts. One without text content still gives an answer, with an empty string,
  // and no fault.
  const content = asRecord(recordsIn(body.choices)[0]?.message).content;
  return {
    answer: {
      content: typeof content === 'string' ? content : '',
      model: typeof body.model === 'string' && body.model ? body.model : name || null,
      usage: isRecord(body.usage) ? body.usage : null,
    },
  };
}
