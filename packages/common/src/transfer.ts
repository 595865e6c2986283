import type { ClientRequest, IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { type FetchResult, transportCode } from './fetch.ts';
import { describeError, parseJson, silenceText } from './text.ts';

export interface TransferOptions {
  method?: string;
  headers?: Record<string, string>;
  /** A record is sent as JSON; text and bytes go as they are. */
  body?: unknown;
  /** How long nothing may move in either direction; the whole may take any time. */
  silenceMs: number;
  /** Most bytes of the reply. */
  maxBytes?: number;
}

export interface TransferResult extends FetchResult {
  /** The body as it came. */
  bytes: Buffer;
}

/**
 * Asks another service and never throws, as `fetchJson` does, for what may take long: large files on slow lines, and
 * answers that take minutes of work. The platform's own client gives up on those after five minutes.
 */
export async function transfer(url: string | URL, options: TransferOptions): Promise<TransferResult> {
  const told: { status: number; headers: Headers } = { status: 0, headers: new Headers() };
  try {
    const reply = await ask(new URL(url), options);
    told.status = reply.statusCode ?? 0;
    for (let i = 0; i < reply.rawHeaders.length; i += 2)
      told.headers.append(reply.rawHeaders[i]!, reply.rawHeaders[i + 1]!);
    return resultOf(told, await collect(reply, options.maxBytes ?? Number.POSITIVE_INFINITY));
  } catch (fault) {
    return { ...resultOf(told, Buffer.alloc(0)), ok: false, error: transportCode(fault), detail: describeError(fault) };
  }
}

/** Text and JSON are worked out when they are asked for: a package of many megabytes is neither. */
function resultOf({ status, headers }: Pick<FetchResult, 'status' | 'headers'>, bytes: Buffer): TransferResult {
  return {
    ok: status >= 200 && status < 300,
    status,
    headers,
    bytes,
    get text() {
      return bytes.toString('utf8');
    },
    get json() {
      return parseJson(this.text);
    },
    error: '',
    detail: '',
  };
}

const PIECE = 64 * 1024;

async function ask(url: URL, options: TransferOptions): Promise<IncomingMessage> {
  // Loaded at the first use: it would make every program that merely uses the helpers start more slowly.
  const { request: open } = await (url.protocol === 'https:' ? import('node:https') : import('node:http'));
  const { body, silenceMs } = options;
  const plain = body === undefined || typeof body === 'string' || body instanceof Uint8Array;
  const bytes = Buffer.from(plain ? ((body ?? '') as string) : JSON.stringify(body));
  const headers = {
    ...(plain ? {} : { 'content-type': 'application/json' }),
    ...options.headers,
    ...(body === undefined ? {} : { 'content-length': bytes.length }),
  };
  const method = options.method ?? (body === undefined ? 'GET' : 'POST');
  return new Promise((resolve, reject) => {
    const request = open(url, { method, headers, timeout: silenceMs });
    let reply: IncomingMessage | undefined;
    request.on('error', reject).on('response', (begun) => {
      reply = begun;
      resolve(begun);
    });
    request.on('timeout', () => {
      const fault = Object.assign(new Error(silenceText(silenceMs)), { code: 'timeout' });
      reply?.destroy(fault); // else its reader only learns that the line broke
      request.destroy(fault);
    });
    sendInPieces(request, bytes).catch(reject);
  });
}

/** Each piece that leaves shows that something moves. */
async function sendInPieces(request: ClientRequest, bytes: Buffer): Promise<void> {
  const pieces = function* () {
    for (let at = 0; at < bytes.length; at += PIECE) yield bytes.subarray(at, at + PIECE);
  };
  await pipeline(Readable.from(pieces()), request);
}

async function collect(reply: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of reply as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > maxBytes) throw Object.assign(new Error(`the reply exceeds ${maxBytes} bytes`), { code: 'too_large' });
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}
