import { type Call, call } from './call.ts';
import type { EnvType, PublicSnapshot, PublicVm } from './environments.ts';

/** An environment as the people see it who own its app, or who look after all of them. */
export interface MyEnvRow
  extends Pick<
    PublicVm,
    | 'name'
    | 'appId'
    | 'appName'
    | 'appVersion'
    | 'envType'
    | 'envTypeSource'
    | 'port'
    | 'hostId'
    | 'cpu'
    | 'memMB'
    | 'diskGB'
    | 'createdAt'
    | 'deployedBy'
    | 'deployedAt'
  > {
  envId: string;
  status: PublicVm['status'] | 'unknown';
  /** How many there are. */
  snapshots: number;
  owner: EnvOwner;
  healthy: boolean;
}

export interface EnvOwner {
  ownerId: string | null;
  name: string | null;
  email: string | null;
  unowned: boolean;
  /** `app_backfill_pending`: known from the app alone, until the environment has it too. */
  source: 'env' | 'app_backfill_pending' | 'unowned';
}

/** The environments of one app, or those that have none. */
export interface MyEnvGroup {
  appId: string | null;
  appName: string | null;
  owner: EnvOwner;
  envs: MyEnvRow[];
  envCount: number;
  types: EnvTypeGroup[];
}

/** Environments older than the types have none. */
export type EnvTypeGroup = EnvType | 'unclassified';

/** `dev` sees and changes its own environments, the others see all. */
export type EnvScopeRole = 'admin' | 'dev' | 'envadmin' | 'envviewer';

export interface MyEnvsView {
  asOf: string;
  role: EnvScopeRole;
  scope: 'all' | 'own';
  canWrite: boolean;
  /** Whether the caller may make, delete and roll back production. */
  prodAllowed: boolean;
  actor: string;
  envTypeSpec: {
    values: readonly EnvType[];
    default: EnvType;
    source: 'manual';
    inferred: false;
    prodRequiresConfirm: true;
  };
  summary: { total: number; running: number; byType: Partial<Record<EnvTypeGroup, number>>; unowned: number };
  apps: MyEnvGroup[];
  rows: MyEnvRow[];
}

export interface MyEnvView {
  asOf: string;
  role: EnvScopeRole;
  canWrite: boolean;
  env: MyEnvRow;
  /** The environment service's own record. */
  raw: PublicVm | null;
  snapshots: PublicSnapshot[];
  /** The service gave no record or no snapshots. */
  stale: boolean;
}

export const ENV_ACTIONS = ['start', 'stop', 'snapshot', 'rollback', 'deploy', 'delete'] as const;
export type EnvAction = (typeof ENV_ACTIONS)[number];

/** Production is made by administrators alone. */
export const ENV_REQUEST_ENV_TYPES = ['dev', 'test', 'staging'] as const satisfies EnvType[];

export const ENV_REQUEST_STATUS_LABEL = Object.freeze({
  pending: '待审批',
  approved: '已通过',
  rejected: '已驳回',
  cancelled: '已撤回',
  abandoned: '已废弃',
});
export type EnvRequestStatus = keyof typeof ENV_REQUEST_STATUS_LABEL;

/** A developer's wish for an environment, through all its rounds. Times are ISO 8601. */
export interface EnvRequest {
  id: string;
  appId: string;
  appName: string | null;
  /** Of the environment. */
  name: string;
  envType: (typeof ENV_REQUEST_ENV_TYPES)[number];
  cpu: number;
  memMB: number;
  diskGB: number;
  reason: string;
  status: EnvRequestStatus;
  statusLabel: string;
  ownerId: string | null;
  ownerName: string | null;
  /** Such as `dev:` and the developer's id. */
  requestedBy: string;
  requesterName: string;
  createdAt: string;
  updatedAt: string;
  decidedAt: string | null;
  decidedBy: string | null;
  rejectReason: string | null;
  /** Why it was rejected in the round before. */
  previousRejectReason: string | null;
  closedReason: string | null;
  /** What became of it. */
  envId: string | null;
  /** Why the last approval failed. */
  lastError: string | null;
  /** Counts the rounds, from 1. */
  attempt: number;
  /** The latest steps, oldest first. */
  history: EnvRequestStep[];
}

/** What the requester fills in. */
export type EnvRequestDraft = Pick<EnvRequest, 'name' | 'appId' | 'envType' | 'reason' | 'cpu' | 'memMB' | 'diskGB'>;

export interface EnvRequestStep {
  action: 'create' | 'resubmit' | 'reject' | 'approve' | 'approve_failed' | 'cancel' | 'abandon';
  at: string | null;
  by: string | null;
  note: string;
}

/** What has happened so far. Of older requests only the beginning and the last decision are known. */
export function envRequestHistory(
  request: Omit<EnvRequest, 'statusLabel' | 'history'> & Partial<Pick<EnvRequest, 'history'>>,
): EnvRequestStep[] {
  if (request.history?.length) return request.history;
  const { createdAt, requestedBy, status, decidedAt, decidedBy, rejectReason, closedReason } = request;
  const created: EnvRequestStep = { action: 'create', at: createdAt, by: requestedBy, note: '' };
  const action = DECISIONS[status];
  if (!decidedAt || !action) return [created];
  return [created, { action, at: decidedAt, by: decidedBy, note: rejectReason || closedReason || '' }];
}

const DECISIONS: Partial<Record<EnvRequestStatus, EnvRequestStep['action']>> = {
  approved: 'approve',
  rejected: 'reject',
  cancelled: 'cancel',
  abandoned: 'abandon',
};

/** The client's gateway passes on what the market says of the user's environments, below a path of its own. */
export function throughGateway<Sent, Given>(asked: Call<Sent, Given>): Call<Sent, Given> {
  return { ...asked, path: asked.path.replace('/market/api/v1/center', '/env') };
}

/** `scope=all` asks as somebody who looks after all environments, for whoever is a developer too. */
export const myEnvs = call<{ scope?: 'all' }, MyEnvsView>('GET', '/market/api/v1/center/my-envs');
export const myEnv = call<null, MyEnvView>('GET', '/market/api/v1/center/my-envs/:envId');

/** Gives what the environment service says to it. */
export const workOnEnv = call<Record<string, unknown>, { action: EnvAction; env: unknown } | { deleted: string }>(
  'POST',
  '/market/api/v1/center/my-envs/:envId/:action',
);

/** Notes the owners of environments that are known from their apps alone. */
export const backfillOwners = call<null, Record<'checked' | 'filled' | 'unowned' | 'failed', number>>(
  'POST',
  '/market/api/v1/center/envs/backfill',
);

interface MyEnvRequests {
  role: string;
  canWrite: boolean;
  canDecide: boolean;
  pending: number;
  count: number;
  requests: EnvRequest[];
}

type RequestReply = { request: EnvRequest };

export const myEnvRequests = call<null, MyEnvRequests>('GET', '/market/api/v1/center/my-env-requests');
export const fileEnvRequest = call<EnvRequestDraft, RequestReply>('POST', '/market/api/v1/center/my-env-requests');

/** Sends a rejected request once more. */
export const resubmitEnvRequest = call<EnvRequestDraft, RequestReply>(
  'POST',
  '/market/api/v1/center/my-env-requests/:id/resubmit',
);
export const cancelEnvRequest = call<null, RequestReply>('POST', '/market/api/v1/center/my-env-requests/:id/cancel');
export const abandonEnvRequest = call<null, RequestReply>('POST', '/market/api/v1/center/my-env-requests/:id/abandon');

/** Everybody's requests. The back office asks below its own page: browsers send its pass nowhere else. */
export const envRequestQueue = call<
  { status?: EnvRequestStatus | 'all' },
  {
    status: string;
    canDecide: boolean;
    role: string;
    counts: Record<EnvRequestStatus | 'total', number>;
    count: number;
    rows: EnvRequest[];
  }
>('GET', '/env/admin/api/env-requests');

/** Makes the environment at once. */
export const approveEnvRequest = call<null, RequestReply & { env: unknown }>(
  'POST',
  '/env/admin/api/env-requests/:id/approve',
);
export const rejectEnvRequest = call<{ reason: string }, RequestReply>(
  'POST',
  '/env/admin/api/env-requests/:id/reject',
);
