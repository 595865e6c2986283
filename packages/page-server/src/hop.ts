import type { IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { sha256 } from '#common';
import { clearCookie, parseCookies, writeCookie } from '#identity';

// What counts wherever pages reach several services through the one server that sends them.

/** The request names path and query; the host is always the configured one. Null when that is no web address. */
export function targetAt(base: string, asked: URL): URL | null {
  const target = URL.parse(base);
  if (!target || !/^https?:$/.test(target.protocol)) return null;
  target.pathname = asked.pathname;
  target.search = asked.search;
  target.hash = '';
  return target;
}

/** Tells which market the sign-ins are from: a client that changes its project reaches another one at the same address. */
const OWNER = 'davudov_market';
/** The market's sign-ins. Under one host the browser sends them to every service; they are meant for the market alone. */
export const MARKET_COOKIES = ['qz_user', 'qz_dev', 'qz_admin', 'qz_env_admin', OWNER];

/** The `Cookie` header without some of its cookies; null when none is left. */
export function withoutCookies({ headers }: Pick<IncomingMessage, 'headers'>, names: string[]): string | null {
  const cookies = (headers.cookie ?? '').split(';').filter((cookie) => !names.includes(cookie.split('=')[0]!.trim()));
  return cookies.join(';').trim() || null;
}

const ownerOf = ({ origin }: URL) => sha256(origin).slice(0, 16);
const WEEK_S = 7 * 86_400;

type Asked = Pick<IncomingMessage, 'headers'>;

/** The cookies that `market` must not see. Sign-ins without an owner are older than these marks. */
export function othersCookies(req: Asked, market: URL): string[] {
  const owner = parseCookies(req).get(OWNER);
  return owner && owner !== ownerOf(market) ? MARKET_COOKIES : [OWNER];
}

/**
 * Marks the sign-ins that a service has just given; `shown`: or has just seen, from before there were marks. Those that are
 * left of another one end: the mark stands for all.
 */
export function withOwner(req: Asked, reply: IncomingHttpHeaders, service: URL, shown: boolean): OutgoingHttpHeaders {
  const given = reply['set-cookie'] ?? [];
  const names = given.map((cookie) => cookie.split('=')[0]!);
  const held = [...parseCookies(req).keys()];
  const isSignIn = (name: string) => MARKET_COOKIES.includes(name);
  const isOlder = shown && held.some(isSignIn) && !held.includes(OWNER);
  if (!isOlder && !names.some(isSignIn)) return {};
  const left = othersCookies(req, service).filter((name) => name !== OWNER && !names.includes(name));
  const mark = writeCookie(OWNER, ownerOf(service), { maxAge: WEEK_S });
  return { 'set-cookie': [...given, ...left.map((name) => clearCookie(name)), mark] };
}
