import { Refusal } from '#common';
import type { PublicVm } from '#contracts/environments';
import type { VersionMeta } from '#contracts/market-apps';
import type { DeployResult, ReleaseMode, ReleaseReply, RollbackEnvRow } from '#contracts/market-releases';
import { audit } from '../../audit.ts';
import { serializeMetaWrite, updateMeta } from '../../store.ts';
import { setListing } from '../listings/ledger.ts';

/** A release or rollback on its way, which ends with `putOnline` or with a refusal. */
export interface Attempt {
  dataRoot: string;
  appId: string;
  version: string;
  meta: VersionMeta;
  /** The online version so far. */
  current: string | null;
  note: string;
  actor: string;
  rollback: boolean;
  /** These versions can't go offline meanwhile. */
  needed: Set<string>;
  gray: boolean;
  batchSize: number;
  /** These two are settled on the way. */
  mode: ReleaseMode;
  envCount: number;
}

/** A refusal that stands in the audit journal. The online version is what it was. */
export function refuse(
  attempt: Attempt,
  reason: string,
  message: string,
  result: DeployResult = { reason },
  more?: object,
): Refusal {
  record(attempt, result);
  return new Refusal(reason, message, more);
}

/** Production runs the version, so people are shown it from now on. */
export async function putOnline(attempt: Attempt, deploy: DeployResult): Promise<ReleaseReply> {
  const { dataRoot, appId, version, note, actor, mode, gray, batchSize, envCount } = attempt;
  const at = new Date().toISOString();
  const pointer = { currentVersion: version, state: 'listed', releasedAt: at, releasedBy: actor } as const;
  await setListing(dataRoot, appId, { ...pointer, releaseNote: note }, { by: `admin:${actor}` });
  await noteDeployment(dataRoot, attempt.meta, { ...deploy, mode, gray, at });
  record(attempt, deploy);
  console.log(`[market] ${attempt.rollback ? '回退' : '上线'} ${appId}@${version}（${mode}，${actor}）`);
  return {
    appId,
    version,
    releasedAt: at,
    releasedBy: actor,
    note,
    listingState: 'listed',
    mode,
    gray,
    batchSize,
    prodEnvCount: envCount,
    deploy,
  };
}

/** Kept with the version. It is online all the same where that fails. */
export async function noteDeployment(
  dataRoot: string,
  { appId, version }: VersionMeta,
  envDeploy: DeployResult & { at: string; mode?: ReleaseMode; gray?: boolean },
): Promise<void> {
  const write = () => updateMeta(dataRoot, appId, version, { envDeploy: { ...envDeploy } });
  await serializeMetaWrite(appId, version, write).catch((error) =>
    console.warn(`[market] 部署结果未能写入 ${appId}@${version} 的版本记录`, error),
  );
}

export function namesOf(envs: Pick<PublicVm, 'id' | 'name'>[]): string {
  return envs.map(({ id, name }) => name || id).join('、');
}

function record(attempt: Attempt, result: DeployResult): void {
  const { dataRoot, appId, version, current, note, actor, rollback, gray, batchSize, mode, envCount } = attempt;
  const { planId = '', failedVmId = '', envResults } = result;
  const detail = {
    from: current ?? '',
    to: version,
    rollback,
    note,
    mode,
    gray,
    envCount,
    batchSize,
    planId,
    failedVmId,
    deployOk: result.ok === true,
    deploySkipped: result.skipped === true,
    deployReason: result.reason || result.message || '',
    deployStatus: result.status ?? 0,
    ...(envResults && { envResults: envResults.map(rowText) }),
  };
  audit(dataRoot, { actor, action: 'app.release', target: `app:${appId}@${version}`, detail });
}

function rowText({ vmId, from, to, ok, compensated, compensationError }: RollbackEnvRow): string {
  const parts = [vmId, `${from ?? '-'}->${to}`, ok ? 'ok' : 'failed'];
  if (compensated) parts.push('compensated');
  if (compensationError) parts.push(`compensation_failed:${compensationError}`);
  return parts.join(':');
}
