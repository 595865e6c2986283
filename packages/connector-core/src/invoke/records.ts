import { type ERROR_CODES, ERROR_META, type ErrorCode } from '../errors.ts';
import type { Access, CapabilityRoute, Endpoint, EndpointHealth, WriteFailoverPolicy } from '../types.ts';

/** Why a candidate was passed over: its breaker is open, or a write ended before its turn. */
export type SkipCode = typeof ERROR_CODES.CIRCUIT_OPEN | 'write_no_retry';

export interface InvokeError {
  code: ErrorCode;
  /** Fit to be shown to a user. */
  message: string;
  retryable: boolean;
  provablyNotExecuted: boolean;
  upstreamCode?: unknown;
  upstreamMessage?: string;
  endpointId?: string;
  httpStatus?: number;
  /** A write that was stopped here, and the policy that stopped it. */
  writeNoRetry?: true;
  writeFailoverPolicy?: WriteFailoverPolicy;
}

/** One for each candidate that was looked at. */
export interface AttemptRecord {
  endpointId: string;
  elapsedMs: number;
  /** 0 without a reply. */
  httpStatus?: number;
  /** Empty for a candidate that was skipped. */
  url: string;
  outcome: 'ok' | 'fail' | 'skipped';
  code?: ErrorCode | SkipCode;
  message?: string;
  retryable?: boolean;
}

export interface InvokeSuccess {
  ok: true;
  capabilityId: string;
  access: Access;
  endpointId: string;
  endpointKind: Endpoint['kind'];
  method: CapabilityRoute['method'];
  url: string;
  httpStatus: number;
  /** What the interface answered, without its envelope. */
  data: unknown;
  /** The same in the capability's own terms. */
  output: unknown;
  attempts: AttemptRecord[];
  elapsedMs: number;
  endpointHealth: EndpointHealth;
}

export interface InvokeFailure {
  ok: false;
  capabilityId: string;
  access: Access;
  error: InvokeError;
  attempts: AttemptRecord[];
  elapsedMs: number;
}

export type InvokeResult = InvokeSuccess | InvokeFailure;

export type Tried =
  | { ok: true; data: unknown; url: string; httpStatus: number; trace: AttemptRecord }
  | { ok: false; url: string; httpStatus: number; error: InvokeError; trace: AttemptRecord };

export function invokeError(code: ErrorCode, message: string, more: Partial<InvokeError> = {}): InvokeError {
  const { retryable = false, provablyNotExecuted = true } = ERROR_META[code] ?? {};
  return { code, message, retryable, provablyNotExecuted, ...more };
}

export function skipped(endpointId: string, code: SkipCode, message: string): AttemptRecord {
  return { endpointId, outcome: 'skipped', code, message, elapsedMs: 0, url: '', retryable: false };
}
