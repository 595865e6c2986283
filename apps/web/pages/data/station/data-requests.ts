import * as calls from '#contracts/data-service';
import { type Reply, replyOf } from '#kit';
import { accountStatus } from '../client/accounts.ts';
import { askGateway } from '../gateway.ts';

/** The data service answers through the gateway, which waits for it. */
const ANSWER_MS = 20_000;

/**
 * What the user has asked to be allowed to read, the newest first. Of somebody who isn't signed in the data service would
 * tell what everybody asked for with this client's key, so it isn't asked.
 */
export async function myDataRequests(signal?: AbortSignal): Promise<Reply<{ requests: calls.DataRequest[] }>> {
  const account = await accountStatus({ signal });
  if (account.ok && account.data && !account.data.currentUser) {
    return replyOf(401, JSON.stringify({ message: '登录后可以查看你本人的数据申请与授权。' }));
  }
  return askGateway(calls.myDataRequests, {}, null, { timeoutMs: ANSWER_MS, signal });
}

/** Without an app it counts for the client's own key. */
export const requestData = (wish: calls.DataWish) => askGateway(calls.requestData, {}, wish, { timeoutMs: ANSWER_MS });
