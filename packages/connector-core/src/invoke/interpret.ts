import { cutUnits, isAbsent, isRecord } from '#common';
import { ERROR_CODES } from '../errors.ts';
import type { CapabilityRoute, EnvelopeSpec } from '../types.ts';
import { type InvokeError, invokeError } from './records.ts';

export interface Reply {
  route: Pick<CapabilityRoute, 'method' | 'path'>;
  response: { status: number };
  /** The parsed body; undefined when it is no JSON. */
  payload?: unknown;
  text: string;
  url?: string;
}

export type Interpretation = { ok: true; data: unknown } | { ok: false; error: InvokeError };

const PREVIEW_LENGTH = 120;

/** What a reply means. `failoverSignals` are the reasons with which an endpoint sends the caller to another one. */
export function interpretReply(
  reply: Reply,
  envelope: EnvelopeSpec,
  failoverSignals: ReadonlySet<string>,
): Interpretation {
  const error = refusal(reply, envelope, failoverSignals) ?? faultOfStatus(reply) ?? faultOfCode(reply, envelope);
  return error ? { ok: false, error } : { ok: true, data: dataOf(reply, envelope) };
}

/** The platform refuses with an error code in the body, whatever the status says. */
function refusal(
  { payload, response: { status } }: Reply,
  { errorCodeField, errorMessageField }: EnvelopeSpec,
  signals: ReadonlySet<string>,
): InvokeError | undefined {
  if (!errorCodeField || !isRecord(payload) || isAbsent(payload[errorCodeField])) return undefined;
  const upstreamCode = payload[errorCodeField];
  const reason = errorMessageField && payload[errorMessageField];
  const upstreamMessage = isAbsent(reason) ? '' : String(reason);
  const upstream = { upstreamCode, upstreamMessage };
  if (signals.has(upstreamMessage)) {
    return invokeError(ERROR_CODES.FAILOVER_SIGNAL, `上游拒绝服务：${upstreamMessage}，应换候选端点`, upstream);
  }
  const message = `上游业务拒绝：${upstreamMessage || 'unknown'}（errorCode=${upstreamCode}）`;
  // Behind a 5xx may stand a proxy that gave up waiting, while the platform carries the command out.
  const inDoubt = status >= 500 && status !== 501;
  return invokeError(
    ERROR_CODES.BUSINESS_ERROR,
    message,
    inDoubt ? { provablyNotExecuted: false, ...upstream } : upstream,
  );
}

function faultOfStatus({ response: { status }, route, text }: Reply): InvokeError | undefined {
  if (status >= 200 && status < 300) return undefined;
  if (status === 401 || status === 403) {
    return invokeError(ERROR_CODES.UNAUTHORIZED, `端点鉴权/权限拒绝（HTTP ${status}）`);
  }
  if (status === 404 || status === 405 || status === 501) {
    const what = `上游未覆盖该接口（HTTP ${status}）：${route.method} ${route.path}`;
    return invokeError(ERROR_CODES.ROUTE_NOT_COVERED, `${what}，应给该能力配一个覆盖它的候选端点`);
  }
  if (status >= 500) return invokeError(ERROR_CODES.UPSTREAM_ERROR, `上游异常（HTTP ${status}）${preview(text)}`);
  if (status === 400 || status === 422) {
    return invokeError(ERROR_CODES.BUSINESS_ERROR, `上游拒绝请求参数（HTTP ${status}）${preview(text)}`);
  }
  return invokeError(ERROR_CODES.UPSTREAM_ERROR, `上游返回非预期状态码 HTTP ${status}${preview(text)}`);
}

function faultOfCode({ payload, text }: Reply, { codeField, successCodes }: EnvelopeSpec): InvokeError | undefined {
  if (!codeField || !isRecord(payload) || !Object.hasOwn(payload, codeField)) return undefined;
  const code = payload[codeField];
  if ([successCodes].flat().includes(code)) return undefined;
  return invokeError(ERROR_CODES.UPSTREAM_ERROR, `上游返回非成功码 code=${code}${preview(text)}`);
}

function dataOf({ payload, text }: Reply, { dataField }: EnvelopeSpec): unknown {
  if (payload === undefined) return text;
  return dataField && isRecord(payload) ? payload[dataField] : payload;
}

/** A proxy's error page must not flood logs and messages. */
function preview(text: string): string {
  const line = text.trim().replace(/\s+/g, ' ');
  return line && `：${cutUnits(line, PREVIEW_LENGTH, '…')}`;
}
