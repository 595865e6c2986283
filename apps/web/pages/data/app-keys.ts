import type { AppKeyRequest, DataKeyStatus } from '#contracts/app-keys';
import type { AppDataUsage } from '#contracts/capability';
import type { Reply } from '#kit';
import { askGateway, path } from './gateway.ts';

/** How far an app is on its way to a data key of its own. The gateway asks the market, which can take its time. */
export function appDataKey(name: string, timeoutMs: number): Promise<Reply<DataKeyStatus>> {
  return askGateway(path`/apps/${name}/data-key`, { timeoutMs });
}

export type AppKeyWish = Pick<AppKeyRequest, 'dataScopes' | 'purpose' | 'writePurpose' | 'days' | 'contact'>;

/** Asks the market's approvers that an app may use data. The answer is the market's own. */
export function requestAppKey(name: string, wish: AppKeyWish): Promise<Reply<{ request?: AppKeyRequest }>> {
  return askGateway(path`/apps/${name}/data-key/requests`, { body: wish, timeoutMs: 20_000 });
}

/** Which of its granted data an app has called. */
export function appDataUsage(appId: string, options: { signal?: AbortSignal; timeoutMs?: number } = {}) {
  return askGateway<AppDataUsage>(path`/catalog/apps/${appId}/usage`, options);
}
