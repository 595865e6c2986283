import { deepFreeze } from '#common';

/** Every way in which a call can fail. Callers, logs and audit records go by these codes, people by the texts. */
export const ERROR_CODES = Object.freeze({
  UNKNOWN_CAPABILITY: 'unknown_capability',
  NO_ENDPOINT: 'no_endpoint',
  CIRCUIT_OPEN: 'circuit_open',
  ENDPOINT_UNAVAILABLE: 'endpoint_unavailable',
  TIMEOUT: 'timeout',
  UPSTREAM_ERROR: 'upstream_error',
  BUSINESS_ERROR: 'business_error',
  UNAUTHORIZED: 'unauthorized',
  ROUTE_NOT_COVERED: 'route_not_covered',
  FAILOVER_SIGNAL: 'failover_signal',
  MISSING_SECRET: 'missing_secret',
  ROUTE_INVALID: 'route_invalid',
} as const);

export type ErrorCode = (typeof ERROR_CODES)[keyof typeof ERROR_CODES];

export interface ErrorMeta {
  /** Another endpoint, or a later call, might succeed. */
  retryable: boolean;
  /** The endpoint itself is at fault, not the call. */
  countsTowardBreaker: boolean;
  /** The request certainly had no effect, so that a write may be sent elsewhere. */
  provablyNotExecuted: boolean;
  label: string;
}

const rejection = (label: string): ErrorMeta => ({
  retryable: false,
  countsTowardBreaker: false,
  provablyNotExecuted: true,
  label,
});
const signal = (label: string): ErrorMeta => ({ ...rejection(label), retryable: true });
const fault = (label: string, provablyNotExecuted: boolean): ErrorMeta => ({
  retryable: true,
  countsTowardBreaker: true,
  provablyNotExecuted,
  label,
});

export const ERROR_META: Readonly<Record<ErrorCode, Readonly<ErrorMeta>>> = deepFreeze({
  unknown_capability: rejection('能力未定义'),
  no_endpoint: rejection('无可用端点'),
  circuit_open: rejection('端点熔断中'),
  endpoint_unavailable: fault('端点不可达', true),
  timeout: fault('请求超时', false),
  upstream_error: fault('上游异常', false),
  business_error: rejection('业务拒绝'),
  unauthorized: rejection('鉴权失败'),
  route_not_covered: signal('端点未覆盖该接口'),
  failover_signal: signal('上游要求换端点'),
  missing_secret: rejection('密钥缺失'),
  route_invalid: rejection('路由配置非法'),
});

export function errorLabel(code: string): string {
  return ERROR_META[code as ErrorCode]?.label ?? code;
}

/** For faults of configuration and use alone; a call that fails comes back as a record. */
export class ConnectorError extends Error {
  static {
    ConnectorError.prototype.name = 'ConnectorError'; // on the prototype, so that the stack text begins with it
  }

  readonly code: ErrorCode;
  readonly details: Record<string, unknown>;

  constructor(code: ErrorCode, message: string, details: Record<string, unknown> = {}) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

const CANCELLED = 'ABORT_ERR';
const TIMED_OUT = ['ETIMEDOUT', 'UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT', CANCELLED];
const NOT_CONNECTED = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
];

export interface NetworkFault {
  code: 'timeout' | 'endpoint_unavailable';
  message: string;
  /** The code that the system or the HTTP client gave; empty when there was none. */
  errno: string;
}

/** What it means that a request got no reply. */
export function classifyNetworkError(error: unknown, timeoutMs: number): NetworkFault {
  const { errno } = origin(error);
  if (TIMED_OUT.includes(errno) || nameOf(error) === 'TimeoutError') {
    return { code: ERROR_CODES.TIMEOUT, message: `请求超时（>${timeoutMs}ms）`, errno };
  }
  const reason = errno || nameOf(error) || 'unknown';
  return { code: ERROR_CODES.ENDPOINT_UNAVAILABLE, message: `端点不可达（${reason}）`, errno };
}

/** Whether the request cannot have arrived: a connection that broke may have carried it before. */
export function neverConnected(error: unknown): boolean {
  const { errno, syscall } = origin(error);
  return NOT_CONNECTED.includes(errno) && syscall !== 'read' && syscall !== 'write';
}

/** The first code along the chain of causes. Cancellations carry a number, which says nothing here. */
function origin(error: unknown): { errno: string; syscall?: unknown } {
  const seen = new Set<unknown>();
  for (let at = error; at instanceof Error && !seen.has(at); at = at.cause) {
    seen.add(at);
    const { code, syscall } = at as NodeJS.ErrnoException;
    if (code && typeof code === 'string') return { errno: code, syscall };
    if (at.name === 'AbortError' || at.name === 'TimeoutError') return { errno: CANCELLED };
  }
  return { errno: '' };
}

function nameOf(error: unknown): string {
  const name = (error as Error | undefined)?.name;
  return typeof name === 'string' ? name : '';
}
