import type { AppKeyRequest, DataKeyStatus } from '#contracts/app-keys';
import { type Reply, type RequestOptions, request } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** The gateway asks the market, and the market the data service. */
const MARKET_MS = 40_000;

/** What an app's developer wants it to read or write. */
export type KeyWish = Pick<AppKeyRequest, 'dataScopes' | 'purpose' | 'writePurpose' | 'days' | 'contact' | 'note'>;

/** How an app stands with its data key. Nobody here ever sees the key itself. */
export function dataKeyStatus(
  name: string,
  options: Pick<RequestOptions, 'timeoutMs' | 'signal'> = {},
): Promise<Reply<DataKeyStatus>> {
  return askGateway(path`/apps/${name}/data-key`, { timeoutMs: MARKET_MS, ...options });
}

/** Puts the id of an approved key into the app's manifest; `reason` says why nothing was written. */
export function writeKeyBack(name: string): Promise<Reply<{ written: boolean; reason?: string }>> {
  return askGateway(path`/apps/${name}/data-key/refresh`, { method: 'POST', timeoutMs: MARKET_MS });
}

/** Files a request with the market, under the app's own identity. The answer is the market's: `request` stands in its body. */
export function requestKey(name: string, wish: KeyWish): Promise<Reply<unknown>> {
  return askGateway(path`/apps/${name}/data-key/requests`, { body: wish, timeoutMs: MARKET_MS });
}

export function withdrawKeyRequest(name: string, id: string): Promise<Reply<unknown>> {
  return askGateway(path`/apps/${name}/data-key/requests/${id}/withdraw`, { method: 'POST', timeoutMs: MARKET_MS });
}

// The same of the market itself, for a browser that holds a developer's session. Its answers have no field around them.

export function dataKeyAtMarket(appId: string): Promise<Reply<unknown>> {
  return request(path`/market/api/v1/dev/apps/${appId}/data-key`, { timeoutMs: MARKET_MS, cache: 'no-store' });
}

export function requestKeyAtMarket(appId: string, wish: KeyWish): Promise<Reply<unknown>> {
  return request('/market/api/v1/app-key-requests', { body: { appId, ...wish }, timeoutMs: MARKET_MS });
}
