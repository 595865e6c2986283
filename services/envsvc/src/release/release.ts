import { newId, Refusal, textOf } from '#common';
import type { DeployPayload, EnvRelease, ReleaseStep } from '#contracts/environment-releases';
import type { VmRecord } from '#contracts/environments';
import { FIRST_VERSION } from '../adapters/config.ts';
import { isPackage } from '../artifact-unpack.ts';
import {
  addSnapshot,
  boot,
  isLeftOpen,
  markDeployed,
  placeCode,
  returnTo,
  settle,
  snapshotOf,
  usesContainers,
} from '../lifecycle/back-end.ts';
import { cut } from '../lifecycle/fields.ts';
import type { Parts } from '../parts.ts';
import type { Unfinished } from '../store/unfinished.ts';
import { findPackage } from '../unpack/packages.ts';
import { findBuild } from './builds.ts';
import { type StepLog, stepLog } from './steps.ts';

const MOST_RELEASES = 100_000;

/** What became of a release to one environment. */
export interface ReleaseOutcome {
  ok: boolean;
  /** The first step that failed. */
  failedAt: string | null;
  steps: ReleaseStep[];
  /** Absent when the release ended before anything was deployed. */
  rolledBack?: boolean;
  release?: EnvRelease;
  /** The point from which the release set out. */
  snapshotId?: string;
}

/**
 * Releases a version to one environment in recorded steps. When it doesn't come up or isn't healthy, the version before
 * it returns.
 */
export async function runRelease(parts: Parts, vmId: string, asked: DeployPayload): Promise<ReleaseOutcome> {
  await endUnfinished(parts, vmId);
  const vm = parts.store.take(vmId);
  const log = stepLog();
  const request = { ...asked };
  const id = newId('rel_', 4);
  const record = (outcome: Pick<EnvRelease, 'ok' | 'rolledBack'>): EnvRelease => ({
    id,
    at: new Date().toISOString(),
    vmId,
    appId: textOf(request.appId) || textOf(vm.appId) || null,
    version: textOf(request.version) || FIRST_VERSION,
    environmentId: parts.settings.environmentId,
    ...outcome,
    steps: log.steps,
    entry: outcome.ok ? entryOf(vm) : null,
  });

  const ready = await log.take('预检', () => preflight(parts, vm, request));
  const snapshot = ready && (await log.take('快照（回滚点）', () => pointOfReturn(parts, vm)));
  let rolledBack: boolean | undefined;
  if (snapshot) {
    const { snapshotId } = snapshot;
    const before = { snapshotId, codeId: vm.codeId, wasStopped: vm.status === 'stopped' };
    parts.unfinished.keep({ release: record({ ok: false, rolledBack: false }), ...before });
    const deployed = await log.take('部署', () => deploy(parts, vm, request));
    const healthy = deployed && (await log.take('健康检查', () => checkHealth(parts, vm)));
    rolledBack = !healthy && (await wayBack(parts, vm, before, log)) === 'back';
  }
  const failedAt = log.failedAt();
  const release = record({ ok: !failedAt, rolledBack: Boolean(rolledBack) });
  parts.releases.append(release);
  if (release.ok || rolledBack) parts.unfinished.forget(vmId);
  return { ok: !failedAt, failedAt, steps: log.steps, rolledBack, release, snapshotId: snapshot?.snapshotId };
}

/**
 * Brings back the version before a release that broke off, whatever answers there now, and writes down that the release
 * has failed. While nobody over there can do anything, all stays as it is.
 */
export async function endUnfinished(parts: Parts, vmId: string): Promise<void> {
  const { releases, unfinished, store, dispatch } = parts;
  const note = unfinished.all()[vmId];
  if (!note) return;
  const { release } = note;
  const [told] = await releases.newest({ match: ({ id }) => id === release.id, limit: 1, lines: MOST_RELEASES });
  if (told?.ok || told?.rolledBack) return unfinished.forget(vmId); // the end came between the two notes
  const vm = store.take(vmId);
  if (!(await dispatch.isThere(vm))) return;
  const reached = (vm.deployedAt ?? '') > release.at ? '健康检查' : '部署';
  const taken: ReleaseStep[] = told
    ? told.steps.filter(({ name }) => name !== '自动回滚')
    : [...release.steps, { name: reached, ok: false, ms: 0, error: '发布中断：服务或宿主停过' }];
  const log = stepLog(taken);
  const end = await wayBack(parts, vm, note, log);
  if (end === 'open') return;
  const rolledBack = end === 'back';
  const outcome = rolledBack ? '已回到原版本' : `原版本没能起来：${log.steps.at(-1)?.error}`;
  console.warn(`[envsvc] 环境 ${vmId} 的发布 ${release.version} 中断过，${outcome}`);
  if (!told || rolledBack) {
    releases.append({ ...release, at: new Date().toISOString(), rolledBack, steps: log.steps });
  }
  if (rolledBack) unfinished.forget(vmId);
}

/** To read the history with: a release whose way back came later stands there twice, and its last record counts. */
export function lastOfEach(): (release: EnvRelease) => boolean {
  const seen = new Set<string>();
  return ({ id }) => !seen.has(id) && Boolean(seen.add(id));
}

/** Completes the request, so that the driver gets a package that is there and is the one that was meant. */
async function preflight(parts: Parts, vm: VmRecord, request: DeployPayload) {
  const { builds, settings } = parts;
  if (request.buildId) {
    const build = await findBuild(builds, request.buildId);
    if (!build) throw new Error(`build_not_found: ${request.buildId}`);
    const { artifact, sha256, appId, version } = build;
    Object.assign(request, { artifact, sha256, appId, version });
  }
  request.appId = textOf(request.appId) || textOf(vm.appId);
  request.version = textOf(request.version) || FIRST_VERSION;
  if (!request.appId) throw new Error('appId 必填');
  const fetchedFromUrl = Boolean(textOf(request.artifactUrl));
  if (!textOf(request.artifact) && !fetchedFromUrl) throw new Error('artifact 必填（制品文件路径或 artifactUrl）');
  const { file, bytes, sha256 } = await findPackage(request, settings.data);
  if (usesContainers(parts) && vm.appVersion && !isPackage(file)) {
    throw new Refusal('bad_artifact', `制品不是应用包（.vapp）：${file}`); // the old code would run under the new number
  }
  request.artifact = file;
  return { artifact: file, bytes, sha256, fetchedFromUrl };
}

async function pointOfReturn(parts: Parts, vm: VmRecord) {
  const { id, warning } = await addSnapshot(parts, vm);
  parts.store.save(vm);
  return { snapshotId: id, warning: warning ?? null };
}

async function deploy(parts: Parts, vm: VmRecord, request: DeployPayload) {
  if (usesContainers(parts)) {
    const result = await placeCode(parts, vm, request);
    if (!result.ok) throw new Error(result.message || result.reason || 'docker 部署失败');
  }
  Object.assign(vm, { appId: request.appId, appVersion: request.version });
  markDeployed(vm, cut(request.deployedBy, 120) ?? 'direct');
  await boot(parts, vm);
  settle(parts, vm);
  return { entry: entryOf(vm), port: vm.port };
}

async function checkHealth({ dispatch }: Parts, vm: VmRecord) {
  const status = await dispatch.health(vm);
  if (!(status < 400)) throw new Error(`健康检查返回 ${status}`);
  return { status };
}

type Before = Omit<Unfinished, 'release'>;

/**
 * `back`: the version before runs again. `down`: it doesn't come up either, and nothing runs. `open`: who runs it went
 * away meanwhile.
 */
async function wayBack(parts: Parts, vm: VmRecord, before: Before, log: StepLog): Promise<'back' | 'down' | 'open'> {
  let fault: unknown;
  const back = await log.take('自动回滚', () =>
    goBack(parts, vm, before).catch((error) => {
      fault = error;
      throw error;
    }),
  );
  if (back) return 'back';
  if (await isLeftOpen(parts, vm, fault)) return 'open';
  await parts.dispatch.stopService(vm).catch(() => {});
  settle(parts, { ...parts.store.take(vm.id), status: 'stopped' });
  return 'down';
}

/** An environment that was stopped when the release came is stopped after it. */
async function goBack(parts: Parts, vm: VmRecord, { snapshotId, codeId, wasStopped }: Before) {
  const status = wasStopped ? 'stopped' : vm.status;
  const snapshot = snapshotOf(vm, snapshotId);
  if (!snapshot) throw new Error('no_snapshot');
  if (snapshot.dir || !usesContainers(parts)) await returnTo(parts, vm, snapshot);
  else {
    // Nothing could be put by. What the release replaced is still beside it.
    Object.assign(vm, { appVersion: snapshot.appVersion, appId: snapshot.appId || vm.appId, codeId });
    await boot(parts, vm);
  }
  if (status !== vm.status) await parts.dispatch.stopService(vm);
  vm.status = status;
  settle(parts, vm);
  return { restored: snapshot.id, appVersion: vm.appVersion };
}

export function entryOf({ port }: VmRecord): string {
  return `http://127.0.0.1:${port}/`;
}
