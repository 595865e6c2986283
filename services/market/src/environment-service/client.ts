import { asRecord, type FetchResult, fetchJson, textOf, transfer } from '#common';
import { type Call, type PathValues, requestOf } from '#contracts/call';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import { serviceTokenHeaders, type Upstream } from '../settings.ts';

/** A page waits for these reads, so an environment service that hangs must not hold it up. */
export const READ_MS = 800;

export interface EnvironmentReply<T> {
  /** The service did what it was asked for, or has given what was asked of it. */
  ok: boolean;
  /** Of its reply; 0 when none came that counts. */
  status: number;
  /** What the reply holds, of a refusal too; null when it holds nothing. */
  data: T | null;
  /**
   * Empty after a success. Else the service's own reason, or `env_not_configured`, `env_unreachable` when nobody
   * answers who accepts the market, or `env_bad_payload` for a reply that can't be read.
   */
  reason: string;
  /** What the service said to it, or how the line failed. */
  message: string;
  /** The service may still be at it, and have done it by now. */
  timedOut: boolean;
}

type Ask = <Sent, Given>(
  call: Call<Sent, Given>,
  values?: PathValues,
  sent?: Sent,
  limitMs?: number,
) => Promise<EnvironmentReply<Given>>;

/** The way to the environment service. It never throws, and its token goes nowhere else. */
export interface EnvironmentClient {
  configured: boolean;
  /** Short: pages wait for it. */
  read: Ask;
  /** Work on environments, which may take minutes. Nobody else's hanging up ends it. */
  change: Ask;
}

export function createEnvironmentClient({ base, token }: Upstream): EnvironmentClient {
  const headers = { accept: 'application/json', ...serviceTokenHeaders({ name: 'env', token }) };
  const redact = (text: string) => (token ? text.replaceAll(token, '***') : text);

  async function ask<T>(send: () => Promise<FetchResult>): Promise<EnvironmentReply<T>> {
    if (!base) return none('env_not_configured', '未配置环境管理地址');
    const reply = await send();
    if (reply.error) return { ...none('env_unreachable', redact(reply.detail)), timedOut: reply.error === 'timeout' };
    const json = asRecord(reply.json);
    const reason = textOf(json.reason);
    if (reply.status === 401 && reason === 'env_token_invalid') {
      // whoever asked is signed in all the same, and must not be taken for somebody who isn't
      console.warn('[market] 环境服务拒绝了市场的令牌：检查 MARKET_ENV_TOKEN');
      return none('env_unreachable', '环境服务不可达');
    }
    const { ok, status } = reply;
    if (ok ? reply.json === undefined : status < 400) return none('env_bad_payload', '环境服务的回复无法识别');
    const data = ('data' in json ? json.data : ok ? json : null) as T | null;
    const message = redact(textOf(json.message));
    return { ok, status, data, reason: ok ? '' : reason || 'env_unreachable', message, timedOut: false };
  }

  return {
    configured: base !== '',
    // no redirect is followed: the token is for this one address
    read(call, values = {}, sent, timeoutMs = READ_MS) {
      const { address, ...how } = requestOf(call, values, sent);
      return ask(() => fetchJson(base + address, { ...how, headers, timeoutMs, redirect: 'manual' }));
    },
    change(call, values = {}, sent, silenceMs = ENVIRONMENT_WORK_MS.server) {
      const { address, ...how } = requestOf(call, values, sent);
      return ask(() => transfer(base + address, { ...how, headers, silenceMs }));
    },
  };
}

function none(reason: string, message: string): EnvironmentReply<never> {
  return { ok: false, status: 0, data: null, reason, message, timedOut: false };
}
