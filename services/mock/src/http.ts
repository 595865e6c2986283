import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { asRecord, Refusal } from '#common';
import { type Envelope, EVENT_STREAM_HEADERS, replyJson, SANDBOXED } from '#server';

export { finishRawRoute } from '#server';

/** The pages come from another port of this machine, so a reply without this header is unreadable for them. */
export const ACAO = '*';

/** Apps have the gateway's own origin, and could look up whatever the browser keeps of what it told the user's pages. */
const HEADERS = { 'access-control-allow-origin': ACAO, 'cache-control': 'no-store' };

export function sendJson(res: ServerResponse, status: number, body: unknown, headers: OutgoingHttpHeaders = {}): void {
  replyJson(res, status, body, { ...HEADERS, ...SANDBOXED, ...headers });
}

export function successOf(data: unknown) {
  return { code: 0, message: 'success', data };
}

/** What the gateway refuses before a route's handler has a say. Its form is the same on every route. */
export class GatewayRefusal extends Refusal {}

/** The gateway's own form: the HTTP status is the code. */
export const envelope: Envelope = {
  success: successOf,
  refusal: ({ status, message }) => ({ code: status, message }),
};

/** How keys, grants and approvals answer: the status is the code, and the reason stands beside the message. */
export const statusForm: Envelope = {
  success: successOf,
  refusal: ({ status, reason, message, detail }) => ({ code: status, reason, message, ...(detail ? { detail } : {}) }),
};

/**
 * How most features answer: 4000 and the status as code, and the fields of a refusal's `detail` beside the message. A
 * `code` among them replaces the usual one.
 */
export const featureForm: Envelope = {
  success: successOf,
  refusal: ({ status, message, detail }) => ({ code: 4000 + status, message, ...asRecord(detail) }),
};

/** The same with the reason beside a message that people read. */
export const reasonForm: Envelope = {
  ...featureForm,
  refusal: ({ status, reason, message, detail }) => ({ code: 4000 + status, message, reason, ...asRecord(detail) }),
};

/** How goals and the files of a session answer: the reason is the code. */
export const reasonCodeForm: Envelope = {
  ...featureForm,
  refusal: ({ reason, message, detail }) => ({ code: reason, message, ...asRecord(detail) }),
};

/** How files and changes answer: the same, and the data as they are. */
export const bareForm: Envelope = { ...reasonCodeForm, success: (data) => data };

export function sseHeaders(headers: OutgoingHttpHeaders = {}): OutgoingHttpHeaders {
  return { ...EVENT_STREAM_HEADERS, 'access-control-allow-origin': ACAO, ...headers };
}

export function headerDefaults(res: ServerResponse | null | undefined): void {
  if (!res || res.headersSent) return;
  for (const [name, value] of Object.entries(HEADERS)) res.setHeader(name, value);
  res.setHeader('x-content-type-options', 'nosniff');
}

/** Whether a browser shows or saves a reply, and under which name, whatever letters it has. */
export function contentDisposition(kind: 'inline' | 'attachment', name: string): string {
  const plain = name.replace(/[^\x20-\x7e]/g, '_').replace(/["\\]/g, '_');
  const encoded = encodeURIComponent(name.isWellFormed() ? name : plain).replace(
    /['()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return `${kind}; filename="${plain}"; filename*=UTF-8''${encoded}`;
}
