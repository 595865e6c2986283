import type { ServerResponse } from 'node:http';
import type { RouteContext, RouteSpec } from '#server';
import { sendJson, successOf } from '../http.ts';

/** What a request is answered with. */
export interface Answer {
  status: number;
  body: unknown;
}

export function success(data: unknown, status = 200): Answer {
  return { status, body: successOf(data) };
}

/** How keys, grants and approvals are refused: the status is the code, and a reason stands beside the message. */
export function refusal(status: number, reason: string, message: string, detail?: unknown): Answer {
  return { status, body: { code: status, reason, message, ...(detail ? { detail } : {}) } };
}

/** How everything else is refused: 4000 and the status as code, with whatever helps the page beside it. */
export function refuse(status: number, message: string, more: Record<string, unknown> = {}): Answer {
  return { status, body: { code: 4000 + status, message, ...more } };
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
