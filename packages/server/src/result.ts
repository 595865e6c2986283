import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { Answer, type Envelope } from './envelope.ts';
import { replyJson } from './reply.ts';
import type { RouteError } from './routes.ts';

/**
 * Writes what a handler has given: data, an answer with a status of its own, or a refusal in the platform's form.
 * `jsonHeaders` are for whatever goes out as JSON.
 */
export function send(
  res: ServerResponse,
  envelope: Envelope,
  result: unknown,
  jsonHeaders: OutgoingHttpHeaders = {},
): void {
  const json = (status: number, body: unknown, headers?: OutgoingHttpHeaders) =>
    replyJson(res, status, body, { ...jsonHeaders, ...headersOf(envelope, res), ...headers }, envelope.indent);
  if (isPlatformRefusal(result)) {
    const { code } = result.__error;
    json(code >= 4000 ? 403 : 200, platformRefusal(result.__error));
    return;
  }
  const { status = 200, headers, data, body } = result instanceof Answer ? result.parts : { data: result };
  if (body === undefined) json(status, envelope.success(data), headers);
  else if (typeof body !== 'string' && !(body instanceof Uint8Array)) json(status, body, headers);
  else if (!res.headersSent) {
    const all = { ...headersOf(envelope, res), ...headers, 'content-length': Buffer.byteLength(body) };
    res.writeHead(status, all).end(body);
  }
}

function isPlatformRefusal(result: unknown): result is RouteError {
  return Boolean(result && typeof result === 'object' && '__error' in result && result.__error);
}

/** The platform's own convention: the call came through (`code` 0), and `errorCode` says why it was refused. */
function platformRefusal({ code, message, reason, detail }: RouteError['__error']): object {
  const more = { ...(reason ? { reason } : {}), ...(detail ? { detail } : {}) };
  return { code: 0, message, errorCode: code, errorMessage: message, ...more };
}

export function headersOf({ headers }: Envelope, res: ServerResponse): OutgoingHttpHeaders | undefined {
  return typeof headers === 'function' ? headers(res.req) : headers;
}
