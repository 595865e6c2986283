import type { IncomingMessage } from 'node:http';
import { isLoopbackAddress, isLoopbackUrl } from '#common';

/**
 * Who sends a request, as far as it shows. `user`: the client's own pages, a program, or a person who opened an address;
 * `own-page`: a page that the asked server delivered itself; `local-page`: a page of another program on this machine;
 * `website`: a page from anywhere else.
 */
export type Asker = 'user' | 'own-page' | 'local-page' | 'website';

/**
 * Tells the user from the pages that merely run in the user's browser: each of them can send requests to this machine.
 * A page can't choose what the browser says of it, but it can keep its address to itself. `pagesPort` is where the
 * client's own pages come from; without it every page of this machine counts as one of them, but for the server's own.
 */
export function whoAsks(req: IncomingMessage, pagesPort: number | string | undefined): Asker {
  const { host = 'localhost', origin, referer } = req.headers;
  const here = URL.parse(`http://${host}`);
  const local = isLoopbackAddress(req.socket.remoteAddress);
  // a website can let its own name lead here, and then passes for this server's page
  if (!here || (local && !isLoopbackUrl(here.href))) return 'website';
  const otherPage = pagesPort ? 'local-page' : 'user';
  const pageAt = (port: string): Asker => {
    if (port === String(pagesPort)) return 'user';
    return port === portOf(here) ? 'own-page' : otherPage;
  };

  // This comes before the address: a frame that goes back in its history still names the page that first filled it, and
  // may have put another address in between.
  const site = req.headers['sec-fetch-site'];
  if (site === 'same-origin') return pageAt(portOf(here));
  const address = origin ?? referer;
  if (address !== undefined && address !== 'null') {
    const page = URL.parse(address);
    const near = page && (local ? isLoopbackUrl(page.href) : page.hostname === here.hostname);
    return near ? pageAt(portOf(page)) : 'website';
  }
  switch (site) {
    case 'same-site':
      return otherPage;
    case 'none':
    case undefined:
      return address ? 'website' : 'user';
    default:
      return 'website';
  }
}

/**
 * Whether a page of another origin wants something changed. Its browser may send this server's cookies along, for they
 * know neither ports nor schemes. Reading is harmless: such a page never sees the answer. `friend` is an origin that may.
 */
export function isForeignChange(
  { method, headers }: Pick<IncomingMessage, 'method' | 'headers'>,
  friend = '',
): boolean {
  if (method === 'GET' || method === 'HEAD') return false;
  const site = headers['sec-fetch-site'];
  if (site === 'same-origin' || site === 'none') return false; // forms of pages without a referrer send `Origin: null`
  const { origin } = headers;
  if (!origin) return site !== undefined;
  if (origin === friend) return false;
  return URL.parse(origin)?.host !== askedHost({ headers });
}

/** Host and port by which the browser knows this server: a proxy in front tells them. */
export function askedHost({ headers }: Pick<IncomingMessage, 'headers'>): string {
  const forwarded = String(headers['x-forwarded-host'] ?? '').split(',')[0]!;
  return (forwarded.trim() || headers.host || '').toLowerCase();
}

function portOf({ port, protocol }: URL): string {
  return port || (protocol === 'https:' ? '443' : '80');
}
