import type { IncomingMessage } from 'node:http';
import { isLoopbackAddress, isLoopbackUrl, sameSecret } from '#common';
import { parseCookies, signatureOf, writeCookie } from '#identity';
import { askedHost } from '#server';

export const ACCESS_COOKIE = 'davudov_web';
export const ACCESS_HEADER = 'x-web-token';

type Asking = Pick<IncomingMessage, 'headers' | 'socket'>;

/** Who may use this service. One token lets everybody in who knows it; without one it is open. */
export function webAccess(token: string) {
  // The cookie is no copy of the token, and ends with it.
  const pass = token && signatureOf(token, 'davudov-web access');
  return {
    isOpen: !token,
    isToken: (given: string) => sameSecret(given, token),
    admits(req: Asking): boolean {
      const sent = req.headers[ACCESS_HEADER];
      return !token || sameSecret(String(sent ?? ''), token) || sameSecret(parseCookies(req).get(ACCESS_COOKIE), pass);
    },
    cookie: () => writeCookie(ACCESS_COOKIE, pass),
  };
}

export type WebAccess = ReturnType<typeof webAccess>;

/**
 * Whether a page of another origin asks, or an app that runs in a sandbox here. The browser may send it on with the
 * user's cookies, or need none; it gets none of the keys that this service holds.
 */
export function isForeign(req: Asking, { isOpen }: Pick<WebAccess, 'isOpen'>): boolean {
  const { headers, socket } = req;
  const host = askedHost(req);
  // Where no token is needed, a website could let its own name lead here, and would pass for this service's page.
  if (isOpen && isLoopbackAddress(socket.remoteAddress) && !isLoopbackUrl(`http://${host}`)) return true;
  const site = headers['sec-fetch-site'];
  if (site) return site !== 'same-origin' && site !== 'none';
  const page = headers.origin ?? headers.referer;
  return page !== undefined && URL.parse(page)?.host !== host;
}
