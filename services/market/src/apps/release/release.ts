/*
 * Checks a release or rollback request, gathers it into one mutable Attempt, and passes the
 * deployment's outcome to putOnline. Everything after the first two checks runs inside
 * whileReleasing. From there a request takes one of three ways: no deployment, a forward release
 * to one or several environments, or a rollback through rollBack. These adjust `mode` and
 * `envCount` on the shared attempt as they go. A failure is thrown as whatever refuse returns, so
 * putOnline is reached only with a result.
 */
import { countWithin, Refusal, textOf } from '#common';
import type { PublicVm } from '#contracts/environments';
import type { DeployResult, ReleaseReply } from '#contracts/market-releases';
import type { Settings } from '../../settings.ts';
import { compareVersion, isValidAppId, isValidVersion, readMeta, serializeMetaWrite } from '../../store.ts';
import { getListing, requireReadable } from '../listings/ledger.ts';
import { whileReleasing } from '../listings/releases-under-way.ts';
import { type Attempt, namesOf, putOnline, refuse } from './attempt.ts';
import { type Deployment, isVappMeta } from './deployment.ts';
import { rollBack } from './rollback.ts';

/**
 * Upper bound for the batch size of a gray release; countWithin gets 1 as the lower one.
 */
const MOST_AT_ONCE = 20;

interface ReleaseRequest {
  version?: unknown;
  note?: unknown;
  /** Only an exact false moves the online version alone. */
  deploy?: unknown;
  gray?: unknown;
  batchSize?: unknown;
}

/**
 * Puts a published version online, or returns to an earlier one. People see it only once production runs it; whatever
 * fails leaves the online version as it is.
 */
export async function releaseVersion(
  { settings: { dataRoot }, deployment }: { settings: Pick<Settings, 'dataRoot'>; deployment: Deployment },
  appId: string,
  request: ReleaseRequest,
  { actor, rollback }: { actor: string; rollback: boolean },
): Promise<ReleaseReply> {
  if (!isValidAppId(appId)) throw new Refusal('bad_request', 'appId 不合法');
  const version = textOf(request.version);
  if (!isValidVersion(version)) throw new Refusal('version_required', 'version 必填且形如 1.2.3');
  // The same Set goes to whileReleasing and into the attempt, and productionOf adds to it later.
  // With target 1.2.0 and environments on 1.3.0 and 1.1.0 it ends up holding three versions.
  const needed = new Set([version]);
  return whileReleasing(appId, needed, async () => {
    const attempt = await attemptOf(dataRoot, appId, version, request, { actor, rollback, needed });
    // A rollback takes the deploying way in any case, as checkRollback has already refused an
    // exact false. For a forward release, `'false'` or 0 still deploys.
    const deploys = rollback || request.deploy !== false;
    // The deployment is awaited first, so a refusal thrown on the way skips putOnline altogether.
    return putOnline(attempt, await (deploys ? deploy(attempt, deployment) : deployNothing(attempt, deployment)));
  });
}

/** Refuses what can't go online now. */
async function attemptOf(
  dataRoot: string,
  appId: string,
  version: string,
  request: ReleaseRequest,
  { actor, rollback, needed }: Pick<Attempt, 'actor' | 'rollback' | 'needed'>,
): Promise<Attempt> {
  // in its turn, for somebody may just be taking it offline
  const meta = await serializeMetaWrite(appId, version, () => readMeta(dataRoot, appId, version));
  // A version without metadata is refused just like an unpublished one; below this line `meta` is
  // there.
  if (meta?.status !== 'published') {
    const message = `${appId}@${version} 不是已发布版本；只有审核通过的 published 版本才能上线`;
    throw new Refusal('version_not_published', message);
  }
  requireReadable(dataRoot); // else production would run what nobody is shown
  // Null stands for nothing online yet. A forward release accepts that, a rollback doesn't.
  const current = getListing(dataRoot, appId)?.currentVersion || null;
  if (rollback) checkRollback(request, version, current);
  return {
    dataRoot,
    appId,
    version,
    meta,
    current,
    note: textOf(request.note),
    actor,
    rollback,
    needed,
    gray: request.gray === true && !rollback,
    batchSize: countWithin(request.batchSize, 1, MOST_AT_ONCE),
    mode: 'single',
    envCount: 0,
  };
}

function checkRollback({ deploy }: ReleaseRequest, version: string, current: string | null): void {
  if (deploy === false) throw new Refusal('deploy_required', '回退必须部署到 prod，不能只改指针');
  if (!current) throw new Refusal('no_release', '该应用还没有线上版本，不能回退');
  // Strictly earlier only: with 1.3.0 online, 1.2.9 passes, while 1.3.0 itself and 1.4.0 are
  // refused.
  if (compareVersion(version, current) < 0) return;
  throw new Refusal('not_earlier', `回退目标必须早于当前线上版本 v${current}；要上线更新版本请用发布`);
}

/** For apps that don't run in production, such as links and programs for devices. */
async function deployNothing(attempt: Attempt, deployment: Deployment): Promise<DeployResult> {
  // Set before anything can be refused, because refuse is handed the attempt.
  attempt.mode = 'pointer';
  // With no environment service configured there is nobody to ask, and the version may move
  // without a deployment. Once one is configured, a lookup without an answer refuses here too.
  const envs = deployment.configured ? await productionOf(attempt, deployment) : [];
  // One running environment is enough to refuse; stopped ones don't stand in the way.
  if (envs.some(isRunning)) {
    const message = '有运行中的 prod 环境时必须部署；只想改指针请先停掉 prod 或改用无 prod 的外链应用';
    throw refuse(attempt, 'deploy_required', message);
  }
  return { skipped: true, reason: 'deploy_false' };
}

async function deploy(attempt: Attempt, deployment: Deployment): Promise<DeployResult> {
  if (!deployment.configured) {
    const message = '应用市场未配置环境管理地址（MARKET_ENV_BASE），暂不能发布；线上指针未变';
    throw refuse(attempt, 'env_not_configured', message);
  }
  const envs = await productionOf(attempt, deployment);
  if (envs.length === 0) {
    const message = '找不到运行中的 prod 环境；请先在环境管理创建并启动 prod 环境（或用 deploy:false 只更新线上指针）';
    throw refuse(attempt, 'no_prod_env', message);
  }
  // Having no environment and having only stopped ones are refused with different codes, and the
  // second message names the stopped ones.
  const running = envs.filter(isRunning);
  if (running.length === 0)
    throw refuse(attempt, 'prod_not_running', `prod 环境未运行，无法发布：${namesOf(envs)}；线上指针未变`);
  // rollBack gets the stopped environments as well, since it has to refuse when even one of them
  // isn't running.
  if (attempt.rollback) return rollBack(attempt, envs, deployment);
  // Counts what runs, not what will be deployed to: with three running and no plan this is 3,
  // though only the first gets the version.
  attempt.envCount = running.length;
  // A gray request doesn't always lead to a plan. With a single running environment, or when
  // isVappMeta says no, it goes to deployToFirst and `mode` stays 'single'.
  const isPlan = attempt.gray && running.length > 1 && isVappMeta(attempt.meta);
  return isPlan ? deployByPlan(attempt, running, deployment) : deployToFirst(attempt, running[0]!, deployment);
}

async function productionOf(attempt: Attempt, deployment: Deployment): Promise<PublicVm[]> {
  const envs = await deployment.fetchProdEnvs(attempt.appId);
  // Null means no answer and refuses; an empty list is passed on for the caller to judge.
  if (!envs) throw refuse(attempt, 'env_unreachable', '环境服务不可达，暂不能发布；线上指针未变');
  // These are the versions that a failed rollback may have to deploy again.
  for (const { appVersion } of envs) if (appVersion) attempt.needed.add(appVersion);
  return envs;
}

async function deployByPlan(attempt: Attempt, running: PublicVm[], deployment: Deployment): Promise<DeployResult> {
  attempt.mode = 'gray';
  const { appId, version, meta, batchSize, actor } = attempt;
  const result = await deployment.callReleasePlan(appId, version, meta, running, batchSize, actor);
  if (result.ok) return result;
  const { planId = '', failedVmId = '', failedAt } = result;
  const failed = running.filter(({ id }) => id === failedVmId);
  // The place is told only if the plan names both a stage and one of the environments passed in.
  const where = failedAt && failed.length > 0 ? `（${namesOf(failed)}：失败于「${failedAt}」）` : '';
  const reason = result.message || result.error || '发布计划未成功';
  const message = `灰度发布失败：${reason}${where}；线上指针未变`;
  // `reason` comes after the spread, so it replaces the plan's own, which the message has already
  // used if it had to.
  throw refuse(attempt, 'plan_failed', message, { ...result, reason: 'plan_failed' }, { planId, failedVmId });
}

/** The others keep what they run until their owners take the new version. */
async function deployToFirst(attempt: Attempt, env: PublicVm, deployment: Deployment): Promise<DeployResult> {
  const { appId, version, meta, actor } = attempt;
  const result = await deployment.deployToEnv(env.id, appId, version, meta, actor);
  // A skipped deployment counts as done, even without `ok`.
  if (result.ok || result.skipped) return result;
  const message = `部署到 prod 失败：${result.message || result.reason || '未知错误'}；线上指针未变`;
  throw refuse(attempt, 'deploy_failed', message, result);
}

const isRunning = ({ status }: PublicVm) => status === 'running';
