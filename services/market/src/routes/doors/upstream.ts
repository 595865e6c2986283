import type { IncomingMessage } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { asRecord, fetchJson, parseJson, Refusal, transportCode } from '#common';
import {
  answer,
  BodyTooLarge,
  forwardRequest,
  type ProxyOptions,
  proxyRequest,
  type RouteContext,
  readBody,
} from '#server';
import { serviceTokenHeaders, type Upstream, type UpstreamName } from '../../settings.ts';

const NEVER_STORED = { 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' };
const PAGE_LIMIT_MS = 15_000;
const MAX_BODY = 2 << 20;

/** A service as its door knows it. */
export interface Target extends Upstream {
  name: UpstreamName;
  /** Refuses what can't be done while the service's address isn't set. */
  notConfigured(): Refusal;
  unreachable(): Refusal;
  /** What the log says when nobody answers. */
  logLine: string;
}

export function requireBase(target: Target): void {
  if (!target.base) throw target.notConfigured();
}

export function requireMethod(method: string | undefined): void {
  if (!['GET', 'POST', 'PUT', 'PATCH', 'DELETE'].includes(method ?? '')) throw unsupported(method);
}

export const unsupported = (method: string | undefined) => new Refusal('method_not_allowed', `不支持的方法：${method}`);

/** A page of the service, as it answered it. */
export async function fetchPage(target: Target, path: string) {
  const {
    status,
    text,
    headers: sent,
    error,
    detail,
  } = await fetchJson(target.base + path, {
    headers: serviceTokenHeaders(target),
    timeoutMs: PAGE_LIMIT_MS,
  });
  if (error) throw unreachable(target, '页面上游不可达', detail);
  return { status, text, type: sent.get('content-type') || 'text/html; charset=utf-8' };
}

/** The body of a change; other methods hand on none. */
export async function smallBody(req: IncomingMessage): Promise<Buffer> {
  if (!['POST', 'PUT', 'PATCH'].includes(req.method ?? '')) return Buffer.alloc(0);
  try {
    return await readBody(req, MAX_BODY);
  } catch (error) {
    throw error instanceof BodyTooLarge ? new Refusal('payload_too_large', '请求体超过 2MB') : error;
  }
}

/** Whoever asks is known by now: of the browser's own headers, only the type of the body goes on. */
function headersFor({ headers }: IncomingMessage, own: Record<string, string>) {
  return { 'content-type': headers['content-type'] || 'application/json', ...own };
}

/** Hands a small request on and gives the whole reply, or none: a reply that breaks off is a failure. */
export async function relayWhole(
  { req, res }: Pick<RouteContext, 'req' | 'res'>,
  target: Target,
  path: string,
  request: { body: Buffer; headers: Record<string, string>; limitMs: number },
) {
  const { body, headers, limitMs } = request;
  const startedAt = performance.now();
  try {
    const reply = await forwardRequest(req, res, new URL(target.base + path), {
      pass: [],
      headers: headersFor(req, headers),
      body,
      timeoutMs: limitMs,
    });
    const last = setTimeout(() => reply.destroy(new Error('timeout')), startedAt + limitMs - performance.now());
    const content = await buffer(reply).finally(() => clearTimeout(last));
    return { status: reply.statusCode ?? 502, type: reply.headers['content-type'], body: content };
  } catch (error) {
    throw unreachable(target, '代理不可达', transportCode(error));
  }
}

type WholeReply = Awaited<ReturnType<typeof relayWhole>>;

export function passOn({ status, type = 'application/json; charset=utf-8', body }: WholeReply, headers = {}) {
  return answer({ status, headers: { 'content-type': type, ...NEVER_STORED, ...headers }, body });
}

export function refusedFor({ status, body }: WholeReply, reason: string): boolean {
  return status === 401 && asRecord(parseJson(body.toString())).reason === reason;
}

/** What a browser needs to know of a file that passes through. */
const FILE_HEADERS = [
  'content-type',
  'content-disposition',
  'content-length',
  'content-encoding',
  'etag',
  'last-modified',
  'accept-ranges',
  'location',
];

const SILENCE_MS = 600_000;

/**
 * Streams a request to the service and its reply back, however large they are. Where the reply breaks off, so does the
 * browser's connection: half a file must not look whole.
 */
export async function relayStream(
  { req, res }: Pick<RouteContext, 'req' | 'res'>,
  target: Target,
  path: string,
  options: Pick<ProxyOptions, 'pass' | 'maxBody'>,
): Promise<void> {
  const failed = await proxyRequest(req, res, new URL(target.base + path), {
    ...options,
    headers: serviceTokenHeaders(target),
    passBack: FILE_HEADERS,
    addBack: NEVER_STORED,
    timeoutMs: SILENCE_MS,
  });
  if (failed) throw unreachable(target, '流式上游不可达', failed);
}

export function unreachable(target: Target, what: string, detail: string): Refusal {
  console.warn(`[market] ${target.logLine}${what}: ${detail}`);
  return target.unreachable();
}
