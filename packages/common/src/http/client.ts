import type { Agent, IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { describeError, parseJson } from '../text.ts';

export interface FetchOptions {
  method?: string;
  headers?: Record<string, string>;
  /** A record is sent as JSON; text and bytes go as they are. */
  body?: unknown;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface FetchResult {
  /** A reply came and its status is a success. */
  ok: boolean;
  /** 0 when no reply came. */
  status: number;
  /** The parsed JSON body; undefined when it is none. */
  // biome-ignore lint/suspicious/noExplicitAny: a reply is anything until its caller has checked it
  json: any;
  text: string;
  headers: Headers;
  /** Why no whole reply came: 'timeout', 'aborted', 'invalid_header' or the transport's code, as 'ECONNREFUSED'. */
  error: string;
  /** The same in words, as the transport put it. */
  detail: string;
}

/** Asks another service and never throws. The time limit covers the whole reply, body included. */
export async function fetchJson(url: string | URL, options: FetchOptions = {}): Promise<FetchResult> {
  const { body, timeoutMs = 10_000 } = options;
  const result = { ok: false, status: 0, json: undefined, text: '', headers: new Headers() };
  const headers = headersOf(options.headers);
  if (!headers) return { ...result, error: 'invalid_header', detail: 'a header holds what cannot be sent' };
  const plain = body === undefined || typeof body === 'string' || body instanceof Uint8Array;
  if (!plain && !headers.has('content-type')) headers.set('content-type', 'application/json');
  const limit = AbortSignal.timeout(timeoutMs);
  try {
    const reply = await fetch(url, {
      method: options.method ?? (body === undefined ? 'GET' : 'POST'),
      headers,
      body: plain ? (body as string | Uint8Array<ArrayBuffer> | undefined) : JSON.stringify(body),
      signal: options.signal ? AbortSignal.any([limit, options.signal]) : limit,
    });
    result.status = reply.status;
    result.headers = reply.headers;
    const text = await reply.text();
    return { ...result, ok: reply.ok, json: parseJson(text), text, error: '', detail: '' };
  } catch (fault) {
    const error = limit.aborted ? 'timeout' : options.signal?.aborted ? 'aborted' : transportCode(fault);
    return { ...result, error, detail: transportWords(fault) };
  }
}

/** Null when a value cannot be sent. The platform's own error would repeat it, and it may be a key or a token. */
function headersOf(headers: Record<string, string> | undefined): Headers | null {
  try {
    return new Headers(headers);
  } catch {
    return null;
  }
}

/** The first text code along a fault's chain of causes, else its message. */
export function transportCode(error: unknown): string {
  for (let fault = error as { code?: unknown; cause?: unknown } | undefined; fault; fault = fault.cause as never) {
    if (typeof fault.code === 'string') return fault.code;
  }
  return describeError(error);
}

function transportWords(error: unknown): string {
  const cause = error instanceof Error && error.cause;
  return (cause instanceof Error && cause.message) || describeError(error);
}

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
  /** Added to the request, in place of the caller's own of the same name; null removes one. */
  headers?: Record<string, string | null>;
  /** A body that was already read. */
  body?: Buffer;
  /** Longest silence of the upstream. */
  timeoutMs?: number;
  /** Keeps connections for reuse; of the target's own scheme. */
  agent?: Agent;
}

/**
 * Hands a request on and streams the answer back. Gives the transport's code when the upstream could not be reached
 * and nothing was written yet, so that the caller answers in its own envelope; empty text when a reply was sent.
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
    return transportCode(error);
  }
  res.writeHead(reply.statusCode ?? 502, endToEnd(reply.headers));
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
  const headers: OutgoingHttpHeaders = { ...endToEnd(req.headers), host: target.host };
  for (const [name, value] of Object.entries(options.headers ?? {})) {
    if (value === null) delete headers[name.toLowerCase()];
    else headers[name.toLowerCase()] = value;
  }
  if (options.body) headers['content-length'] = options.body.length;
  return new Promise((resolve, reject) => {
    const { agent } = options;
    // Loaded here: an import would cost every short-lived process of this program some 40 ms at its start.
    const http = process.getBuiltinModule(target.protocol === 'https:' ? 'node:https' : 'node:http');
    const upstream = http.request(target, {
      method: req.method,
      headers,
      agent,
    });
    upstream.setTimeout(options.timeoutMs ?? 60_000, () =>
      upstream.destroy(Object.assign(new Error('timeout'), { code: 'timeout' })),
    );
    upstream.on('response', resolve);
    upstream.on('error', reject);
    res.on('close', () => upstream.destroy());
    if (options.body) upstream.end(options.body);
    else req.pipe(upstream);
  });
}

/** The headers that are meant for the other end, not for the connection. */
export function endToEnd(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !HOP_BY_HOP.has(name)));
}
