import path from 'node:path';
import { DamagedDocument, documentStore, isAbsent, isRecord, newestFirst, Refusal } from '#common';
import { ENV_REQUEST_STATUS_LABEL, type EnvRequest, type EnvRequestStep } from '#contracts/market-environments';

/** A request as it is kept. Older ones lack some fields, their history among them. */
export interface StoredRequest extends Omit<EnvRequest, 'statusLabel' | 'history'> {
  ownerEmail: string | null;
  lastErrorAt?: string;
  history?: EnvRequestStep[];
}

interface Ledger {
  requests: StoredRequest[];
}

const ENV_REQUESTS_MAX = 500;
/** Steps that a reply shows. */
const MOST_STEPS = 50;

/** Those that can't be read count as none, so that pages have something to show; no change overwrites them. */
export function loadEnvRequests(dataRoot: string): readonly StoredRequest[] {
  try {
    return ledgerIn(dataRoot).read().requests;
  } catch {
    return [];
  }
}

/** For whoever is about to change it: a list that can't be read is no empty one then. */
export function findEnvRequest(dataRoot: string, id: string): StoredRequest {
  try {
    return takeFrom(ledgerIn(dataRoot).read().requests, id);
  } catch (error) {
    throw refusalOf(error);
  }
}

/** Every change goes through here, one after another. It keeps the newest ones and drops the rest. */
export async function changeEnvRequests<T>(
  dataRoot: string,
  edit: (requests: StoredRequest[]) => Promise<T> | T,
): Promise<T> {
  try {
    return await ledgerIn(dataRoot).change(async (ledger) => {
      const result = await edit(ledger.requests);
      ledger.requests = newest(ledger.requests).slice(0, ENV_REQUESTS_MAX);
      return result;
    });
  } catch (error) {
    throw refusalOf(error);
  }
}

export function takeFrom(requests: readonly StoredRequest[], id: string): StoredRequest {
  const found = requests.find((one) => one.id === id);
  if (!found) throw new Refusal('env_request_not_found', '申请单不存在');
  return found;
}

export function newest(requests: readonly StoredRequest[]): StoredRequest[] {
  return requests.toSorted(newestFirst(({ updatedAt, createdAt }) => updatedAt || createdAt));
}

export function labelOf({ status }: Pick<StoredRequest, 'status'>): string {
  return ENV_REQUEST_STATUS_LABEL[status] ?? status;
}

/** The only form in which a request leaves the market. */
export function publicEnvRequest(stored: StoredRequest): EnvRequest {
  const { ownerEmail: _, lastErrorAt: _at, ...request } = stored;
  return {
    ...request,
    appName: stored.appName || null,
    reason: stored.reason ?? '',
    statusLabel: labelOf(stored),
    ownerId: stored.ownerId || null,
    ownerName: stored.ownerName || null,
    requestedBy: stored.requestedBy ?? '',
    requesterName: stored.requesterName ?? '',
    updatedAt: stored.updatedAt || stored.createdAt,
    decidedAt: stored.decidedAt || null,
    decidedBy: stored.decidedBy || null,
    rejectReason: stored.rejectReason || null,
    previousRejectReason: stored.previousRejectReason || null,
    closedReason: stored.closedReason || null,
    envId: stored.envId || null,
    lastError: stored.lastError || null,
    attempt: roundOf(stored),
    history: (stored.history ?? [])
      .slice(-MOST_STEPS)
      .map(({ action, at, by, note }) => ({ action, at: at || null, by: by || null, note: note ?? '' })),
  };
}

export function roundOf({ attempt }: Partial<StoredRequest>): number {
  return Number(attempt) || 1;
}

function ledgerIn(dataRoot: string) {
  return documentStore(path.join(dataRoot, 'env-requests.json'), asLedger);
}

function asLedger(found: unknown = {}): Ledger | null {
  if (!isRecord(found)) return null;
  const { requests } = found;
  if (isAbsent(requests)) return { ...found, requests: [] };
  return Array.isArray(requests) && requests.every(isRecord) ? (found as unknown as Ledger) : null;
}

function refusalOf(error: unknown): unknown {
  if (!(error instanceof DamagedDocument)) return error;
  console.warn(`[market] 环境申请 env-requests.json 无法读取：${error.fault}`);
  return new Refusal('env_requests_damaged', '环境申请记录（env-requests.json）已损坏，修复之前不能更改');
}
