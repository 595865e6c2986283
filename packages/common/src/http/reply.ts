import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { parseJson } from '../text.ts';

/** Writes a JSON reply. Once a reply has been started it can only be ended, which this does quietly. */
export function replyJson(res: ServerResponse, status: number, body: unknown, headers: OutgoingHttpHeaders = {}): void {
  if (res.headersSent) {
    if (!res.writableEnded) res.end();
    return;
  }
  const text = JSON.stringify(body);
  res.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': Buffer.byteLength(text),
    ...headers,
  });
  res.end(text);
}

export interface EventStream {
  /** One `data:` frame. Takes the record, or its JSON text when many readers share one serialisation. */
  send(event: unknown): void;
  /** A comment frame, which keeps the connection open and is no event. */
  ping(): void;
  end(): void;
  /** Settles when the stream is over, whoever ended it. */
  closed: Promise<void>;
  readonly open: boolean;
}

export const EVENT_STREAM_HEADERS = {
  'content-type': 'text/event-stream; charset=utf-8',
  'cache-control': 'no-cache, no-transform',
  connection: 'keep-alive',
};

export function openEventStream(res: ServerResponse, headers: OutgoingHttpHeaders = {}): EventStream {
  res.writeHead(200, { ...EVENT_STREAM_HEADERS, ...headers });
  res.flushHeaders();
  res.on('error', () => {}); // a reader that went away is no fault
  // The reader may have left before: then no 'close' comes any more.
  const closed = new Promise<void>((resolve) => (res.closed ? resolve() : res.once('close', resolve)));
  const write = (frame: string) => {
    if (!res.writableEnded && !res.destroyed) res.write(frame);
  };
  return {
    send: (event) => write(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`),
    ping: () => write(': ping\n\n'),
    end: () => void (res.writableEnded || res.end()),
    closed,
    get open() {
      return !res.writableEnded && !res.destroyed;
    },
  };
}

export class BodyTooLarge extends Error {
  override name = 'BodyTooLarge';
}

/** The whole request body. Past `limit` bytes it fails with `BodyTooLarge` and reads no further. */
export async function readBody(req: IncomingMessage, limit = Number.POSITIVE_INFINITY): Promise<Buffer> {
  if (Number(req.headers['content-length'] ?? 0) > limit) throw new BodyTooLarge(`body exceeds ${limit} bytes`);
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of req as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > limit) throw new BodyTooLarge(`body exceeds ${limit} bytes`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export type JsonBody = { ok: true; value: unknown } | { ok: false; error: 'invalid_json' | 'too_large' };

/** The request body as JSON whatever its content type; an empty body is an empty object. */
export async function readJsonBody(req: IncomingMessage, limit?: number): Promise<JsonBody> {
  let body: Buffer;
  try {
    body = await readBody(req, limit);
  } catch (error) {
    if (error instanceof BodyTooLarge) return { ok: false, error: 'too_large' };
    throw error;
  }
  if (body.length === 0) return { ok: true, value: {} };
  const value = parseJson(body.toString('utf8'));
  return value === undefined ? { ok: false, error: 'invalid_json' } : { ok: true, value };
}
