import { type FetchResult, type TransferOptions, textOf, withoutSlash } from '#common';
import { askService, type ServiceReply } from '#contracts/ask-service';
import type { Call, PathValues } from '#contracts/call';
import { marketBase, marketSilent } from './base.ts';
import { clearDevSession, type DevSession } from './developer-session.ts';
import { ensureDevSession } from './developer-sign-in.ts';
import { MarketRefusal } from './refusal.ts';

export interface DeveloperRequest extends Omit<TransferOptions, 'method' | 'body'> {
  /** False: the caller doesn't want to repeat what it asked for. The next attempt signs in anew. */
  repeat?: boolean;
}

/** The market as the user's developer account sees it. */
export interface Developer {
  base: string;
  /** Fails when no answer comes. A session that the market no longer accepts is replaced once and the request repeated. */
  ask<Sent, Given>(
    call: Call<Sent, Given>,
    values: PathValues,
    sent: Sent | Uint8Array,
    request: DeveloperRequest,
  ): Promise<ServiceReply<Given>>;
}

export async function asDeveloper(): Promise<Developer> {
  let { cookie, marketBase: from = '' } = await sessionOr(403);
  const base = withoutSlash(from) || marketBase();
  const send: Developer['ask'] = async (call, values, sent, request) => {
    const headers = { accept: 'application/json', ...request.headers, cookie };
    const reply = await askService(base, call, values, sent, { ...request, headers });
    if (reply.error) throw new MarketRefusal(502, 'market_unreachable', marketSilent(base, reply));
    if (reply.status === 401) clearDevSession();
    return reply;
  };
  return {
    base,
    async ask(call, values, sent, request) {
      const reply = await send(call, values, sent, request);
      if (reply.status !== 401 || request.repeat === false) return reply;
      cookie = (await sessionOr(401)).cookie;
      return send(call, values, sent, request);
    },
  };
}

/** `usual`: the status for a failure that has none of its own. */
async function sessionOr(usual: number): Promise<DevSession> {
  const result = await ensureDevSession();
  if (result.ok) return result.session;
  const { status, reason, message } = result;
  throw new MarketRefusal(status >= 400 && status <= 599 ? status : usual, reason, message);
}

/** The market's refusal in its own words, with ours for what it left out. */
export function refusedBy(
  reply: Pick<FetchResult, 'status' | 'json'>,
  usual: { reason: string; message: string },
): MarketRefusal {
  const { status, json } = reply;
  const reason = textOf(json?.reason) || textOf(json?.error) || usual.reason;
  const message = textOf(json?.message) || `${usual.message} HTTP ${status}`;
  return new MarketRefusal(status < 400 ? 502 : status, reason, message, { status });
}
