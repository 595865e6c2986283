/*
 * Puts a submitted version into the one review environment of its app, removes that environment
 * after the decision, and makes up for either when it was interrupted. Work for one app runs one
 * piece at a time, through `inTurn`. Each attempt becomes an outcome in the version's own record,
 * and `owedTo` reads from those records what is still to be done, so nothing needs to be
 * remembered in memory across a restart. Errors end in a record or a warning and don't reach the
 * caller.
 */
import { describeError, recordsIn, serial, textOf } from '#common';
import { createVm, deleteVm, MADE_FOR_REVIEW } from '#contracts/environments';
import type { ReviewEnvRecord, VersionMeta } from '#contracts/market-apps';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import type { Settings } from '../../settings.ts';
import { readMeta, serializeMetaWrite, updateMeta } from '../../store.ts';
import type { Deployment } from '../release/deployment.ts';
import { owedTo } from './owed.ts';
import { findReady, findReviewEnv, isReviewEnvServed, reviewEnvKeep, reviewEnvNameOf } from './review-environments.ts';

/** The environment of each app in which reviewers try its versions out. Nothing here ever holds up a review. */
export interface Staging {
  /** Brings a version there, with `force` into a new one. Never fails; gives null when it broke off. */
  startReviewEnvPreparation(
    appId: string,
    version: string,
    options?: { force?: boolean },
  ): Promise<ReviewEnvRecord | null>;
  /** Removes it after the decision. Never fails. */
  cleanupReviewEnv(appId: string, version: string): Promise<void>;
  /** Does what is still owed to an app's reviews. False while whoever runs environments is away. Never fails. */
  catchUp(appId: string): Promise<boolean>;
}

const SIZE = { cpu: 1, memMB: 512, diskGB: 10 };

type Outcome = Omit<ReviewEnvRecord, 'version' | 'at'>;

/** With these nobody has looked at the version yet. */
const AWAY = ['env_unreachable', 'driver_unavailable'];

/**
 * `brokenOff: 1` marks a try that may be repeated; any other error is final until someone starts a
 * preparation again. `more` comes last so that it can override this.
 */
function failure(error: string, more: Partial<Outcome> = {}): Outcome {
  return { ok: false, error, ...(AWAY.includes(error) && { brokenOff: 1 }), ...more };
}

/**
 * Zero, since no try was made: the version remains owed, and waiting for the service uses up none
 * of its tries.
 */
const NOBODY_THERE = failure('env_unreachable', { brokenOff: 0 });

export function createStaging(
  { dataRoot }: Pick<Settings, 'dataRoot'>,
  environments: EnvironmentClient,
  deployment: Pick<Deployment, 'deployToEnv'>,
): Staging {
  /** Two that begin at once would make two environments, and one that is being filled can't be removed. */
  const inTurn = <T>(appId: string, work: () => Promise<T>) => serial(`staging:${appId}`, work);

  async function ensureReviewEnv(appId: string, version: string, force: boolean): Promise<Outcome> {
    if (!environments.configured) return failure('env_not_configured');
    const meta = await readMeta(dataRoot, appId, version);
    if (!meta) return failure('version_not_found');
    const found = await findReviewEnv(environments, appId);
    // Whatever the reason, the lookup failed before anything was changed, so it counts as broken
    // off and the reason itself goes into `detail`.
    if (!found.ok) return failure('env_unreachable', { detail: found.error });
    let envId = found.vm?.id;
    // The old one must be gone before another of the same name is made. If it can't be removed,
    // its id stays in the outcome, so that a later removal still finds it.
    if (envId && force) {
      const fault = await remove(envId);
      if (fault) return failure(fault, { envId });
      envId = undefined;
    }
    if (!envId) {
      const made = await create(appId);
      if (!made.envId) return failure(made.error);
      envId = made.envId;
    }
    const result = await deployment.deployToEnv(envId, appId, version, meta, MADE_FOR_REVIEW);
    const { ok, skipped, reason, message, steps } = result;
    // Tested before `ok`: the environment stands but has nothing to run, and reviewers are told
    // why.
    if (skipped) return { ok: true, envId, skipped: reason || 'artifact_skipped' };
    if (ok) return { ok, envId };
    // A host lost on the way says nothing about the version, so this failure too may be tried
    // again. Only the start of a step's error counts: `agent_offline: x` matches, `no
    // agent_offline` doesn't.
    const lostItsHost = recordsIn(steps).some(({ error }) => /^agent_(offline|restarted)\b/.test(textOf(error)));
    return failure(reason || message || 'deploy_failed', { envId, ...(lostItsHost && { brokenOff: 1 }) });
  }

  async function create(appId: string): Promise<{ envId?: string; error: string }> {
    const wanted = { name: reviewEnvNameOf(appId), envType: 'staging' as const, ...SIZE, purpose: '审核环境', appId };
    const reply = await environments.change(createVm, {}, { ...wanted, createdBy: MADE_FOR_REVIEW });
    const error = reply.reason || 'create_failed';
    // A timeout leaves open whether the environment was made. Taking that for a failure would
    // leave one behind that no record names, so it is looked up by name.
    if (!reply.timedOut) return { envId: (reply.ok && reply.data?.id) || undefined, error };
    const found = await findReviewEnv(environments, appId); // it may have come into being all the same
    return { envId: (found.ok && found.vm?.id) || undefined, error };
  }

  /** Why an environment is still there; null once it is gone. */
  async function remove(envId: string): Promise<string | null> {
    const { ok, status, reason } = await environments.change(deleteVm, { id: envId });
    // One that is gone already is as good as removed, which makes it harmless to repeat a removal.
    if (ok || status === 404) return null;
    // A 502 with that reason becomes `env_delete_502`, which isn't in `AWAY`, so a forced
    // preparation that fails on it is not repeated by itself.
    return status > 0 && reason === 'env_unreachable' ? `env_delete_${status}` : reason; // it answered, but not why
  }

  /** `timesBefore`: how often that has broken off. */
  async function prepare(appId: string, version: string, at: string, { force = false, timesBefore = 0 } = {}) {
    const outcome = await ensureReviewEnv(appId, version, force);
    // With four earlier tries the fresh 1 becomes 5, where `owedTo` gives up. An outcome without
    // `brokenOff` drops the count.
    if (outcome.brokenOff) outcome.brokenOff += timesBefore;
    const reviewEnv = { version, at, ...outcome };
    await record(appId, version, reviewEnv);
    return reviewEnv;
  }

  async function record(appId: string, version: string, reviewEnv: ReviewEnvRecord): Promise<void> {
    // A failed write is swallowed, so the caller still gets the outcome; the record then stays as
    // it was.
    await serializeMetaWrite(appId, version, () => updateMeta(dataRoot, appId, version, { reviewEnv })).catch(() => {});
  }

  async function cleanUp(appId: string, version: string): Promise<void> {
    // Read only when its turn has come, because a preparation ahead of it may just have written
    // the id.
    const reviewEnv = (await readMeta(dataRoot, appId, version))?.reviewEnv;
    if (!reviewEnv?.envId || reviewEnvKeep()) return;
    const fault = await remove(reviewEnv.envId);
    // Either field takes the version off the list in `owedTo`, so a removal that failed is not
    // tried again from there.
    const end = fault ? { cleanupError: fault } : { cleanedAt: new Date().toISOString() };
    await record(appId, version, { ...reviewEnv, ...end });
  }

  async function catchUp(appId: string): Promise<boolean> {
    const { toPrepare, toRemove } = owedTo(dataRoot, appId);
    if (!toPrepare && toRemove.length === 0) return true;
    // An unconfigured service counts as possible: the attempt then ends at once with
    // `env_not_configured` on record, instead of staying owed forever.
    const isPossible = !environments.configured || (await isReviewEnvServed(environments, appId));
    if (toPrepare) await prepareAgain(toPrepare, isPossible);
    else if (isPossible) for (const { version } of toRemove) await cleanUp(appId, version);
    return isPossible;
  }

  async function prepareAgain({ appId, version, reviewEnv }: VersionMeta, isPossible: boolean): Promise<void> {
    const at = new Date().toISOString();
    const timesBefore = reviewEnv?.brokenOff;
    if (!isPossible) {
      // reviewers would be shown the environment of an earlier version
      if (timesBefore === undefined) await record(appId, version, { version, at, ...NOBODY_THERE });
      return;
    }
    // An earlier process may have finished the deployment and ended before writing it down. Then
    // the record is all that is missing, and nothing is deployed twice.
    const envId = await findReady(environments, appId, version);
    if (envId) await record(appId, version, { version, at, ok: true, envId });
    const { ok } = envId ? { ok: true } : await prepare(appId, version, at, { timesBefore });
    console.log(`[market] 补建审核环境 ${appId}@${version}：${ok ? '已就绪' : '未成功'}`);
  }

  // Each of these takes the app's turn once; the functions above call one another directly, as
  // they already run within it.
  return {
    async startReviewEnvPreparation(appId, version, options) {
      // Taken before the wait for a turn, so it tells when the preparation was asked for.
      const at = new Date().toISOString();
      try {
        return await inTurn(appId, () => prepare(appId, version, at, options));
      } catch (error) {
        console.warn(`[market] 审核环境准备失败（不影响送审/审核）: ${describeError(error)}`);
        return null;
      }
    },
    cleanupReviewEnv: (appId, version) =>
      inTurn(appId, () => cleanUp(appId, version)).catch((error) => {
        console.warn(`[market] 审核环境回收失败（不影响审核结果）: ${describeError(error)}`);
      }),
    catchUp: (appId) =>
      inTurn(appId, () => catchUp(appId)).catch((error) => {
        console.warn(`[market] 审核环境补建失败（不影响送审/审核）: ${describeError(error)}`);
        return false;
      }),
  };
}
