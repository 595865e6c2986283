import type { PublicVm } from '#contracts/environments';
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

export const FIND_MS = 5000;
const STATUS_MS = 3000;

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
