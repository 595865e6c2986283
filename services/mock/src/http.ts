import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { type Envelope, EVENT_STREAM_HEADERS, type RouteSpec, replyJson } from '#server';

export { finishRawRoute } from '#server';

/** The pages come from another port of this machine, so a reply without this header is unreadable for them. */
export const ACAO = '*';

export function sendJson(res: ServerResponse, status: number, body: unknown, headers: OutgoingHttpHeaders = {}): void {
  replyJson(res, status, body, { 'cache-control': 'no-store', 'access-control-allow-origin': ACAO, ...headers });
}

/** The same for replies that a page may keep for a moment. */
export function sendPlain(res: ServerResponse, status: number, body: unknown): void {
  replyJson(res, status, body, { 'access-control-allow-origin': ACAO });
}

export function successOf(data: unknown) {
  return { code: 0, message: 'success', data };
}

/** The gateway's own form: the HTTP status is the code. */
export const envelope: Envelope = {
  success: successOf,
  refusal: ({ status, message }) => ({ code: status, message }),
  headers: { 'access-control-allow-origin': ACAO },
};

/** A route whose handler writes the reply itself. */
export function rawRoute(method: string, path: string, handle: RouteSpec['handle']): RouteSpec {
  return { method, path, raw: true, handle };
}

export function sseHeaders(headers: OutgoingHttpHeaders = {}): OutgoingHttpHeaders {
  return { ...EVENT_STREAM_HEADERS, 'access-control-allow-origin': ACAO, ...headers };
}

export function headerDefaults(res: ServerResponse | null | undefined): void {
  if (!res || res.headersSent) return;
  res.setHeader('access-control-allow-origin', ACAO);
  res.setHeader('x-content-type-options', 'nosniff');
}
