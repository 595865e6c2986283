import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import { isLoopbackAddress, sameSecret } from '#common';
import { isOwnMachine } from '#server';

export type AuthResult =
  | { ok: true; mode: 'token'; scheme: string; token: string }
  | { ok: true; mode: 'loopback'; scheme: null; token: null }
  | { ok: false; mode: 'none'; reason: 'missing_token' | 'invalid_token' };

export type TokenCheck =
  { ok: true; scheme: string; token: string } | { ok: false; reason: 'missing_token' | 'invalid_token' };

/** The platform tokens that this deployment lists. None is built in. */
export function tokenList(): string[] {
  return (process.env.MOCK_TOKENS ?? '')
    .split(',')
    .map((token) => token.trim())
    .filter(Boolean);
}

export function loopbackAllowed(): boolean {
  return process.env.AUTH_LOCAL_LOOPBACK !== '0';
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
 * Admits a listed platform token, or this machine's own pages and programs without one. A wrong token is refused even
 * from this machine, so that it shows up instead of hiding behind the loopback identity.
 */
export function authorize(req: IncomingMessage): AuthResult {
  const check = checkAuth(req.headers);
  if (check.ok) return { ...check, mode: 'token' };
  if (check.reason === 'invalid_token') return { ...check, mode: 'none' };
  if (loopbackAllowed() && isOwnMachine(req)) return { ok: true, mode: 'loopback', scheme: null, token: null };
  return { ...check, mode: 'none' };
}
