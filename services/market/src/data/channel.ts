import { asRecord, Refusal, textOf } from '#common';
import { askService, type ServiceReply } from '#contracts/ask-service';
import type { Call, PathValues } from '#contracts/call';
import { RelayedRefusal } from '#server';
import { serviceTokenHeaders, type Upstream } from '../settings.ts';

const TIME_LIMIT_MS = 15_000;

/** The way to the data service, which knows the market as its administrator. The token goes nowhere else. */
export interface DataChannel {
  configured: boolean;
  /** Refuses what can't be done without a data service. */
  requireConfigured(): void;
  /**
   * Asks the data service. Only when no reply comes is this a refusal: `data_unreachable`. Behind a wrong address a page
   * may answer: nothing but the service's own word is `ok`.
   */
  ask<Sent, Given>(call: Call<Sent, Given>, values?: PathValues, sent?: Sent): Promise<ServiceReply<Given>>;
}

export function createDataChannel({ base, token }: Upstream): DataChannel {
  const configured = Boolean(base && token);
  return {
    configured,
    requireConfigured() {
      if (!configured) throw new Refusal('data_not_configured', '未配置 MARKET_DATA_BASE / MARKET_DATA_ADMIN_TOKEN');
    },
    async ask(call, values = {}, sent) {
      const reply = await askService(base, call, values, sent ?? null, {
        headers: serviceTokenHeaders({ name: 'data', token }),
        timeoutMs: TIME_LIMIT_MS,
        redirect: 'manual', // the token is for this one address
      });
      if (reply.error) throw new Refusal('data_unreachable', `数据服务不可达：${reply.detail}`);
      return asRecord(reply.json).code === 0 ? reply : { ...reply, ok: false, data: undefined };
    },
  };
}

/** What the data service has refused, in its own words where it had any; a success that is none counts as a bad reply. */
export function refusedByData(
  { status, json }: Pick<ServiceReply<unknown>, 'status' | 'json'>,
  reason: string,
  message: string,
): RelayedRefusal {
  return new RelayedRefusal(
    status >= 400 ? status : 502,
    textOf(json?.reason) || reason,
    textOf(json?.message) || message,
  );
}
