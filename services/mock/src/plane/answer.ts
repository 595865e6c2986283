import type { ServerResponse } from 'node:http';
import type { RouteContext, RouteSpec } from '#common';
import { sendJson, successOf } from '../http.ts';

/** What a request of the data plane is answered with. */
export interface Answer {
  status: number;
  body: unknown;
}

export function success(data: unknown, status = 200): Answer {
  return { status, body: successOf(data) };
}

export function refusal(status: number, reason: string, message: string, detail?: unknown, code = status): Answer {
  return { status, body: { code, reason, message, ...(detail ? { detail } : {}) } };
}

export function sendAnswer(res: ServerResponse, { status, body }: Answer): void {
  sendJson(res, status, body);
}

/** A route that sends what its handler answers. */
export function answerRoute(
  method: string,
  path: string,
  answer: (ctx: RouteContext) => Answer | Promise<Answer>,
  options: Pick<RouteSpec, 'public'> = {},
): RouteSpec {
  return { method, path, ...options, raw: true, handle: async (ctx) => sendAnswer(ctx.res, await answer(ctx)) };
}
