import type { IncomingMessage, ServerResponse } from 'node:http';
import { describeError } from '#common';
import { tokenForRequest } from '../apps/data/caller.ts';
import type { NoAppToken } from '../apps/data/tokens.ts';
import { askerOf } from '../auth.ts';

/** What a request shows to the data service. */
export interface Credential {
  ok: true;
  /** None while the client has no key. */
  headers: Record<string, string>;
}

const NAMELESS =
  '分不清是哪个应用在取数：页面不要去掉 Referer，或在请求头 x-davudov-app 里写应用名（工作区 apps 下的文件夹名）';

/**
 * An app shows its own token, everybody else the client's key. An app that has no key reads with the client's; one whose
 * key fails does not, or a revoked key would open more than a good one. Pages of the gateway's own origin are apps,
 * whether they say so or not.
 */
export async function credentialFor(
  req: IncomingMessage,
  res: ServerResponse,
  clientKey: string,
): Promise<Credential | NoAppToken> {
  const token = await tokenForRequest(req).catch(failed);
  if (token?.ok) {
    res.setHeader('x-davudov-auth', 'app-token');
    return { ok: true, headers: { authorization: `Bearer ${token.token}` } };
  }
  if (token && token.reason !== 'app_key_required') return token;
  if (!token && askerOf(req) === 'own-page') {
    return { ok: false, status: 400, reason: 'app_key_required', message: NAMELESS };
  }
  res.setHeader('x-davudov-auth', 'client-key');
  return { ok: true, headers: clientKey ? { 'x-data-api-key': clientKey } : {} };
}

function failed(error: unknown): NoAppToken {
  return { ok: false, status: 502, reason: 'app_token_failed', message: describeError(error) };
}
