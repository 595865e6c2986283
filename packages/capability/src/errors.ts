import { Refusal } from '#common';
import type { DenyReason } from '#contracts/decisions';

/** Why a call failed, and the code that callers answer with. */
export const CAP_ERRORS = Object.freeze({
  not_found: 4404,
  bad_request: 4400,
  forbidden: 4403,
  unauthorized: 4401,
  quota: 4429,
  unreachable: 4503,
  biz_error: 4502,
  bad_response: 4502,
  http_error: 4502,
  not_implemented: 4501,
  internal: 4500,
});

export type ErrorKind = keyof typeof CAP_ERRORS;

/** A request to the IoT engine, or a look-up on its way there, failed. */
export class EngineError extends Refusal<ErrorKind> {
  override readonly name = 'EngineError';
  declare readonly detail: Record<string, unknown> | undefined;

  get kind(): ErrorKind {
    return this.reason;
  }
}

export type RefusalReason = DenyReason | 'capability_unknown_scope' | 'permission_readonly';

/** The HTTP status for a decision's reason. A call that waits for approval is no failure. */
export const AUTHZ_STATUS: Readonly<Partial<Record<RefusalReason, number>>> = Object.freeze({
  unauthorized_app: 401,
  capability_denied: 403,
  out_of_scope: 403,
  device_not_allowed: 403,
  outside_time_window: 403,
  quota_exceeded: 429,
  approval_required: 202,
});

/** The caller may not make this call. */
export class AuthzError extends Refusal<RefusalReason> {
  override readonly name = 'AuthzError';
}

export function errorKind(error: unknown): ErrorKind {
  return error instanceof EngineError ? error.kind : 'internal';
}
