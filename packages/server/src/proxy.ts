import http, {
  type Agent,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http';
import https from 'node:https';
import { pipeline } from 'node:stream/promises';
import { transportCode } from '#common';
import { BodyTooLarge } from './bodies.ts';

const HOP_BY_HOP = new Set([
  'connection',
  'keep-alive',
  'proxy-connection',
  'transfer-encoding',
  'te',
  'trailer',
  'upgrade',
]);

export interface ProxyOptions {
  /** The caller's headers that pass, in small letters; all that are meant for the other end when not given. */
  pass?: string[];
  /** The same for the headers of the reply. */
  passBack?: string[];
  /** Added to the request, in place of the caller's own of the same name; null removes one. */
  headers?: Record<string, string | null>;
  /** Added to the reply, in place of the upstream's own of the same name; a function is told what those are. */
  addBack?: OutgoingHttpHeaders | ((own: IncomingHttpHeaders) => OutgoingHttpHeaders);
  /** Headers of the reply that never pass. */
  holdBack?: string[];
  /** A body that was already read. */
  body?: Buffer;
  /** Most bytes of a body that is streamed; more fails with `BodyTooLarge`. */
  maxBody?: number;
  /** Longest silence of the upstream. */
  timeoutMs?: number;
  /** Keeps connections for reuse; of the target's own scheme. */
  agent?: Agent;
}

/**
 * Hands a request on and streams the answer back. Gives the transport's code when the upstream could not be reached
 * and nothing was written yet, so that the caller answers in its own envelope; empty text when a reply was sent. A body
 * that is too large is the caller's to refuse: that throws.
 */
export async function proxyRequest(
  req: IncomingMessage,
  res: ServerResponse,
  target: URL,
  options: ProxyOptions = {},
): Promise<string> {
  let reply: IncomingMessage;
  try {
    reply = await forwardRequest(req, res, target, options);
  } catch (error) {
    if (error instanceof BodyTooLarge) throw error;
    return transportCode(error);
  }
  const { passBack, addBack } = options;
  const added = typeof addBack === 'function' ? addBack(reply.headers) : addBack;
  res.writeHead(reply.statusCode ?? 502, { ...passing(reply.headers, passBack), ...added });
  await pipeline(reply, res).catch(() => {}); // either side left; the other has been told by the broken connection
  return '';
}

/** Hands a request on and gives the upstream's answer, its body still to be read. Fails when none comes. */
export function forwardRequest(
  req: IncomingMessage,
  res: ServerResponse,
  target: URL,
  options: ProxyOptions = {},
): Promise<IncomingMessage> {
  const headers: OutgoingHttpHeaders = { ...passing(req.headers, options.pass), host: target.host };
  for (const [name, value] of Object.entries(options.headers ?? {})) {
    if (value === null) delete headers[name.toLowerCase()];
    else headers[name.toLowerCase()] = value;
  }
  if (options.body) headers['content-length'] = options.body.length;
  const { maxBody = Number.POSITIVE_INFINITY } = options;
  return new Promise((resolve, reject) => {
    const { agent } = options;
    const upstream = (target.protocol === 'https:' ? https : http).request(target, {
      method: req.method,
      headers,
      agent,
    });
    upstream.setTimeout(options.timeoutMs ?? 60_000, () =>
      upstream.destroy(Object.assign(new Error('timeout'), { code: 'timeout' })),
    );
    upstream.on('response', (reply) => {
      for (const name of options.holdBack ?? []) delete reply.headers[name];
      resolve(reply);
    });
    upstream.on('error', reject);
    res.on('close', () => {
      upstream.destroy();
      req.unpipe(upstream).resume(); // an answer may come before the whole body: whoever is still sending reads it later
    });
    if (options.body) return upstream.end(options.body);
    let size = 0;
    req.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= maxBody || upstream.destroyed) return;
      upstream.destroy(new BodyTooLarge(`body exceeds ${maxBody} bytes`));
    });
    req.pipe(upstream);
  });
}

/** The headers that are meant for the other end, not for the connection. */
export function endToEnd(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !HOP_BY_HOP.has(name)));
}

function passing(headers: OutgoingHttpHeaders, listed: string[] | undefined): OutgoingHttpHeaders {
  const all = endToEnd(headers);
  return listed ? Object.fromEntries(Object.entries(all).filter(([name]) => listed.includes(name))) : all;
}
