import type { DataRequest } from '#contracts/data-service';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

/** The data service answers through the gateway, which waits for it. */
const ANSWER_MS = 20_000;

/** What the user has asked to be allowed to read, the newest first. */
export function myDataRequests(signal?: AbortSignal): Promise<Reply<{ requests: DataRequest[] }>> {
  return askGateway('/data-requests/me', { timeoutMs: ANSWER_MS, signal });
}

/** Without an app it counts for the client's own key. */
type DataWish = Pick<DataRequest, 'system' | 'category' | 'purpose' | 'days'> & { appId?: string };

export function requestData(wish: DataWish): Promise<Reply<DataRequest>> {
  return askGateway('/data-requests', { body: wish, timeoutMs: ANSWER_MS });
}
