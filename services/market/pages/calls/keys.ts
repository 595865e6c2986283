import * as calls from '#contracts/app-keys';
import type { DataRequest } from '#contracts/data-service';
import type { Reply } from '#kit';
import { dataRequestRows } from '../shared/data-access.ts';
import { REQUEST_STATUS_LABEL, textOf } from '../shared/labels.ts';
import { askBehind, askMarket } from './market.ts';

/** The data keys of an app, or of all. */
export const listKeys = (signal: AbortSignal, appId?: string) =>
  askMarket(calls.listAppKeys, {}, { appId }, { signal });
export const issueKey = (terms: calls.NewAppKey) => askMarket(calls.issueAppKey, {}, terms);
export const revealKey = (keyId: string) => askMarket(calls.revealAppKey, { keyId });
export const revokeKey = (keyId: string, reason: string) => askMarket(calls.revokeAppKey, { keyId }, { reason });

/** What developers ask to read on behalf of their apps. */
export const listKeyRequests = (signal: AbortSignal, asked: { appId?: string; status?: string } = {}) =>
  askMarket(calls.listKeyRequests, {}, asked, { signal });
export const approveKeyRequest = ({ id, kept }: calls.AppKeyRequest) =>
  askMarket(calls.approveKeyRequest, { id }, { kept: kept?.dataScopes ?? [] }, { timeoutMs: 60_000 });
export const rejectKeyRequest = (id: string, reason: string) => askMarket(calls.rejectKeyRequest, { id }, { reason });

/** What users ask to read. */
export const listDataRequests = (signal?: AbortSignal) => askBehind(calls.listDataRequests, {}, null, { signal });

export const approveDataRequest = (id: string) => unlessDecided(id, () => askBehind(calls.approveDataRequest, { id }));
export const rejectDataRequest = (id: string, reason: string) =>
  unlessDecided(id, () => askBehind(calls.rejectDataRequest, { id }, { reason }));

/** The data service decides as often as it is asked; what somebody else has decided meanwhile must stand. */
async function unlessDecided(id: string, decide: () => Promise<Reply<unknown>>): Promise<Reply<unknown>> {
  const list = await listDataRequests();
  if (!list.ok) return list;
  const now = dataRequestRows<DataRequest>(list).find((request) => request.id === id);
  if (!now || now.status === 'pending') return decide();
  const message = `${now.decidedBy || '其他人'} 已处理这张申请单（${textOf(REQUEST_STATUS_LABEL, now.status)}）`;
  return { ...list, ok: false, data: undefined, message };
}
