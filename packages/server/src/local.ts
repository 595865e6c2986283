import type { IncomingMessage } from 'node:http';
import { isLoopbackAddress, isLoopbackUrl } from '#common';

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
