import { asRecord, cutUnits, type FetchResult, fetchJson, isRecord, textOf } from '#common';
import { type Call, type PathValues, requestOf, type Unchecked } from '#contracts/call';

/** Asks the local gateway and gives the data of its reply. It takes this process for one of this machine's own. */
export type Gateway = (path: string, options?: GatewayRequest) => Promise<Record<string, unknown>>;

export interface GatewayRequest {
  method?: string;
  body?: unknown;
  timeoutMs?: number;
}

/** The gateway refused, or could not be asked at all. The message is fit for the model. */
export class GatewayError extends Error {
  override readonly name = 'GatewayError';
  /** The HTTP status; 0 when no reply came. */
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export function gatewayAt(base: string): Gateway {
  return async function gateway(path, { method = 'GET', body, timeoutMs = 8000 } = {}) {
    const headers = { accept: 'application/json' };
    const reply = await fetchJson(base + path, { method, headers, body, timeoutMs });
    if (reply.error) throw new GatewayError(unreachable(base, reply, timeoutMs), 0);
    const { status, text, json } = reply;
    if (!reply.ok) throw new GatewayError(`客户端网关返回 HTTP ${status}：${backendMessage(reply)}`, status);
    if (!isRecord(json)) {
      throw new GatewayError(`客户端网关返回非 JSON（HTTP ${status}）：${cutUnits(text, 200)}`, status);
    }
    return isRecord(json.data) ? json.data : json;
  };
}

/** Asks by a declared call. The gateway may be of another version, so whatever stands under a name has to be checked. */
export async function askGateway<Sent, Given>(
  gateway: Gateway,
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  timeoutMs?: number,
): Promise<Unchecked<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  return (await gateway(address, { ...how, timeoutMs })) as Unchecked<Given>;
}

const REASONS: Record<string, string> = {
  ECONNREFUSED: '连接被拒绝（本机服务没启动）',
  ECONNRESET: '连接被重置',
  ENOTFOUND: '地址解析失败',
  ETIMEDOUT: '连接超时',
};

function unreachable(base: string, { error, detail }: FetchResult, timeoutMs: number): string {
  const reason =
    error === 'timeout' ? `请求超时（${Math.round(timeoutMs / 1000)} 秒）` : REASONS[error] || detail || '连接失败';
  return `客户端网关不可达：${reason}。请确认Tarnello 客户端已启动、本机 ${base} 可访问后重试。`;
}

/** What a refusal says of itself, wherever it says it. */
export function backendMessage({ status, text, json }: Pick<FetchResult, 'status' | 'text' | 'json'>): string {
  const { message, error, reason, data } = asRecord(json);
  const places = [message, isRecord(error) ? error.message : error, reason, isRecord(data) && data.message];
  return places.map(textOf).find(Boolean) || cutUnits(text.trim(), 200) || `HTTP ${status}`;
}
