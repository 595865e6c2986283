import { newId, textOf } from '#common';
import type { DeployPayload, EnvRelease, ReleaseStep } from '#contracts/environment-releases';
import type { VmRecord } from '#contracts/environments';
import { FIRST_VERSION } from '../adapters/config.ts';
import { addSnapshot, boot, markDeployed, returnTo, settle, usesContainers } from '../lifecycle/back-end.ts';
import { cut } from '../lifecycle/fields.ts';
import type { Parts } from '../parts.ts';
import { findBuild } from './builds.ts';
import { findPackage } from './packages.ts';
import { stepLog } from './steps.ts';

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
  const vm = parts.store.take(vmId);
  const log = stepLog();
  const request = { ...asked };
  const ready = await log.take('预检', () => preflight(parts, vm, request));
  const snapshot = ready && (await log.take('快照（回滚点）', () => pointOfReturn(parts, vm)));
  let rolledBack: boolean | undefined;
  if (snapshot) {
    const deployed = await log.take('部署', () => deploy(parts, vm, request));
    const healthy = deployed && (await log.take('健康检查', () => checkHealth(parts, vm)));
    rolledBack = !healthy && (await log.take('自动回滚', () => goBack(parts, vm))) !== null;
  }
  const failedAt = log.failedAt();
  const release: EnvRelease = {
    id: newId('rel_', 4),
    at: new Date().toISOString(),
    vmId,
    appId: textOf(request.appId) || textOf(vm.appId) || null,
    version: textOf(request.version) || FIRST_VERSION,
    environmentId: parts.settings.environmentId,
    ok: !failedAt,
    rolledBack: Boolean(rolledBack),
    steps: log.steps,
    entry: failedAt ? null : entryOf(vm),
  };
  parts.releases.append(release);
  return { ok: !failedAt, failedAt, steps: log.steps, rolledBack, release, snapshotId: snapshot?.snapshotId };
}

/** Completes the request, so that the driver gets a package that is there and is the one that was meant. */
async function preflight({ builds, settings }: Parts, vm: VmRecord, request: DeployPayload) {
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
    const result = await parts.dispatch.deploy(vm, request);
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

/** An environment that was stopped when the release came is stopped after it. */
async function goBack(parts: Parts, vm: VmRecord) {
  const { status } = vm;
  const snapshot = vm.snapshots.at(-1)!; // the release has just taken it
  await returnTo(parts, vm, snapshot);
  if (status !== vm.status) await parts.dispatch.stopService(vm);
  vm.status = status;
  settle(parts, vm);
  return { restored: snapshot.id, appVersion: vm.appVersion };
}

export function entryOf({ port }: VmRecord): string {
  return `http://127.0.0.1:${port}/`;
}
