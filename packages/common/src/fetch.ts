import { describeError, parseJson, silenceText } from './text.ts';

export interface FetchOptions {
  method?: string;
  headers?: Record<string, string>;
  /** A record is sent as JSON; text and bytes go as they are. */
  body?: unknown;
  timeoutMs?: number;
  signal?: AbortSignal;
  /** `manual` gives a redirect as the reply that it is, for callers that go to no other address than the named one. */
  redirect?: 'follow' | 'manual';
  /** Another client than the platform's, such as one that knows the system's proxy. */
  fetchImpl?: typeof fetch;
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
  /** The same in words that people may read. */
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
    const reply = await (options.fetchImpl ?? fetch)(url, {
      method: options.method ?? (body === undefined ? 'GET' : 'POST'),
      headers,
      body: plain ? (body as string | Uint8Array<ArrayBuffer> | undefined) : JSON.stringify(body),
      signal: options.signal ? AbortSignal.any([limit, options.signal]) : limit,
      redirect: options.redirect,
    });
    result.status = reply.status;
    result.headers = reply.headers;
    const text = await reply.text();
    return { ...result, ok: reply.ok, json: parseJson(text), text, error: '', detail: '' };
  } catch (fault) {
    const error = limit.aborted ? 'timeout' : options.signal?.aborted ? 'aborted' : transportCode(fault);
    return { ...result, error, detail: error === 'timeout' ? silenceText(timeoutMs) : transportWords(fault) };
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
  return wordsOf(error);
}

/** What went wrong, in the transport's own words. */
export function transportWords(error: unknown): string {
  const cause = error instanceof Error && error.cause;
  return (cause instanceof Error && cause.message) || wordsOf(error);
}

/** The platform refuses an address that holds a password, and repeats it. */
function wordsOf(error: unknown): string {
  return describeError(error).replace(/(URL that includes credentials): .*/s, '$1');
}
