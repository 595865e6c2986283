/*
 * Deploys an earlier version to the environments one after another and stops deploying at the
 * first failure. Each environment gets a row that keeps what it ran before and how the deployment
 * went. After a failure, undo walks the same rows, has bringBack redeploy the old versions and
 * writes the outcome into them. The caller gets the rows either way, in the result or in the
 * thrown refusal.
 */
import type { PublicVm } from '#contracts/environments';
import type { DeployResult, RollbackEnvRow } from '#contracts/market-releases';
import { readMeta } from '../../store.ts';
import { type Attempt, namesOf, refuse } from './attempt.ts';
import type { Deployment } from './deployment.ts';

/** Puts an earlier version into every production environment, or leaves all of them as they were. */
export async function rollBack(attempt: Attempt, envs: PublicVm[], deployment: Deployment): Promise<DeployResult> {
  attempt.mode = 'rollback';
  attempt.envCount = envs.length;
  // Checked for the whole list before the first deployment, so a stopped environment can't leave
  // the others half changed.
  const stopped = envs.filter(({ status }) => status !== 'running');
  if (stopped.length > 0) {
    const message = `prod 环境未全部运行，无法回退：${namesOf(stopped)}；线上指针未变`;
    throw refuse(attempt, 'prod_not_running', message);
  }

  const { appId, version, meta, actor } = attempt;
  const rows: RollbackEnvRow[] = [];
  let failure: DeployResult | null = null;
  for (const { id, name, appVersion } of envs) {
    const row = { vmId: id, envId: id, name: name || null, from: appVersion || null, to: version };
    // Environments after the failed one are recorded but not touched. Take A, B and C going from
    // 1.3.0 to 1.2.0 with B failing: C gets `attempted: false`, A is put back to 1.3.0, and only A
    // ends with `compensated: true`.
    if (failure) {
      rows.push({ ...row, ok: false, attempted: false });
      continue;
    }
    const result = await deployment.deployToEnv(id, appId, version, meta, actor);
    if (result.skipped) rows.push({ ...row, ok: true, skipped: true, skippedReason: result.reason });
    else if (result.ok) rows.push({ ...row, ok: true });
    else {
      failure = result;
      rows.push({ ...row, ok: false, error: result.message || result.reason || 'deploy_failed' });
    }
  }
  // undo returns the refusal instead of throwing it, hence the throw here.
  if (failure) throw await undo(attempt, rows, failure, deployment);
  // The cast relies on the caller: deploy refuses an empty list before it calls rollBack.
  const [first] = rows as [RollbackEnvRow];
  if (rows.length === 1) return { ...first, envResults: rows };
  // One real deployment makes this false; it is true only if no environment needed the version.
  const skipped = rows.every((row) => row.skipped);
  return { ok: true, vmIds: rows.map(({ vmId }) => vmId), envResults: rows, skipped };
}

/** Brings the environments back that had taken the version before another one failed. */
async function undo(attempt: Attempt, rows: RollbackEnvRow[], failure: DeployResult, deployment: Deployment) {
  for (const row of rows) {
    const error = row.ok ? await bringBack(attempt, row, deployment) : null;
    // A skipped row counts as compensated without a deployment. The failed and the untouched rows
    // get false, but no compensationError, so the message doesn't list them.
    row.compensated = row.ok && !error;
    if (error) row.compensationError = error;
  }
  const left = rows
    .filter(({ compensationError }) => compensationError)
    .map(({ name, envId, compensationError }) => `${name || envId}（${compensationError}）`);
  const rest = left.length > 0 ? `；补偿未全部成功：${left.join('、')}` : '';
  const message = `回退部署到 prod 失败：${failure.message || failure.reason || '未知错误'}${rest}；线上指针未变`;
  // Exactly one row has an `error`: the failing one is given a fallback text, and untouched rows
  // carry none.
  const failedEnvId = rows.find(({ error }) => error)!.envId;
  const result = { ...failure, reason: 'rollback_partial', failedVmId: failedEnvId, envResults: rows };
  return refuse(attempt, 'rollback_partial', message, result, { failedEnvId, envs: rows });
}

/** Gives why an environment still runs the version that was to leave it; null when it doesn't. */
async function bringBack(
  { dataRoot, appId, actor }: Attempt,
  { vmId, from, skipped }: RollbackEnvRow,
  deployment: Deployment,
): Promise<string | null> {
  // Nothing was deployed there, so there is nothing to take back.
  if (skipped) return null;
  if (!from) return 'original_version_unknown';
  const meta = await readMeta(dataRoot, appId, from);
  if (!meta) return `original_version_missing:${from}`;
  const result = await deployment.deployToEnv(vmId, appId, from, meta, actor);
  return result.ok || result.skipped ? null : result.message || result.reason || 'compensation_failed';
}
