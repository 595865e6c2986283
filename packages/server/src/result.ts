import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { Answer, type Envelope } from './envelope.ts';
import { replyJson } from './reply.ts';
import type { RouteError } from './routes.ts';

/** Writes what a handler has given: data, an answer with a status of its own, or a refusal in the platform's form. */
export function send(res: ServerResponse, envelope: Envelope, result: unknown): void {
  if (isPlatformRefusal(result)) {
    sendPlatformRefusal(res, envelope, result.__error);
    return;
  }
  const { status = 200, headers, data, body } = result instanceof Answer ? result.parts : { data: result };
  const all = { ...headersOf(envelope, res), ...headers };
  if (body === undefined) replyJson(res, status, envelope.success(data), all, envelope.indent);
  else if (typeof body !== 'string' && !(body instanceof Uint8Array))
    replyJson(res, status, body, all, envelope.indent);
  else if (!res.headersSent) res.writeHead(status, { ...all, 'content-length': Buffer.byteLength(body) }).end(body);
}

function isPlatformRefusal(result: unknown): result is RouteError {
  return Boolean(result && typeof result === 'object' && '__error' in result && result.__error);
}

/** The platform's own convention: the call came through (`code` 0), and `errorCode` says why it was refused. */
function sendPlatformRefusal(res: ServerResponse, envelope: Envelope, refused: RouteError['__error']): void {
  const { code, message, reason, detail } = refused;
  const more = { ...(reason ? { reason } : {}), ...(detail ? { detail } : {}) };
  const body = { code: 0, message, errorCode: code, errorMessage: message, ...more };
  replyJson(res, code >= 4000 ? 403 : 200, body, headersOf(envelope, res), envelope.indent);
}

export function headersOf({ headers }: Envelope, res: ServerResponse): OutgoingHttpHeaders | undefined {
  return typeof headers === 'function' ? headers(res.req) : headers;
}
