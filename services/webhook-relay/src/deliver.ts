import { cutPoints, fetchJson, inTries } from '#common';
import type { RelayTarget } from './config.ts';
import { type Notice, requestFor } from './message.ts';

export interface RelayDelivery {
  id?: string;
  type: string;
  ok: boolean;
  /** 0 when no answer came. */
  status: number;
  error: string | null;
}

const TRIES = 2;
const LIMIT_MS = 5000;
const PAUSE_MS = 300;

export async function deliver(target: RelayTarget, notice: Notice): Promise<RelayDelivery> {
  const { id = target.type, type = 'generic' } = target;
  return { id, type, ...(await inTries(TRIES, PAUSE_MS, () => post(target, notice))) };
}

async function post(target: RelayTarget, notice: Notice): Promise<Omit<RelayDelivery, 'id' | 'type'>> {
  const { url, body } = requestFor(target, notice);
  // A redirect would turn the message into a mere visit, which any page answers with success.
  const reply = await fetchJson(url, { body, timeoutMs: LIMIT_MS, redirect: 'manual' });
  if (reply.error) return { ok: false, status: 0, error: reply.detail };
  const code = reply.json?.errcode ?? reply.json?.code ?? null; // the chat platforms answer 200 whatever they think of it
  if (reply.ok && (code === null || code === 0)) return { ok: true, status: reply.status, error: null };
  const error = `errcode=${code ?? '—'} body=${cutPoints(reply.text, 120)}`;
  return { ok: false, status: reply.status, error };
}
