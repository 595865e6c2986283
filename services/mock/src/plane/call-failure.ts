import { AUTHZ_STATUS, AuthzError, CAP_ERRORS, EngineError, type ErrorKind, errorKind } from '#capability';
import { describeError, Refusal } from '#common';
import { DataKeyError } from '#dataauth';
import { servicesConfig } from '#profile';
import { type Answer, answer } from '#server';
import { reasonForm, statusForm } from '../http.ts';
import * as variables from '../variables.ts';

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

/** Why a capability call has no result. Its key, its rights and the engine each have a form of their own. */
export function callFailure(error: unknown): Answer<never> {
  if (error instanceof DataKeyError) {
    const { status, reason, message, detail } = error;
    return answer({ status, body: statusForm.refusal({ status, reason, message, detail }) });
  }
  if (error instanceof AuthzError) {
    const { reason, message, detail } = error;
    const status = AUTHZ_STATUS[reason] ?? 403;
    return answer({ status, body: reasonForm.refusal({ status, reason, message, detail: { detail } }) });
  }
  if (error instanceof Refusal && !(error instanceof EngineError)) throw error;
  const kind = errorKind(error);
  // Without a data service there is usually no engine either, and no engine's fault to report. One that was sent a write
  // had answered just before.
  const inDoubt = error instanceof EngineError && error.detail?.inDoubt === true;
  if (kind === 'unreachable' && !inDoubt && dataServiceMissing()) {
    const refused = { status: 503, reason: 'data_service_not_configured', message: NOT_CONFIGURED_MESSAGE };
    return answer({ status: 503, body: reasonForm.refusal({ ...refused, detail: { kind: 'not_configured' } }) });
  }
  const message = `${kind}: ${describeError(error) || 'unknown'}`;
  return answer({ status: STATUS[kind], body: { code: CAP_ERRORS[kind], message, kind } });
}

function dataServiceMissing(): boolean {
  const { configured, data } = servicesConfig();
  return !configured && !data.apiKey && !variables.dataKey('DATA_API_KEY');
}
