import type { AppKeyRequest } from '#contracts/app-keys';
import * as keys from '#contracts/app-keys';
import { approveRequest, type DataRequest, listRequests, rejectRequest } from '#contracts/data-service';
import type { DataScope } from '#contracts/dataauth';
import { ApiError, askData, askMarket, signedOn } from '../api.ts';
import { appName, domainName, systemName } from './names.ts';

/**
 * What waits for an approver: an app's request for a key, which the market keeps, or a user's for one kind of data. Both
 * use the same ids.
 */
export interface PendingItem {
  kind: 'app' | 'user';
  id: string;
  appId: string;
  appLabel: string;
  requester: string;
  purpose: string;
  writePurpose: string;
  scopes: DataScope[];
  /** What the app has already, and gets anew for the same term. */
  kept?: AppKeyRequest['kept'];
  days: number;
  createdAt: string | number | null;
}

export interface HandledRow {
  kind: PendingItem['kind'];
  id: string;
  appId: string;
  status: string;
  reason?: string | null;
  decidedBy?: string | null;
  decidedAt?: string | number | null;
  /** The app, and what was asked for. */
  target: string;
}

const HANDLED_MS = 30 * 24 * 3600 * 1000;
const ACTOR = '直连管理员';

/** Newest first. What the market can't tell costs nobody the requests of users. */
export async function pendingItems(): Promise<{ items: PendingItem[]; marketFault: ApiError | null }> {
  let marketFault: ApiError | null = null;
  const fromApps = await appRequests('pending').catch((fault: ApiError) => {
    if (fault.refused) throw fault;
    marketFault = fault;
    return [];
  });
  const fromUsers = (await userRequests()).filter(({ status }) => status === 'pending');
  const found = [...fromApps.map(appItem), ...fromUsers.map(userItem)];
  found.sort((a, b) => parseTime(b.createdAt) - parseTime(a.createdAt));
  const items = await Promise.all(found.map(async (item) => ({ ...item, appLabel: await appName(item.appId) })));
  return { items, marketFault };
}

/** What was decided in the last 30 days, newest first. */
export async function handledRows(): Promise<HandledRow[]> {
  const since = Date.now() - HANDLED_MS;
  const isRecent = ({ status, decidedAt }: AppKeyRequest | DataRequest) =>
    (status === 'approved' || status === 'rejected') && parseTime(decidedAt) >= since;
  const fromApps = (await appRequests('all')).filter(isRecent);
  const fromUsers = (await userRequests()).filter(isRecent);
  const rows = await Promise.all([
    ...fromApps.map(async (one) => ({ ...one, kind: 'app' as const, target: await appName(one.appId) })),
    ...fromUsers.map(async (one) => {
      const what = `${systemName(one.system)} / ${domainName(one.category)}`;
      return { ...one, kind: 'user' as const, target: `${await appName(one.appId)} · ${what}` };
    }),
  ]);
  return rows.sort((a, b) => parseTime(b.decidedAt) - parseTime(a.decidedAt));
}

/** Approves a request; an app's gives the id of its new key. */
export async function approve({ kind, id, kept }: PendingItem): Promise<string> {
  if (kind === 'app') {
    return (await askMarket(keys.approveKeyRequest, { id }, { kept: kept?.dataScopes ?? [] })).keyId ?? '';
  }
  await requireUndecided(id);
  if (signedOn) await askMarket(keys.approveDataRequest, { id });
  else await askData(approveRequest, { id }, { actor: ACTOR });
  return '';
}

export async function reject({ kind, id }: PendingItem, reason: string): Promise<void> {
  if (kind === 'app') return void (await askMarket(keys.rejectKeyRequest, { id }, { reason }));
  await requireUndecided(id);
  if (signedOn) await askMarket(keys.rejectDataRequest, { id }, { reason });
  else await askData(rejectRequest, { id }, { actor: ACTOR, reason });
}

/** The data service decides as often as it is asked; what somebody else has decided meanwhile must stand. */
async function requireUndecided(id: string): Promise<void> {
  const now = (await userRequests()).find((request) => request.id === id);
  if (!now || now.status === 'pending') return;
  const outcome = now.status === 'approved' ? '已通过' : '已驳回';
  throw new ApiError(`${now.decidedBy || '其他人'} 已处理这张申请单（${outcome}）`, 409);
}

/** A time as milliseconds; an unknown one is the oldest. */
function parseTime(time: string | number | null | undefined): number {
  return typeof time === 'number' ? time : Date.parse(time ?? '') || 0;
}

async function appRequests(status: 'pending' | 'all'): Promise<AppKeyRequest[]> {
  if (!signedOn) return [];
  return (await askMarket(keys.listKeyRequests, {}, { status })).requests;
}

async function userRequests(): Promise<DataRequest[]> {
  return (await (signedOn ? askMarket(keys.listDataRequests) : askData(listRequests))).requests;
}

function appItem(one: AppKeyRequest): Omit<PendingItem, 'appLabel'> {
  const { id, appId, requester, purpose, writePurpose, dataScopes: scopes, kept, days, createdAt } = one;
  return { kind: 'app', id, appId, requester, purpose, writePurpose, scopes, kept, days, createdAt };
}

function userItem(one: DataRequest): Omit<PendingItem, 'appLabel'> {
  const { id, appId, requester, purpose, system, category, days, at } = one;
  const scopes = [{ system, dataDomains: [category], access: 'read' }];
  return { kind: 'user', id, appId, requester, purpose, writePurpose: '', scopes, days, createdAt: at };
}
