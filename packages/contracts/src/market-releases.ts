import { call } from './call.ts';
import type { PublicVm } from './environments.ts';

/** `suspended`: operators have paused the app, and nothing but them brings it back. */
export const LISTING_STATES = ['unlisted', 'listed', 'suspended'] as const;

export type ListingState = (typeof LISTING_STATES)[number];

/** Which version of an app people see, and how it came to that. Times are ISO 8601. */
export interface Listing {
  /** The online version: what the public is shown and production may run. */
  currentVersion: string | null;
  /** Whether the online version is shown. */
  state: ListingState;
  autoFollow: boolean;
  updatedAt: string;
  updatedBy: string;
  /** What automatic following last found. */
  lastReason: FollowReason | null;
  lastSyncAt: string | null;
  /** The release that brought the online version; empty when that followed production by itself. */
  releasedAt: string | null;
  releasedBy: string | null;
  releaseNote: string | null;
  /** One more version, for trying out. */
  trialVersion: string | null;
  trialAt: string | null;
  /** `admin`, or `dev:` and the developer's id. */
  trialBy: string | null;
}

/** Why the online version follows production, or why it stays. */
export type FollowReason =
  | 'external_ready'
  | 'approved_and_prod_deployed'
  | 'prod_rollback'
  | 'listing_incomplete'
  | 'env_unreachable'
  | 'no_prod_env'
  | 'env_type_unclassified'
  | 'no_version'
  | 'version_not_approved'
  | 'prod_not_running'
  | 'prod_not_deployed';

export interface TrialVersion {
  version: string | null;
  at: string | null;
  by: string | null;
}

/** What is online of an app, and what production runs of it. */
export interface AppReleaseView {
  appId: string;
  version: string | null;
  releasedAt: string | null;
  releasedBy: string | null;
  note: string | null;
  listingState: ListingState;
  trial: TrialVersion;
  /** Production environments that run. */
  prodEnvCount: number;
  prod: { vmId: string; appVersion: string | null; status: PublicVm['status'] } | null;
  /** Nobody knows what production runs, which is not the same as none. */
  prodUnavailable: boolean;
}

/** The same, environment by environment. */
export interface ReleaseStatusView {
  appId: string;
  online: { version: string | null; releasedAt: string | null; releasedBy: string | null };
  trial: TrialVersion;
  prodEnvCount: number;
  driftCount: number;
  envs: ReleaseEnvRow[];
  /** The names of the production environments that run the trial version. */
  trialDeployed: string[];
  envUnavailable?: true;
}

export interface ReleaseEnvRow {
  envId: string;
  name: string | null;
  appVersion: string | null;
  status: PublicVm['status'] | null;
  /** It runs another version than the online one. */
  drift: boolean;
  deployedBy: string | null;
  deployedAt: string | null;
}

/** `pointer`: nothing was deployed. `gray`: one environment first, then the others. */
export type ReleaseMode = 'pointer' | 'single' | 'gray' | 'rollback';

/** What an administrator's release or rollback has done. */
export interface ReleaseReply {
  appId: string;
  version: string;
  releasedAt: string;
  releasedBy: string;
  note: string;
  listingState: 'listed';
  mode: ReleaseMode;
  gray: boolean;
  batchSize: number;
  prodEnvCount: number;
  deploy: DeployResult;
}

/** What became of a deployment. Fields that don't apply are absent. */
export interface DeployResult extends Partial<Omit<RollbackEnvRow, 'error'>> {
  reason?: string;
  status?: number;
  message?: string | null;
  entry?: string | null;
  steps?: unknown;
  vmIds?: string[];
  canaryVmId?: string;
  batchSize?: number;
  rollbackOnFailure?: true;
  planId?: string;
  failedVmId?: string;
  /** The step at which that environment's release failed. */
  failedAt?: string;
  error?: string | null;
  envResults?: RollbackEnvRow[];
}

/** One production environment during a rollback. */
export interface RollbackEnvRow {
  vmId: string;
  envId: string;
  name: string | null;
  from: string | null;
  to: string;
  ok: boolean;
  /** Nothing had to be deployed. */
  skipped?: boolean;
  skippedReason?: string;
  error?: string;
  /** False after the first failure: it was left as it was. */
  attempted?: false;
  /** After a failure elsewhere: whether it runs the earlier version again, and why not. */
  compensated?: boolean;
  compensationError?: string;
}

export const appRelease = call<null, AppReleaseView>('GET', '/market/api/v1/apps/:appId/release');
export const appReleaseStatus = call<null, ReleaseStatusView>('GET', '/market/api/v1/apps/:appId/release/status');

interface ReleaseWish {
  version: string;
  note: string;
}

/** How a version is to come into production. */
export interface ReleasePlan {
  /** Left out, the version is deployed before it is shown. */
  deploy?: false;
  /** One environment first, then the others in batches. */
  gray?: true;
  batchSize?: number;
}

export const releaseVersion = call<ReleaseWish & ReleasePlan, ReleaseReply>(
  'POST',
  '/market/api/v1/apps/:appId/release',
);
export const rollBack = call<ReleaseWish, ReleaseReply>('POST', '/market/api/v1/apps/:appId/release/rollback');

export const setTrial = call<ReleaseWish, { appId: string; trial: TrialVersion }>(
  'POST',
  '/market/api/v1/apps/:appId/trial',
);

/** `cleared`: there was one. */
export const clearTrial = call<null, { appId: string; cleared: boolean; trial: null }>(
  'DELETE',
  '/market/api/v1/apps/:appId/trial',
);
