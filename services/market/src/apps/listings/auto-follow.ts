import type { PublicVm } from '#contracts/environments';
import type { AppSummary, ReviewRecord, VersionRow } from '#contracts/market-apps';
import type { VersionState } from '#contracts/market-center';
import type { FollowReason, Listing } from '#contracts/market-releases';
import { isVappMeta } from '../release/deployment.ts';
import { isExternal } from '../types.ts';

/** What the rules need to know of an environment. */
export type FollowedEnv = Pick<PublicVm, 'appId' | 'envType' | 'status' | 'appVersion'>;

export interface AutoFollowDecision {
  /** The online version may move. */
  eligible: boolean;
  /** What should be online; the present version when nothing may move. */
  targetVersion: string | null;
  reason: FollowReason;
}

/** How far a version has come. One that was turned down is stored like a fresh upload: its last review tells them apart. */
export function versionStateOf(version: VersionRow | null | undefined): VersionState | null {
  if (!version) return null;
  const { status, publishedAt } = version;
  if (status === 'review') return 'in_review';
  if (status === 'published') return 'approved';
  if (status === 'offline') return publishedAt ? 'approved' : 'rejected';
  return lastDecision(version)?.action === 'reject' ? 'rejected' : 'uploaded';
}

export function lastDecision({ reviews }: Pick<VersionRow, 'reviews'>): ReviewRecord | undefined {
  return reviews.findLast(({ action }) => action === 'approve' || action === 'reject');
}

/**
 * What should be online of an app by itself: the newest version, once it is approved, runs in production and people can
 * read what it is; or what production was put back to.
 */
export function decideAutoFollow({
  app,
  listing,
  envVms,
  completeness,
}: {
  app: Pick<AppSummary, 'appId' | 'type' | 'versions'>;
  listing: Listing | null;
  /** Null when they couldn't be read. */
  envVms: readonly FollowedEnv[] | null;
  /** Per cent. */
  completeness: number;
}): AutoFollowDecision {
  const current = listing?.currentVersion || null;
  const newest = app.versions[0];
  const stay = (reason: FollowReason) => ({ eligible: false, targetVersion: current, reason });
  const follow = (targetVersion: string | null, reason: FollowReason) => ({ eligible: true, targetVersion, reason });

  if (isExternal(app)) {
    if (completeness < 100) return stay('listing_incomplete');
    return follow(current ?? newest?.version ?? null, 'external_ready');
  }
  if (!envVms) return stay('env_unreachable');
  const prod = productionOf(app.appId, envVms);
  if (typeof prod === 'string') return stay(prod);
  if (!newest) return stay('no_version');

  const isApproved = versionStateOf(newest) === 'approved';
  const isRunning = prod.status === 'running';
  if (isApproved && isRunning && prod.appVersion === newest.version)
    return completeness < 100 ? stay('listing_incomplete') : follow(newest.version, 'approved_and_prod_deployed');
  if (current && isRunning && prod.appVersion && prod.appVersion !== current && isDeployable(app, current))
    return follow(prod.appVersion, 'prod_rollback');
  return stay(!isApproved ? 'version_not_approved' : isRunning ? 'prod_not_deployed' : 'prod_not_running');
}

/** Production can't run what is no package, so that being online says nothing about what production runs. */
function isDeployable({ versions }: Pick<AppSummary, 'versions'>, version: string): boolean {
  const row = versions.find((row) => row.version === version);
  return !row || isVappMeta(row);
}

/** The environment that counts as an app's production, the first one of that type; or why there is none. */
export function productionOf<Env extends Pick<FollowedEnv, 'appId' | 'envType'>>(
  appId: string,
  envs: readonly Env[],
): Env | 'no_prod_env' | 'env_type_unclassified' {
  const own = envs.filter((env) => env.appId === appId);
  const prod = own.find(({ envType }) => envType === 'prod');
  return prod ?? (own.some(({ envType }) => !envType) ? 'env_type_unclassified' : 'no_prod_env');
}
