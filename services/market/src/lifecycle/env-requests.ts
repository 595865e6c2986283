import path from 'node:path';
import { DamagedDocument, type DocumentStore, documentStore, isRecord, newestFirst, newId } from '#common';

/** A developer's wish for an environment in which one of their apps can run. Times are ISO texts. */
export interface EnvRequest {
  id: string;
  appId: string;
  appName: string;
  /** What the environment is to be called. */
  name: string;
  envType: EnvRequestType;
  cpu: number;
  memMB: number;
  diskGB: number;
  reason: string;
  /** Whose app it was when the request was last filed. */
  ownerId: string | null;
  ownerName: string | null;
  ownerEmail: string | null;
  /** `dev:<id>` for a developer. */
  requestedBy: string;
  requesterName: string;
  status: EnvRequestStatus;
  /** 1, and one more each time it is filed again. */
  attempt: number;
  createdAt: string;
  updatedAt: string;
  decidedAt: string | null;
  decidedBy: string | null;
  rejectReason: string | null;
  previousRejectReason: string | null;
  /** Why the developer has given it up. */
  closedReason: string | null;
  envId: string | null;
  /** Why the environment could not be made when it was last approved. */
  lastError: string | null;
  lastErrorAt?: string;
  /** Oldest first. */
  history: EnvRequestStep[];
}

export interface EnvRequestStep {
  action: 'create' | 'resubmit' | 'reject' | 'approve' | 'approve_failed' | 'cancel' | 'abandon';
  at: string;
  by: string;
  note: string;
}

export const ENV_REQUEST_STATUS_LABEL = Object.freeze({
  pending: '待审批',
  approved: '已通过',
  rejected: '已驳回',
  cancelled: '已撤回',
  abandoned: '已废弃',
});
export type EnvRequestStatus = keyof typeof ENV_REQUEST_STATUS_LABEL;

/** Environments for production are made by administrators alone. */
export const ENV_REQUEST_ENV_TYPES = ['dev', 'test', 'staging'] as const;
export type EnvRequestType = (typeof ENV_REQUEST_ENV_TYPES)[number];

/** From here a request can be filed again, or given up for good; the other ends are final. */
export const ENV_REQUEST_RESUBMITTABLE: readonly EnvRequestStatus[] = ['rejected', 'cancelled'];
export const ENV_REQUEST_ABANDONABLE: readonly EnvRequestStatus[] = ['rejected', 'cancelled'];

/** Those that changed last are kept. */
export const ENV_REQUESTS_MAX = 500;

/** The requests, the last changed one first; none when the file can't be read. */
export function loadEnvRequests(folder: string): readonly EnvRequest[] {
  try {
    return requestsIn(folder).read().requests;
  } catch (error) {
    if (!(error instanceof DamagedDocument)) throw error;
    console.error(`[market] 环境申请台账无法识别，按空台账读取且不再写入：${error.message}`);
    return [];
  }
}

/**
 * Changes the requests, one change at a time. It fails on a damaged file, which stays as it is. Nothing slow belongs in
 * here: others wait.
 */
export function changeEnvRequests<T>(folder: string, edit: (requests: EnvRequest[]) => T): Promise<T> {
  return requestsIn(folder).change((document) => {
    const result = edit(document.requests);
    const sorted = document.requests.sort(newestFirst(({ updatedAt, createdAt }) => updatedAt || createdAt || ''));
    document.requests = sorted.slice(0, ENV_REQUESTS_MAX);
    return result;
  });
}

export const envRequestNewId = () => newId('envreq-');

/** Whoever doesn't see all requests sees those for their own apps, and those that they have filed. */
export function envRequestVisibleTo(
  { scope, devId }: { scope: 'all' | 'own'; devId?: string | null },
  { ownerId, requestedBy }: Pick<EnvRequest, 'ownerId' | 'requestedBy'>,
): boolean {
  if (scope === 'all') return true;
  return Boolean(devId) && (ownerId === devId || requestedBy === `dev:${devId}`);
}

function requestsIn(folder: string): DocumentStore<{ requests: EnvRequest[] }> {
  return documentStore(path.join(folder, 'env-requests.json'), checked);
}

function checked(found: unknown = { requests: [] }): { requests: EnvRequest[] } | null {
  const isLedger = isRecord(found) && Array.isArray(found.requests) && found.requests.every(isRecord);
  return isLedger ? (found as unknown as { requests: EnvRequest[] }) : null;
}
