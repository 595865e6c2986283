import { describeError } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import type { DeployResult } from '#contracts/market-releases';
import type { Settings } from '../../settings.ts';
import type { Following } from '../listings/reconcile.ts';
import { noteDeployment } from './attempt.ts';
import { type Deployment, skipReasonOf } from './deployment.ts';

interface Needed {
  settings: Pick<Settings, 'dataRoot' | 'env'>;
  deployment: Deployment;
  following: Following;
}

/**
 * What an approval deploys: nothing, for going online is an act of its own. Only where the market is set to
 * `MARKET_ENV_AUTO_RELEASE` does the version go into the one environment that the settings name. Never fails.
 */
export async function afterApproval(parts: Needed, meta: VersionMeta): Promise<DeployResult> {
  const { settings, following } = parts;
  if (!settings.env.autoRelease) return { skipped: true, reason: 'explicit_release_required' };
  const result = await maybeDeploy(parts, meta);
  if (result.reason !== 'env_not_configured')
    await noteDeployment(settings.dataRoot, meta, { ...result, at: new Date().toISOString() });
  await following.reconcileListings({ appId: meta.appId, reason: 'review_approved' }).catch((error) => {
    console.warn(`[market] 审核后自动跟随校准失败（不影响审核结果）: ${describeError(error)}`);
  });
  return result;
}

async function maybeDeploy({ settings: { env }, deployment }: Needed, meta: VersionMeta): Promise<DeployResult> {
  const reason = skipReasonOf(meta) ?? (env.base && env.vm ? null : 'env_not_configured');
  if (reason) return { skipped: true, reason };
  const { vmId, ...result } = await deployment.deployToEnv(env.vm, meta.appId, meta.version, meta);
  return result;
}
