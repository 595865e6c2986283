import type { IncomingMessage } from 'node:http';
import { unescaped } from '#common';

export type WithHeaders = Pick<IncomingMessage, 'headers'>;

/** The cookies of a request by name. A value that can't be decoded stays as it came. */
export function parseCookies({ headers }: WithHeaders): Map<string, string> {
  const cookies = new Map<string, string>();
  for (const piece of (headers.cookie ?? '').split(';')) {
    const at = piece.indexOf('=');
    if (at < 0) continue;
    const value = piece.slice(at + 1).trim();
    cookies.set(piece.slice(0, at).trim(), unescaped(value) ?? value);
  }
  return cookies;
}

export interface CookieOptions {
  /** Seconds; without it the cookie ends with the browser's session. */
  maxAge?: number;
  path?: string;
  /** Sent back over HTTPS alone. */
  secure?: boolean;
}

/** The text of a `Set-Cookie` header. No script reads such a cookie, and no other site's form sends it along. */
export function writeCookie(name: string, value: string, { maxAge, path = '/', secure }: CookieOptions = {}): string {
  const life = maxAge === undefined ? '' : `; Max-Age=${maxAge}`;
  return `${name}=${encodeURIComponent(value)}; Path=${path}; HttpOnly; SameSite=Lax${life}${secure ? '; Secure' : ''}`;
}

/** Makes the browser forget a cookie; its path must be the same. */
export function clearCookie(name: string, options: Omit<CookieOptions, 'maxAge'> = {}): string {
  return writeCookie(name, '', { ...options, maxAge: 0 });
}

/** The token that a program sends in a header of the service's own, or else as `Authorization: Bearer`. */
export function sentToken({ headers }: WithHeaders, header: string): string {
  const own = headers[header.toLowerCase()];
  if (typeof own === 'string' && own.trim()) return own.trim();
  return /^Bearer\s+(\S.*)$/i.exec(headers.authorization?.trim() ?? '')?.[1] ?? '';
}
