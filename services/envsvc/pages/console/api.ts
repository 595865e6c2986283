import { type Call, type PathValues, requestOf } from '#contracts/call';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import { failureText, type Reply, type RequestOptions, request } from '#kit';
import { replyOf } from '#kit/request';

/** A little longer than the market's door waits, whose words say more than a time limit here. */
const READ_MS = 35_000;

/** Asks the environment service. Work on environments takes its turn behind releases that run. */
export function ask<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  options: Pick<RequestOptions, 'signal' | 'timeoutMs'> = {},
): Promise<Reply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  const timeoutMs = call.method === 'GET' ? READ_MS : ENVIRONMENT_WORK_MS.page;
  return request(address, { timeoutMs, ...options, ...how });
}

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
