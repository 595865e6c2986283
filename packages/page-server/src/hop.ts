import type { IncomingMessage } from 'node:http';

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

/** The market's sign-ins. Under one host the browser sends them to every service; they are meant for the market alone. */
export const MARKET_COOKIES = ['qz_user', 'qz_dev', 'qz_admin', 'qz_env_admin'];

/** The `Cookie` header without some of its cookies; null when none is left. */
export function withoutCookies({ headers }: Pick<IncomingMessage, 'headers'>, names: string[]): string | null {
  const cookies = (headers.cookie ?? '').split(';').filter((cookie) => !names.includes(cookie.split('=')[0]!.trim()));
  return cookies.join(';').trim() || null;
}
