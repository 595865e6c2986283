import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import type { EnvAction, EnvRequest, EnvRequestStatus, MyEnvsView } from '#contracts/market-environments';
import { type Reply, request } from '#kit';
import { ask } from './session.ts';

const CENTER = '/market/api/v1/center';
/** Below the page itself, where cookies go that belong to it alone. */
const QUEUE = '/env/admin/api/env-requests';

/** All of them, also for somebody who is the developer of some. */
const ALL = 'scope=all';

export function listEnvironments(signal: AbortSignal): Promise<Reply<MyEnvsView>> {
  return ask(`${CENTER}/my-envs?${ALL}`, { signal });
}

/** Work on environments takes its turn, and minutes. */
const WORK = { timeoutMs: ENVIRONMENT_WORK_MS.page };

export function workOn(envId: string, action: EnvAction): Promise<Reply<unknown>> {
  const body = action === 'delete' ? { confirm: true } : {};
  return ask(`${CENTER}/my-envs/${encodeURIComponent(envId)}/${action}?${ALL}`, { body, ...WORK });
}

export type Backfilled = Record<'checked' | 'filled' | 'unowned' | 'failed', number>;

/** Notes the owners of environments that are known from their apps alone. */
export function backfillOwners(): Promise<Reply<Backfilled>> {
  return ask(`${CENTER}/envs/backfill?${ALL}`, { body: {}, ...WORK });
}

export interface RequestQueue {
  rows: EnvRequest[];
  counts: Record<EnvRequestStatus | 'total', number>;
}

export function listRequests(signal: AbortSignal): Promise<Reply<RequestQueue>> {
  return ask(`${QUEUE}?status=all`, { signal });
}

/** An approval makes the environment at once. */
export function approve(id: string): Promise<Reply<{ request: EnvRequest }>> {
  return ask(`${QUEUE}/${encodeURIComponent(id)}/approve`, { body: {}, ...WORK });
}

export function reject(id: string, reason: string): Promise<Reply<unknown>> {
  return ask(`${QUEUE}/${encodeURIComponent(id)}/reject`, { body: { reason } });
}

/** What the project of this market is called. */
export async function environmentId(): Promise<string> {
  const { body } = await request('/market/api/v1/health');
  return String(body?.environmentId ?? '');
}
