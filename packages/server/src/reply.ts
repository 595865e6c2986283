import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';

/** A reply that is opened as a page runs no script, and no other page can read it. */
export const SANDBOXED = { 'content-security-policy': 'sandbox' };

/** Writes a JSON reply. Once a reply has been started it can only be ended, which this does quietly. */
export function replyJson(
  res: ServerResponse,
  status: number,
  body: unknown,
  headers: OutgoingHttpHeaders = {},
  indent?: number,
): void {
  if (res.headersSent) {
    if (!res.writableEnded) res.end();
    return;
  }
  const text = JSON.stringify(body, null, indent);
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
