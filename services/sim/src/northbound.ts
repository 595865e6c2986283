import type { IncomingMessage } from 'node:http';
import { asRecord, countWithin, Refusal, textOf } from '#common';
import { type Envelope, type RouteOptions, type RouteSpec, route } from '#server';

/** What a caller sends, unchecked. */
export type Args = Record<string, unknown>;

export const PREFIX = '/qx-hmi-service/v2';

/** What a refusal is called in `errorCode`. */
const ERROR_CODES: Record<string, number> = {
  control_suppressed: 1007,
  plan_disabled: 1008,
  invalid_argument: 4400,
  camera_not_allowed: 4403,
  unknown_code: 4404,
};
const STATUSES = { control_suppressed: 200, plan_disabled: 200, camera_not_allowed: 403, unknown_code: 403 };

/**
 * How the platform answers. A refusal is a reply that came through, with an `errorCode`; a success must have none, not
 * even 0, because callers take any value there for a refusal.
 */
const envelope: Envelope = {
  success: (data) => ({ code: 0, message: 'success', data }),
  refusal: ({ status, reason, message }) =>
    reason in ERROR_CODES
      ? { code: 0, message, errorCode: ERROR_CODES[reason], errorMessage: message }
      : { code: status, message },
};

/** Where a route answers in the platform's form. */
export const northbound: RouteOptions = { envelope, statuses: STATUSES };

/** One of the platform's interfaces: arguments come in the query of a GET and in the body of a POST. */
export function call(
  method: 'GET' | 'POST',
  path: string,
  act: (args: Args, req: IncomingMessage) => unknown,
  options: RouteOptions = {},
): RouteSpec {
  return route(method, path, { ...northbound, ...options }, ({ req, body, query }) =>
    act(method === 'GET' ? query : asRecord(body), req),
  );
}

/** A code that the caller must name. */
export function required(args: Args, name: string): string {
  const value = textOf(args[name]);
  if (!value) throw new Refusal('invalid_argument', `missing_argument: ${name}`);
  return value;
}

/** What has the code that a caller names. */
export function known<T>(found: T | undefined, what: string, code: string): T {
  if (found === undefined) throw new Refusal('unknown_code', `unknown_${what}: ${code}`);
  return found;
}

export function pageOf<T>(all: T[], args: Args) {
  const page = countWithin(args.page, 1, Number.MAX_SAFE_INTEGER);
  const pageSize = countWithin(args.pageSize, 20, 200);
  return { total: all.length, page, pageSize, items: all.slice((page - 1) * pageSize, page * pageSize) };
}
