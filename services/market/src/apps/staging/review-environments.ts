import { asList } from '#common';
import { type EnvRelease, listReleases } from '#contracts/environment-releases';
import { changeVm, type HostView, listHosts, MADE_FOR_REVIEW, type PublicVm } from '#contracts/environments';
import type { ReviewEnvRecord } from '#contracts/market-apps';
import { readEnvironments } from '../../environment-service/all-environments.ts';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import type { Settings } from '../../settings.ts';

/** Reviewers try a version out in an environment of its app's own, which is known by its name. */
export const reviewEnvNameOf = (appId: string) => `review-${appId}`;

/** Whether these environments outlive the decision. An operator may change it at any time. */
export const reviewEnvKeep = () => process.env.MARKET_REVIEW_ENV_KEEP === '1';

/** Where reviewers look at them. */
export const reviewConsoleUrl = ({ publicBase }: Pick<Settings, 'publicBase'>) => `${publicBase}/env/admin/#/env`;

const FIND_MS = 5000;
const STATUS_MS = 3000;
const MOST_RELEASES = 200;

/** The review environment of an app, null when there is none, or why nobody knows. */
export async function findReviewEnv(
  environments: EnvironmentClient,
  appId: string,
): Promise<{ ok: true; vm: PublicVm | null } | { ok: false; error: string }> {
  const { data: vms, reason } = await readEnvironments(environments, FIND_MS);
  if (!vms) return { ok: false, error: reason };
  const isIt = ({ name, createdBy }: PublicVm) => name === reviewEnvNameOf(appId) && !isRequested(createdBy);
  return { ok: true, vm: vms.find(isIt) ?? null };
}

/** Whether those are there who run the review environment of an app, or are to make one. */
export async function isReviewEnvServed(environments: EnvironmentClient, appId: string): Promise<boolean> {
  const found = await findReviewEnv(environments, appId);
  const { data } = await environments.read(listHosts, {}, null, FIND_MS);
  if (!found.ok || !data) return false;
  return asList<HostView>(data.hosts).every(
    ({ id, online, adapter }) => adapter?.available !== false && (online || id !== found.vm?.hostId),
  );
}

/**
 * The review environment of an app when a version runs in it already. The environment service finishes what it has
 * begun, whoever has left meanwhile; a change has to wait for that, so this asks for one that changes nothing.
 */
export async function findReady(
  environments: EnvironmentClient,
  appId: string,
  version: string,
): Promise<string | null> {
  const found = await findReviewEnv(environments, appId);
  if (!found.ok || !found.vm) return null;
  const { id } = found.vm;
  const { data: vm } = await environments.change(changeVm, { id }, { createdBy: MADE_FOR_REVIEW });
  const { data } = await environments.read(listReleases, {}, { limit: MOST_RELEASES }, FIND_MS);
  const last = asList<EnvRelease>(data?.releases).find(({ vmId }) => vmId === id);
  const isReady = vm?.status === 'running' && vm.appVersion === version && last?.version === version && last.ok;
  return isReady ? id : null;
}

type Recorded = Pick<ReviewEnvRecord, 'envId'> | null | undefined;

/** The environment of a version's review as it is now; null when it is gone or can't be asked. */
export async function reviewEnvNow(environments: EnvironmentClient, recorded: Recorded): Promise<PublicVm | null> {
  if (!recorded?.envId) return null;
  const { data: vms } = await readEnvironments(environments, STATUS_MS);
  return vms?.find(({ id }) => id === recorded.envId) ?? null;
}

export async function reviewEnvStatusOf(
  environments: EnvironmentClient,
  recorded: Recorded,
): Promise<PublicVm['status'] | null> {
  return (await reviewEnvNow(environments, recorded))?.status || null;
}

/** A developer may have asked for an environment of the same name: theirs must not be taken, and deleted, as this one. */
const isRequested = (createdBy: string | null) => Boolean(createdBy?.startsWith('env-request:'));
