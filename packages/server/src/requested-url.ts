import type { IncomingMessage } from 'node:http';

/**
 * Path and query that a request asks for, dot segments resolved; null when they can't be read. A scheme or host written
 * into the request line counts for nothing.
 */
export function requestedUrl(req: IncomingMessage): URL | null {
  const target = req.url ?? '/';
  return URL.parse(target.startsWith('/') ? `http://localhost${target}` : target);
}
