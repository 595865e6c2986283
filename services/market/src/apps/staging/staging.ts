import { describeError, serial } from '#common';
import { createVm, deleteVm, MADE_FOR_REVIEW } from '#contracts/environments';
import type { ReviewEnvRecord } from '#contracts/market-apps';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import type { Settings } from '../../settings.ts';
import { readMeta, serializeMetaWrite, updateMeta } from '../../store.ts';
import type { Deployment } from '../release/deployment.ts';
import { findReviewEnv, reviewEnvKeep, reviewEnvNameOf } from './review-environments.ts';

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
}

const SIZE = { cpu: 1, memMB: 512, diskGB: 10 };

type Outcome = Omit<ReviewEnvRecord, 'version' | 'at'>;

export function createStaging(
  { dataRoot }: Pick<Settings, 'dataRoot'>,
  environments: EnvironmentClient,
  deployment: Pick<Deployment, 'deployToEnv'>,
): Staging {
  /** Two that begin at once would make two environments, and one that is being filled can't be removed. */
  const inTurn = <T>(appId: string, work: () => Promise<T>) => serial(`staging:${appId}`, work);

  async function ensureReviewEnv(appId: string, version: string, force: boolean): Promise<Outcome> {
    if (!environments.configured) return { ok: false, error: 'env_not_configured' };
    const meta = await readMeta(dataRoot, appId, version);
    if (!meta) return { ok: false, error: 'version_not_found' };
    const found = await findReviewEnv(environments, appId);
    if (!found.ok) return { ok: false, error: 'env_unreachable', detail: found.error };
    let envId = found.vm?.id;
    if (envId && force) {
      const fault = await remove(envId);
      if (fault) return { ok: false, envId, error: fault };
      envId = undefined;
    }
    if (!envId) {
      const made = await create(appId);
      if (!made.envId) return { ok: false, error: made.error };
      envId = made.envId;
    }
    const { ok, skipped, reason, message } = await deployment.deployToEnv(envId, appId, version, meta, MADE_FOR_REVIEW);
    if (skipped) return { ok: true, envId, skipped: reason || 'artifact_skipped' };
    return ok ? { ok, envId } : { ok: false, envId, error: reason || message || 'deploy_failed' };
  }

  async function create(appId: string): Promise<{ envId?: string; error: string }> {
    const wanted = { name: reviewEnvNameOf(appId), envType: 'staging' as const, ...SIZE, purpose: '审核环境', appId };
    const reply = await environments.change(createVm, {}, { ...wanted, createdBy: MADE_FOR_REVIEW });
    const error = reply.reason || 'create_failed';
    if (!reply.timedOut) return { envId: (reply.ok && reply.data?.id) || undefined, error };
    const found = await findReviewEnv(environments, appId); // it may have come into being all the same
    return { envId: (found.ok && found.vm?.id) || undefined, error };
  }

  /** Why an environment is still there; null once it is gone. */
  async function remove(envId: string): Promise<string | null> {
    const { ok, status, reason } = await environments.change(deleteVm, { id: envId });
    if (ok || status === 404) return null;
    return status > 0 && reason === 'env_unreachable' ? `env_delete_${status}` : reason; // it answered, but not why
  }

  async function record(appId: string, version: string, reviewEnv: ReviewEnvRecord): Promise<void> {
    await serializeMetaWrite(appId, version, () => updateMeta(dataRoot, appId, version, { reviewEnv })).catch(() => {});
  }

  async function cleanUp(appId: string, version: string): Promise<void> {
    const reviewEnv = (await readMeta(dataRoot, appId, version))?.reviewEnv;
    if (!reviewEnv?.envId || reviewEnvKeep()) return;
    const fault = await remove(reviewEnv.envId);
    const end = fault ? { cleanupError: fault } : { cleanedAt: new Date().toISOString() };
    await record(appId, version, { ...reviewEnv, ...end });
  }

  return {
    async startReviewEnvPreparation(appId, version, { force = false } = {}) {
      const at = new Date().toISOString();
      try {
        return await inTurn(appId, async () => {
          const reviewEnv = { version, at, ...(await ensureReviewEnv(appId, version, force)) };
          await record(appId, version, reviewEnv);
          return reviewEnv;
        });
      } catch (error) {
        console.warn(`[market] 审核环境准备失败（不影响送审/审核）: ${describeError(error)}`);
        return null;
      }
    },
    cleanupReviewEnv: (appId, version) =>
      inTurn(appId, () => cleanUp(appId, version)).catch((error) => {
        console.warn(`[market] 审核环境回收失败（不影响审核结果）: ${describeError(error)}`);
      }),
  };
}
