import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { createGzip, type Gzip } from 'node:zlib';

/** Smaller replies fit into a packet or two as they are. */
const WORTH_IT = 2048;
const TEXT = /^(text\/|application\/(json|javascript|xml|manifest\+json)|image\/svg\+xml)/;

/**
 * How a reply is packed for whoever takes it that way, with the headers that say so; null where it isn't. The quickest
 * level is meant for a line: a higher one costs more time than it saves there.
 */
export function packingFor(
  req: IncomingMessage,
  { type, size }: { type: unknown; size: number },
): { headers: OutgoingHttpHeaders; pack: Gzip } | null {
  const takes = /\bgzip\b(?!\s*;\s*q=0(\.0*)?\s*(,|$))/.test(String(req.headers['accept-encoding'] ?? ''));
  if (!takes || size < WORTH_IT || !TEXT.test(String(type))) return null;
  return { headers: { 'content-encoding': 'gzip', vary: 'accept-encoding' }, pack: createGzip({ level: 1 }) };
}
