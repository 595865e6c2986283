import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import { isLoopbackAddress, sameSecret } from '#common';
import { MARKET_CALLBACK } from '#contracts/accounts';
import { type Asker, requestedUrl, whoAsks } from '#server';
import * as variables from './variables.ts';

export type AuthResult =
  | { ok: true; mode: 'token'; scheme: string; token: string }
  | { ok: true; mode: 'loopback'; scheme: null; token: null }
  | { ok: false; mode: 'none'; reason: 'missing_token' | 'invalid_token' };

export type TokenCheck =
  { ok: true; scheme: string; token: string } | { ok: false; reason: 'missing_token' | 'invalid_token' };

/** The platform tokens that this deployment lists. None is built in. */
export function tokenList(): string[] {
  return variables.platformTokens();
}

export function loopbackAllowed(): boolean {
  return variables.admitsThisMachine();
}

export const isLoopbackAddr = isLoopbackAddress;

export function checkAuth(headers: IncomingHttpHeaders): TokenCheck {
  const [, scheme, token] = /^(AppToken|Bearer)\s+(\S.*)$/i.exec(headers.authorization?.trim() ?? '') ?? [];
  if (!scheme || !token) return { ok: false, reason: 'missing_token' };
  let listed = false;
  for (const known of tokenList()) listed = sameSecret(token, known) || listed;
  return listed ? { ok: true, scheme, token } : { ok: false, reason: 'invalid_token' };
}

/**
 * Admits a listed platform token, or whoever asks from this machine without one. A wrong token is refused even then, so
 * that it shows up instead of hiding behind the loopback identity.
 */
export function authorize(req: IncomingMessage): AuthResult {
  const check = checkAuth(req.headers);
  if (check.ok) return { ...check, mode: 'token' };
  if (check.reason === 'missing_token' && isLocalCaller(req)) {
    return { ok: true, mode: 'loopback', scheme: null, token: null };
  }
  return { ...check, mode: 'none' };
}

/** Whether a request is good without a token: it comes from this machine, and whoever sends it may ask for this. */
export function isLocalCaller(req: IncomingMessage): boolean {
  return loopbackAllowed() && mayAsk(req);
}

/**
 * What a page may ask for that is not the client's own: data, and the files and back ends of apps. Such a page could be
 * an app that the agent wrote. In the chat, the accounts or the approvals it would act as the user.
 */
const OPEN_TO_PAGES = [
  /^\/(cap|data\/v1|real|catalog)(\/|$)/,
  /^\/apps\/[^/]+\/(file|api)(\/|$)/,
  // the simulated business systems
  /^\/(qx-hmi-service|meta\/v2|stream|sim|__state)(\/|$)/,
];

/** Whether somebody without a listed token gets an answer at all, be it only that of a route that is open to everyone. */
export function mayAsk(req: IncomingMessage): boolean {
  if (!isLoopbackAddress(req.socket.remoteAddress)) return false; // the user's apps and files are no other machine's
  // An app's script would answer in this server's place from then on, with pages that no policy keeps from other servers.
  if (req.headers['service-worker']) return false;
  const asker = askerOf(req);
  if (asker === 'user') return true;
  const pathname = requestedUrl(req)?.pathname ?? '';
  // The market sends the whole window here after a sign-in. A picture or a frame must not sign anybody in.
  if (pathname === MARKET_CALLBACK) return req.headers['sec-fetch-dest'] === 'document';
  return asker !== 'website' && OPEN_TO_PAGES.some((open) => open.test(pathname));
}

export function askerOf(req: IncomingMessage): Asker {
  return whoAsks(req, variables.pagesPort());
}
