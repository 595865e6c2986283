import type { IncomingMessage } from 'node:http';

const LOOPBACK_ADDRESSES = new Set(['127.0.0.1', '::1', '::ffff:127.0.0.1']);

export function isLoopbackAddress(address: string | undefined): boolean {
  return address !== undefined && LOOPBACK_ADDRESSES.has(address);
}

/** Whether an address names this machine: `localhost`, `127.0.0.1` or `[::1]`, with any port. */
export function isLoopbackUrl(address: string): boolean {
  try {
    return ['localhost', '127.0.0.1', '[::1]'].includes(new URL(address).hostname);
  } catch {
    return false;
  }
}

/**
 * Whether a request comes from this machine and from one of its own pages or programs. The peer's address alone does
 * not say so: any website that the user has open can send requests to the loopback address, but then the browser names
 * that site in `Origin`, and a site that points its own name here is seen in `Host`.
 */
export function isOwnMachine(req: IncomingMessage): boolean {
  if (!isLoopbackAddress(req.socket.remoteAddress)) return false;
  const { host, origin } = req.headers;
  if (host !== undefined && !isLoopbackUrl(`http://${host}`)) return false;
  return origin === undefined || isLoopbackUrl(origin);
}

/** Whether a browser says that the request comes from a page of another place than this server's own machine or host. */
export function isForeignPage(req: IncomingMessage): boolean {
  if (isLoopbackAddress(req.socket.remoteAddress)) return !isOwnMachine(req);
  const { host, origin } = req.headers;
  return origin !== undefined && URL.parse(origin)?.hostname !== URL.parse(`http://${host}`)?.hostname;
}
