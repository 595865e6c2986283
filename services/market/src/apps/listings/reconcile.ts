import { describeError } from '#common';
import type { PublicVm } from '#contracts/environments';
import type { AppSummary } from '#contracts/market-apps';
import type { FollowReason, Listing } from '#contracts/market-releases';
import { audit } from '../../audit.ts';
import { readCatalog } from '../../catalog.ts';
import { readEnvironments } from '../../environment-service/all-environments.ts';
import { type EnvironmentClient, READ_MS } from '../../environment-service/client.ts';
import type { Settings } from '../../settings.ts';
import { getApp, listApps } from '../../store.ts';
import { type AutoFollowDecision, decideAutoFollow } from './auto-follow.ts';
import { listingCompleteness } from './completeness.ts';
import { changeListings, type Ledger, patchListing, readListings } from './ledger.ts';
import { appsBeingReleased } from './releases-under-way.ts';

/** Public reads start no more than one run in this time. */
const RECONCILE_THROTTLE_MS = 30_000;

/** When online versions began to follow production. What was published before is online without that. */
const LEGACY_LISTINGS_CUTOFF = '2026-12-05T14:00:00.000Z';

interface ReconcileResult {
  /** Apps looked at. */
  checked: number;
  changed: number;
  skipped: number;
  reason: 'app_not_found' | 'env_unreachable' | null;
}

/** Lets the online versions of apps follow what production runs. */
export interface Following {
  /** Null when the environment service can't be asked. */
  envVmsForReconcile(): Promise<PublicVm[] | null>;
  /** One app, or all. `reason` says in the audit journal what set it off. */
  reconcileListings(options?: { appId?: string; reason?: string }): Promise<ReconcileResult>;
  /** For what happens often: now and then a run, which everybody waits for. Null when none was due, or it failed. */
  maybeReconcile(reason?: string): Promise<ReconcileResult | null>;
}

export function createFollowing(
  { dataRoot }: Pick<Settings, 'dataRoot'>,
  environments: Pick<EnvironmentClient, 'read'>,
): Following {
  let lastRun = Number.NEGATIVE_INFINITY;
  let running: Promise<ReconcileResult | null> | null = null;

  const envVmsForReconcile = async () => (await readEnvironments(environments, READ_MS)).data;

  const reconcileListings: Following['reconcileListings'] = async ({ appId, reason: trigger = 'manual' } = {}) => {
    const apps = appId ? [await getApp(dataRoot, appId)].filter((app) => app !== null) : await listApps(dataRoot);
    if (apps.length === 0) return { checked: 0, changed: 0, skipped: 0, reason: 'app_not_found' };
    const before = readListings(dataRoot);
    const released = appsBeingReleased();
    const envVms = await envVmsForReconcile();
    const catalog = readCatalog(dataRoot);
    const moves = await changeListings(dataRoot, (ledger) => {
      const isBusy = ({ appId }: AppSummary) =>
        released.has(appId) || appsBeingReleased().has(appId) || hasMoved(before.get(appId), ledger.get(appId));
      return apps
        .filter((app) => !isBusy(app) && ledger.get(app.appId)?.state !== 'suspended')
        .flatMap((app) => follow(ledger, app, envVms, listingCompleteness(app, catalog)) ?? []);
    });
    for (const { appId, ...detail } of moves) {
      const target = `app:${appId}`;
      audit(dataRoot, { actor: 'system', action: 'listing.auto_follow', target, detail: { ...detail, trigger } });
    }
    lastRun = performance.now();
    const reason = envVms ? null : 'env_unreachable';
    return { checked: apps.length, changed: moves.length, skipped: apps.length - moves.length, reason };
  };

  async function runQuietly(reason: string): Promise<ReconcileResult | null> {
    try {
      return await reconcileListings({ reason });
    } catch (error) {
      console.warn(`[market] 自动跟随校准失败（不影响公开读）: ${describeError(error)}`);
      return null;
    } finally {
      running = null;
    }
  }

  return {
    envVmsForReconcile,
    reconcileListings,
    async maybeReconcile(reason = 'public_read') {
      if (performance.now() - lastRun < RECONCILE_THROTTLE_MS) return null;
      running ??= runQuietly(reason);
      return running;
    },
  };
}

/** A release that has finished meanwhile knows better than what was read before it. */
function hasMoved(before: Listing | undefined, now: Listing | undefined): boolean {
  const facts = ['currentVersion', 'state', 'releasedAt'] as const;
  return facts.some((fact) => (before?.[fact] ?? null) !== (now?.[fact] ?? null));
}

/** An online version that has moved. */
interface Move {
  appId: string;
  from?: string;
  to: string;
  reason: FollowReason;
}

/** Writes down what is decided about one app, where that is news. */
function follow(ledger: Ledger, app: AppSummary, envVms: PublicVm[] | null, completeness: number): Move | null {
  const { appId } = app;
  const listing = ledger.get(appId) ?? null;
  const current = listing?.currentVersion || null;
  const { eligible, targetVersion: to, reason } = decide(app, listing, envVms, completeness);
  const note = { lastReason: reason, lastSyncAt: new Date().toISOString() };
  if (eligible && to && to !== current) {
    const noRelease = { releasedAt: null, releasedBy: null, releaseNote: null };
    const patch: Partial<Listing> = { currentVersion: to, state: 'listed', ...note, ...noRelease };
    patchListing(ledger, appId, patch, 'system:auto_follow');
    return { appId, ...(current && { from: current }), to, reason };
  }
  const inherited = current ? null : legacyVersionOf(app);
  if (listing?.lastReason !== reason || inherited) {
    const state = inherited ? 'listed' : (listing?.state ?? 'unlisted');
    patchListing(ledger, appId, { currentVersion: inherited ?? current, state, ...note }, 'system:reconcile');
  }
  return null;
}

/**
 * Production hasn't gone back as long as one of its environments runs what is online: another one was started again
 * after a release that passed it by, or a rollback broke off and is still to be repeated.
 */
function decide(
  app: AppSummary,
  listing: Listing | null,
  envVms: PublicVm[] | null,
  completeness: number,
): AutoFollowDecision {
  const decision = decideAutoFollow({ app, listing, envVms, completeness });
  if (decision.reason !== 'prod_rollback') return decision;
  const runsOnline = ({ appId, envType, status, appVersion }: PublicVm) =>
    appId === app.appId && envType === 'prod' && status === 'running' && appVersion === listing?.currentVersion;
  const online = envVms?.find(runsOnline);
  return online ? decideAutoFollow({ app, listing, envVms: [online], completeness }) : decision;
}

function legacyVersionOf({ publishedVersion, publishedAt }: AppSummary): string | null {
  return Date.parse(publishedAt ?? '') < Date.parse(LEGACY_LISTINGS_CUTOFF) ? publishedVersion : null;
}
