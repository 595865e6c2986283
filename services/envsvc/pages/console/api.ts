import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import { failureText, type Reply, type RequestOptions, request } from '#kit';
import { replyOf } from '#kit/request';

/** A little longer than the market's door waits, whose words say more than a time limit here. */
const READ_MS = 35_000;

// biome-ignore lint/suspicious/noExplicitAny: the caller names what it expects
export function read<T = any>(path: string, signal?: AbortSignal): Promise<Reply<T>> {
  return request(path, { signal, timeoutMs: READ_MS });
}

/** Work on environments takes its turn behind releases that run. */
// biome-ignore lint/suspicious/noExplicitAny: the caller names what it expects
export function change<T = any>(path: string, body: unknown = {}, options: RequestOptions = {}): Promise<Reply<T>> {
  return request(path, { body, timeoutMs: ENVIRONMENT_WORK_MS.page, ...options });
}

export const vmPath = (id: string, action = '') => `/env/vms/${encodeURIComponent(id)}${action && `/${action}`}`;

/** What to tell the operator of a call that failed. */
export function errText(reply: Reply<unknown>): string {
  if (reply.status && !reply.message && reply.body?.reason) return String(reply.body.reason);
  return failureText(reply, '', '服务没有应答，请稍后再试');
}

export async function fetchText(path: string): Promise<{ ok: true; text: string } | { ok: false; error: string }> {
  try {
    const reply = await fetch(path, { signal: AbortSignal.timeout(READ_MS) });
    const text = await reply.text();
    return reply.ok ? { ok: true, text } : { ok: false, error: errText(replyOf(reply.status, text)) };
  } catch {
    return { ok: false, error: '服务没有应答，请稍后再试' };
  }
}
