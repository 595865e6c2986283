/*
 * Carries out a deployment as a chain of steps: precheck, snapshot, deploy, then polling until the
 * environment runs. `runStep` wraps each one, keeps its state, duration and evidence in the shared
 * `DeployState`, and redraws. The first step that throws ends the chain, and `afterFailure`
 * decides whether a rollback follows. One abort signal goes through all requests and pauses, so
 * that a single call stops the run wherever it is.
 */
import { myEnvironment, workOnEnvironment } from '../../data/apps/environments.ts';
import { httpError, noticeSignedOut } from '../faults.ts';
import { isProdEnv, state } from '../state.ts';
import { type DeployState, type DeployStep, nothingRun, type StepKey } from './deploy-state.ts';

/**
 * With the pause below, the polling lasts at least 15 × 900 ms = 13.5 seconds, plus the time of
 * the requests.
 */
const TRIES = 15;
const PAUSE_MS = 900;
const PRECHECK_MS = 180;
/**
 * More than a text: `afterFailure` compares the error's message with it to tell a hidden page from
 * a real failure.
 */
const HIDDEN = '页面已隐藏，运行状态轮询已停止；回到页面后可重试';
const STOPPED = '轮询已停止';

/** What the user is told at the end beside the reason in the step itself. */
const STOPPED_RUN = '部署轮询已停止（页面隐藏或手动停止）；回到页面后可重试。';

/** Why a version can't go there; empty when it can. */
export function precheckDeploy({ env, appId, version }: DeployState): string {
  if (!env.envId) return '环境不存在';
  if (isProdEnv(env)) return 'prod 需在环境管理员后台发布';
  if (!state.canWrite) return '当前账号只读，不能部署';
  if (!appId.trim()) return '请选择绑定应用（appId）';
  return version.trim() ? '' : '请选择或填写版本';
}

/**
 * Brings a version into its environment: a snapshot first, and back to that when the version doesn't come up. Ends when
 * it is stopped, and then leaves everything as it is.
 */
export async function runDeploy(deploy: DeployState, update: () => void): Promise<void> {
  const { appId, version } = deploy;
  const abort = new AbortController();
  // Clears what an earlier run left. `abort` is set before the first `await`, so the dialog counts
  // the run as going on at once.
  Object.assign(deploy, nothingRun(), { abort });
  const { signal } = abort;
  const step = (key: StepKey, work: () => Promise<string>) => runStep(deploy, key, signal, work, update);
  try {
    await step('precheck', async () => {
      await sleep(PRECHECK_MS, signal);
      // Checked again although the dialog has done so, as the rights in `state` may have changed
      // since.
      const fault = precheckDeploy(deploy);
      if (fault) throw new Error(fault);
      return `环境 ${deploy.env.envId} · ${appId}@${version}`;
    });
    await step('snapshot', () => takeSnapshot(deploy, signal));
    await step('deploy', () => putVersion(deploy, signal));
    await step('health', () => waitEnvRunning(deploy, signal));
    Object.assign(stepOf(deploy, 'rollback'), { state: 'skip', evidence: '运行状态正常，无需回滚' });
    Object.assign(deploy, { outcome: 'done', message: `部署成功：${appId}@${version}` });
  } catch (fault) {
    deploy.outcome = 'failed';
    // Awaited before `finally` clears `abort`, so the rollback still belongs to the run: it can be
    // stopped, and no second run starts meanwhile.
    await afterFailure(deploy, fault as Error, signal, update);
  } finally {
    deploy.abort = undefined;
    update();
  }
}

/** Says what failed, and goes back where something has changed. */
async function afterFailure(
  deploy: DeployState,
  { message: text }: Error,
  signal: AbortSignal,
  update: () => void,
): Promise<void> {
  // There is one, because `runStep` marks a step as bad before it throws on. It is looked up
  // before the rollback, which may turn bad too.
  const { name, key } = deploy.steps.find(({ state }) => state === 'bad')!;
  const isHidden = text === HIDDEN;
  // A failed precheck or snapshot has put no new version there, so nothing is undone. A failed
  // deploy goes back only with a snapshot id; a failed health step goes back even without one.
  // After a stop or on a hidden page everything stays as it is.
  const goesBack = !signal.aborted && !isHidden && (key === 'health' || (key === 'deploy' && deploy.snapshotId !== ''));
  if (signal.aborted) deploy.message = STOPPED_RUN;
  else if (isHidden) deploy.message = HIDDEN;
  else deploy.message = key === 'health' ? '运行状态确认失败，正在自动回滚…' : `${name}失败：${text}`;
  if (!goesBack) return;
  // The message set above shows while this runs, since `runStep` redraws at its start. If the
  // rollback of a failed deploy fails as well, that first message stays.
  const isBack = await autoRollback(deploy, signal, update);
  if (key === 'health') {
    const now = isBack ? '已自动回滚到发布前快照。' : '自动回滚没有成功，请检查环境后手动回滚。';
    deploy.message = `运行状态确认失败，${now}`;
  } else if (isBack) deploy.message = `部署失败，已自动回滚到发布前快照：${text}`;
}

/** Runs a step; it fails by throwing, and what it gives is the evidence that it went well. */
async function runStep(
  deploy: DeployState,
  key: StepKey,
  signal: AbortSignal,
  work: () => Promise<string>,
  update: () => void,
): Promise<void> {
  const step = stepOf(deploy, key);
  Object.assign(step, { state: 'active', startedAt: Date.now() });
  update();
  try {
    const evidence = await work();
    Object.assign(step, { state: 'ok', evidence });
  } catch (fault) {
    // A stopped request fails with the browser's own error text, which gives way to a plain one
    // here. The rollback keeps its own error.
    const error = signal.aborted && key !== 'rollback' ? STOPPED : (fault as Error).message || '未知错误';
    Object.assign(step, { state: 'bad', error });
    // Thrown on so that the steps after this one don't start; they stay at `wait`.
    throw fault;
  } finally {
    step.ms = Date.now() - step.startedAt;
    update();
  }
}

const stepOf = ({ steps }: DeployState, key: StepKey): DeployStep => steps.find((step) => step.key === key)!;

async function takeSnapshot(deploy: DeployState, signal: AbortSignal): Promise<string> {
  const { env, appId, version } = deploy;
  const note = `部署 ${appId}@${version} 前自动快照`;
  const reply = await workOnEnvironment(env.envId, 'snapshot', { note }, signal);
  noticeSignedOut(reply);
  if (!reply.ok) throw new Error(httpError(reply));
  // Without an id the step still counts as done, but a failed deploy is then not rolled back.
  deploy.snapshotId = reply.data.env?.snapshot?.id ?? '';
  return deploy.snapshotId ? `快照 ${deploy.snapshotId}` : '已记录回滚点';
}

async function putVersion({ env, appId, version }: DeployState, signal: AbortSignal): Promise<string> {
  const reply = await workOnEnvironment(env.envId, 'deploy', { appId, version }, signal);
  noticeSignedOut(reply);
  if (!reply.ok) throw new Error(httpError(reply));
  const port = reply.data.env?.vm?.port;
  return port ? `已启动 · 端口 ${port}` : '部署请求已接受';
}

async function waitEnvRunning({ env }: DeployState, signal: AbortSignal): Promise<string> {
  const start = Date.now();
  let last = '';
  for (let tries = 0; tries < TRIES; tries++) {
    signal.throwIfAborted();
    // Looked at before each request; a page hidden during a request or a pause is noticed at the
    // next turn.
    if (document.hidden) throw new Error(HIDDEN);
    const reply = await myEnvironment(env.envId, { signal });
    noticeSignedOut(reply);
    const status = reply.data?.env.status;
    if (status === 'running') return `环境运行中 · ${Date.now() - start} ms（市场无 scoped 健康检查，按环境状态判定）`;
    // A failed read doesn't end the waiting. It uses up one try, and the last such text ends up in
    // the timeout's message.
    last = reply.ok ? `环境状态：${status || '未知'}` : `读取环境状态失败：${httpError(reply)}`;
    await sleep(PAUSE_MS, signal);
  }
  throw new Error(`等待环境运行超时（${TRIES} 次 × ${PAUSE_MS}ms）：${last}`);
}

/** Whether the environment is back where it was. */
async function autoRollback(deploy: DeployState, signal: AbortSignal, update: () => void): Promise<boolean> {
  const { env, snapshotId } = deploy;
  const goBack = async () => {
    // Without a known id the request names no snapshot.
    const reply = await workOnEnvironment(env.envId, 'rollback', snapshotId ? { snapshotId } : {}, signal);
    if (!reply.ok) throw new Error(`自动回滚失败：${httpError(reply)}`);
    const { appVersion, id } = reply.data.env?.restored ?? {};
    return `已回滚到 ${appVersion || id || snapshotId || '上一快照'}`;
  };
  // Turns success and failure into true and false, so a failed rollback never throws out of
  // `afterFailure`.
  return runStep(deploy, 'rollback', signal, goBack, update).then(
    () => true,
    () => false,
  );
}

function sleep(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    // Ends the pause at once with the signal's reason, and drops the timer that is no longer
    // needed.
    const stop = () => {
      clearTimeout(timer);
      reject(signal.reason);
    };
    const timer = setTimeout(() => {
      // `once` removes the listener only when it fires. Without this line, every pause of the
      // polling would leave one more on the signal that the whole run shares.
      signal.removeEventListener('abort', stop);
      resolve();
    }, ms);
    signal.addEventListener('abort', stop, { once: true });
  });
}
