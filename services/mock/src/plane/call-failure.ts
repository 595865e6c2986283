import { AUTHZ_STATUS, AuthzError, CAP_ERRORS, EngineError, type ErrorKind } from '#capability';
import { describeError } from '#common';
import { DataKeyError } from '#dataauth';
import { servicesConfig } from '#runtime';
import { type Answer, refusal } from './answer.ts';

const NOT_CONFIGURED_MESSAGE =
  '本机未配置数据服务：请登录Tarnello 账号，或在 设置 → 工程与服务 填写数据服务地址与 DataAPIKEY';

const STATUS: Record<ErrorKind, number> = {
  not_found: 404,
  bad_request: 400,
  forbidden: 403,
  unauthorized: 401,
  quota: 429,
  unreachable: 503,
  not_implemented: 501,
  biz_error: 502,
  bad_response: 502,
  http_error: 502,
  internal: 502,
};

/** Why a capability call has no result: its key, its rights, or the engine. */
export function callFailure(error: unknown): Answer {
  if (error instanceof DataKeyError) return refusal(error.status, error.reason, error.message, error.detail);
  if (error instanceof AuthzError) {
    const status = AUTHZ_STATUS[error.reason] ?? 403;
    return refusal(status, error.reason, error.message, error.detail, 4000 + status);
  }
  const kind = error instanceof EngineError ? error.kind : 'internal';
  const code = CAP_ERRORS[kind];
  // Without a data service there is usually no engine either, and no engine's fault to report. One that was sent a write
  // had answered just before.
  const inDoubt = error instanceof EngineError && error.detail?.inDoubt === true;
  if (kind === 'unreachable' && !inDoubt && dataServiceMissing()) {
    const reason = 'data_service_not_configured';
    return { status: 503, body: { code, reason, message: NOT_CONFIGURED_MESSAGE, kind: 'not_configured' } };
  }
  return { status: STATUS[kind], body: { code, message: `${kind}: ${describeError(error) || 'unknown'}`, kind } };
}

function dataServiceMissing(): boolean {
  const { configured, data } = servicesConfig();
  return !configured && !data.apiKey && !process.env.DATA_API_KEY;
}
