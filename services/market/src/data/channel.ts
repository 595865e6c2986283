import { asRecord, fetchJson, Refusal, textOf } from '#common';
import { RelayedRefusal } from '#server';
import { serviceTokenHeaders, type Upstream } from '../settings.ts';

const TIME_LIMIT_MS = 15_000;

export interface DataReply {
  status: number;
  /** The whole body; an empty record when it was none. */
  json: Record<string, unknown>;
  /** What the body's envelope holds; an empty record when it holds none. */
  data: Record<string, unknown>;
  /** The data service did what it was asked for. */
  ok: boolean;
}

/** The way to the data service, which knows the market as its administrator. The token goes nowhere else. */
export interface DataChannel {
  configured: boolean;
  /** Refuses what can't be done without a data service. */
  requireConfigured(): void;
  /** Asks the data service. Only when no reply comes is this a refusal: `data_unreachable`. */
  dataAdminFetch(path: string, options?: { method?: string; body?: unknown }): Promise<DataReply>;
}

export function createDataChannel({ base, token }: Upstream): DataChannel {
  const configured = Boolean(base && token);
  return {
    configured,
    requireConfigured() {
      if (!configured) throw new Refusal('data_not_configured', '未配置 MARKET_DATA_BASE / MARKET_DATA_ADMIN_TOKEN');
    },
    async dataAdminFetch(path, { method = 'GET', body } = {}) {
      const reply = await fetchJson(base + path, {
        method,
        body,
        headers: { 'content-type': 'application/json', ...serviceTokenHeaders({ name: 'data', token }) },
        timeoutMs: TIME_LIMIT_MS,
        redirect: 'manual', // the token is for this one address
      });
      if (reply.error) throw new Refusal('data_unreachable', `数据服务不可达：${reply.detail}`);
      const json = asRecord(reply.json);
      return { status: reply.status, json, data: asRecord(json.data), ok: reply.ok && json.code === 0 };
    },
  };
}

/** What the data service has refused, in its own words where it had any; a success that is none counts as a bad reply. */
export function refusedByData({ status, json }: DataReply, reason: string, message: string): RelayedRefusal {
  return new RelayedRefusal(
    status >= 400 ? status : 502,
    textOf(json.reason) || reason,
    textOf(json.message) || message,
  );
}
