/*
 * Builds two views of an app by joining its listing with what fetchProdEnvs reports about
 * production. Null from that call means that nobody could say, as opposed to an empty list. Both
 * views then show zero environments and raise a flag, while the listing's part is still filled in.
 * Neither changes anything.
 */
import type { PublicVm } from '#contracts/environments';
import type {
  AppReleaseView,
  Listing,
  ReleaseEnvRow,
  ReleaseStatusView,
  TrialVersion,
} from '#contracts/market-releases';
import { getListing } from '../listings/ledger.ts';
import type { Deployment } from './deployment.ts';

/** What is online. It answers also while nobody knows what production runs. */
export async function releaseView(dataRoot: string, appId: string, deployment: Deployment): Promise<AppReleaseView> {
  const envs = await deployment.fetchProdEnvs(appId);
  const listing = getListing(dataRoot, appId);
  const running = (envs ?? []).filter(({ status }) => status === 'running');
  const [prod] = running;
  return {
    appId,
    ...onlineOf(listing),
    note: listing?.releaseNote ?? null,
    listingState: listing?.state ?? 'unlisted',
    trial: trialOf(listing),
    prodEnvCount: running.length,
    prod: prod ? { vmId: prod.id, appVersion: prod.appVersion, status: prod.status } : null,
    prodUnavailable: envs === null,
  };
}

/**
 * Unlike releaseView, this counts stopped environments too: with two running and one stopped,
 * prodEnvCount is 3 here and 2 there.
 */
export async function releaseStatus(
  dataRoot: string,
  appId: string,
  deployment: Deployment,
): Promise<ReleaseStatusView> {
  const found = await deployment.fetchProdEnvs(appId);
  const listing = getListing(dataRoot, appId);
  const online = onlineOf(listing);
  const trial = trialOf(listing);
  const envs = (found ?? []).map((env) => rowOf(env, online.version));
  // The check for a trial version comes first, because without it an environment with no known
  // version would match a missing trial: null equals null.
  const trying = envs.filter(({ appVersion }) => trial.version && appVersion === trial.version);
  return {
    appId,
    online,
    trial,
    prodEnvCount: envs.length,
    driftCount: envs.filter(({ drift }) => drift).length,
    envs,
    trialDeployed: trying.map(({ name, envId }) => name || envId),
    ...(found === null && { envUnavailable: true }),
  };
}

function onlineOf(listing: Listing | null): ReleaseStatusView['online'] {
  const { currentVersion = null, releasedAt = null, releasedBy = null } = listing ?? {};
  return { version: currentVersion, releasedAt, releasedBy };
}

function trialOf(listing: Listing | null): TrialVersion {
  return { version: listing?.trialVersion ?? null, at: listing?.trialAt ?? null, by: listing?.trialBy ?? null };
}

/**
 * With 1.3.0 online, an environment on 1.2.0 drifts, and so does one that reports no version.
 * While nothing is online, none drifts.
 */
function rowOf(env: PublicVm, online: string | null): ReleaseEnvRow {
  return {
    envId: env.id,
    name: env.name || null,
    appVersion: env.appVersion ?? null,
    status: env.status ?? null,
    drift: Boolean(online) && env.appVersion !== online,
    deployedBy: env.deployedBy ?? null,
    deployedAt: env.deployedAt ?? null,
  };
}
