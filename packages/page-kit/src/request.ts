import { describeError, parseJson, silenceText } from '#common/text';

export interface RequestOptions {
  /** GET without a body, POST with one, unless named. */
  method?: string;
  /** A record or list goes as JSON; form data, files and text go as they are. */
  body?: unknown;
  headers?: Record<string, string>;
  /** Longest wait for the whole reply; 30 s when not given, 0 for none. */
  timeoutMs?: number;
  signal?: AbortSignal;
  /** 'no-store' for what must never come from the browser's cache. */
  cache?: RequestCache;
}

interface ReplyHead {
  /** 0 when no reply came. */
  status: number;
  /** The parsed JSON body; null when it is none. */
  // biome-ignore lint/suspicious/noExplicitAny: a reply is anything until its reader has looked at it
  body: any;
  /** The reply's own `message`, or why none came; may be empty. Shown as text only. */
  message: string;
  /** Why there is no reply; empty when one came. */
  error: '' | 'timeout' | 'aborted' | 'unreachable';
}

/** `ok`: a success status, and `code` 0 where the body has a code. `data` is the body's own field. */
export type Reply<T> = ReplyHead & ({ ok: true; data: T } | { ok: false; data: T | undefined });

const REQUEST_LIMIT_MS = 30_000;

/** Asks a server for JSON and never throws: whatever went wrong stands in the reply. */
// biome-ignore lint/suspicious/noExplicitAny: a caller that names no type reads the data as it comes
export async function request<T = any>(url: string, options: RequestOptions = {}): Promise<Reply<T>> {
  const { timeoutMs = REQUEST_LIMIT_MS } = options;
  const limit = timeLimit(timeoutMs);
  try {
    const reply = await fetch(url, fetchOptions(options, limit));
    return replyOf(reply.status, await reply.text());
  } catch (fault) {
    return { ok: false, status: 0, data: undefined, body: null, ...transportFault(fault, options, limit, timeoutMs) };
  }
}

/** The record of a reply that came. */
export function replyOf<T>(status: number, text: string): Reply<T> {
  const body = bodyOf(text);
  const ok = status >= 200 && status < 300 && (body?.code ?? 0) === 0;
  return { ok, status, data: body?.data, body, message: messageOf(body), error: '' } as Reply<T>;
}

/** For a service that answers with the data itself, without a field around it. A `code` may there be that of a login. */
export function wholeReply<Given>(reply: Reply<Given>): Reply<Given> {
  const { status, body } = reply;
  const isLogin = typeof body?.code === 'string' && status >= 200 && status < 300;
  return body && (reply.ok || isLogin) ? { ...reply, ok: true, data: body } : { ...reply, ok: false, data: undefined };
}

/**
 * What to tell the user of a failed reply: the server's own words, else `what` failed with its HTTP status,
 * else that no answer came.
 */
export function failureText(reply: ReplyHead, what = '', unreachable = '网关不可达，稍后再试'): string {
  if (reply.status === 0) return unreachable;
  return reply.message || (what ? `${what}（HTTP ${reply.status}）` : `HTTP ${reply.status}`);
}

/** How an event stream ended. `ok`: it was opened and the server closed it. */
export interface StreamEnd extends ReplyHead {
  ok: boolean;
}

interface StreamOptions extends Omit<RequestOptions, 'timeoutMs'> {
  /** Longest silence, heartbeats counted as sound; none when not given. */
  silenceMs?: number;
}

/** Hands over each event of a server's event stream in order and resolves when the stream is over. Never throws. */
export async function readEvents<E>(
  url: string,
  onEvent: (event: E) => void,
  options: StreamOptions = {},
): Promise<StreamEnd> {
  const { silenceMs = 0 } = options;
  const quiet = silenceLimit(silenceMs);
  try {
    const reply = await fetch(url, fetchOptions(options, quiet.signal));
    if (!reply.ok || !reply.body) {
      const body = bodyOf(await reply.text());
      return { ok: false, status: reply.status, body, message: messageOf(body), error: '' };
    }
    const frames = eventFrames(onEvent);
    const reader = reply.body.pipeThrough(new TextDecoderStream()).getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      quiet.heard();
      frames(part.value);
    }
    return { ok: true, status: reply.status, body: null, message: '', error: '' };
  } catch (fault) {
    return { ok: false, status: 0, body: null, ...transportFault(fault, options, quiet.signal, silenceMs) };
  } finally {
    quiet.end();
  }
}

/** Takes the text of a stream in pieces of any size. Heartbeats and frames that are no JSON are passed over. */
function eventFrames<E>(onEvent: (event: E) => void): (text: string) => void {
  let rest = '';
  return (text) => {
    const frames = (rest + text).split('\n\n');
    rest = frames.pop()!;
    for (const frame of frames) {
      const event = frame.startsWith('data: ') ? bodyOf(frame.slice(6)) : null;
      if (event === null) continue;
      try {
        onEvent(event);
      } catch (fault) {
        reportError(fault); // one event that a page cannot draw must not cost it the rest of the answer
      }
    }
  };
}

function fetchOptions(options: RequestOptions, limit: AbortSignal | undefined): RequestInit {
  const { body, headers, cache } = options;
  const plain = body === undefined || typeof body === 'string' || body instanceof FormData || body instanceof Blob;
  const signals = [limit, options.signal].filter((signal) => signal !== undefined);
  return {
    method: options.method ?? (body === undefined ? 'GET' : 'POST'),
    headers: plain ? headers : { 'content-type': 'application/json', ...headers },
    body: plain ? body : JSON.stringify(body),
    cache,
    signal: AbortSignal.any(signals),
  };
}

function timeLimit(ms: number): AbortSignal | undefined {
  return ms > 0 ? AbortSignal.timeout(ms) : undefined;
}

function silenceLimit(ms: number): { signal: AbortSignal | undefined; heard(): void; end(): void } {
  if (ms <= 0) return { signal: undefined, heard() {}, end() {} };
  const controller = new AbortController();
  const start = () => setTimeout(() => controller.abort(), ms);
  let timer = start();
  const end = () => clearTimeout(timer);
  return {
    signal: controller.signal,
    heard() {
      end();
      timer = start();
    },
    end,
  };
}

function transportFault(
  fault: unknown,
  options: Pick<RequestOptions, 'signal'>,
  limit: AbortSignal | undefined,
  limitMs: number,
): Pick<ReplyHead, 'message' | 'error'> {
  const message = describeError(fault);
  if (options.signal?.aborted) return { message, error: 'aborted' };
  return limit?.aborted ? { message: silenceText(limitMs), error: 'timeout' } : { message, error: 'unreachable' };
}

function messageOf(body: { message?: unknown } | null): string {
  return typeof body?.message === 'string' ? body.message : '';
}

// biome-ignore lint/suspicious/noExplicitAny: see ReplyHead.body
function bodyOf(text: string): any {
  return parseJson(text) ?? null;
}
