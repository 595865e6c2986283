/*
 * Carries out the changes that are asked of an existing environment, from start and stop to deploy
 * and rollback. Each takes the record from the store, has the driver act through the helpers of
 * the back end, and writes to the store once that has gone well. A change of what runs ends in
 * settle, which keeps the record and its started mark in step. Where a deploy or rollback fails
 * halfway, undo goes back to the record as last saved.
 */
import { describeError, Refusal, textOf } from '#common';
import type { Deployed } from '#contracts/environment-agents';
import type { DeployPayload } from '#contracts/environment-releases';
import type { VmRecord, VmSnapshot } from '#contracts/environments';
import { FIRST_VERSION } from '../adapters/config.ts';
import type { Parts } from '../parts.ts';
import { findPackage } from '../unpack/packages.ts';
import {
  addSnapshot,
  begin,
  boot,
  markDeployed,
  placeCode,
  returnTo,
  settle,
  snapshotOf,
  undo,
  usesContainers,
} from './back-end.ts';
import { requireDriver } from './create.ts';
import { cut } from './fields.ts';

export async function startVm(parts: Parts, id: string): Promise<VmRecord> {
  const vm = parts.store.take(id);
  requireDriver(parts);
  // Neither version is known to run here, so a plain start is refused until a deploy or rollback
  // has succeeded and cleared the note.
  if (parts.unfinished.all()[id]) {
    throw new Refusal('start_failed', '启动失败：上一次发布没有做完，它之前的版本也没能起来，请重新发布或回滚到快照');
  }
  await boot(parts, vm).catch((error) => {
    throw new Refusal('start_failed', `启动失败：${describeError(error)}`);
  });
  settle(parts, vm);
  return vm;
}

export async function stopVm(parts: Parts, id: string): Promise<VmRecord> {
  const vm = parts.store.take(id);
  // Comes before the driver is called: the probe of the store throws on a full disk while the app
  // still runs.
  if (vm.status === 'running') begin(parts, id);
  const stopped = parts.dispatch.stopService(vm);
  // With containers a failed stop throws here, so the record goes on saying running. Otherwise the
  // stop goes on in the background, and its failure is swallowed so that it isn't an unhandled
  // rejection.
  if (usesContainers(parts)) await stopped;
  else stopped.catch(() => {}); // the next start waits for its end
  vm.status = 'stopped';
  settle(parts, vm);
  return vm;
}

/** An environment whose host can't be reached is deleted all the same. */
export async function deleteVm({ store, dispatch, started, unfinished }: Parts, id: string): Promise<void> {
  const vm = store.take(id);
  // Stop comes before remove, and a failure of the first doesn't keep the second from being tried.
  // Both are called detached from dispatch, so neither may rely on this.
  for (const clear of [dispatch.stopService, dispatch.remove]) {
    await clear(vm).catch((error) => {
      console.warn(`[envsvc] 环境 ${id} 在宿主上没有清理完：${describeError(error)}`);
    });
  }
  store.remove(id);
  started.forget(id);
  unfinished.forget(id);
}

export async function snapshotVm(parts: Parts, id: string): Promise<{ snapshot: VmSnapshot; vm: VmRecord }> {
  const vm = parts.store.take(id);
  const snapshot = await addSnapshot(parts, vm);
  // The snapshot is so far only in the record in memory. What runs hasn't changed, so a save is
  // enough and the started mark stays.
  parts.store.save(vm);
  return { snapshot, vm };
}

export async function rollBackVm(
  parts: Parts,
  id: string,
  body: { snapshotId?: unknown; deployedBy?: unknown },
): Promise<{ restored: VmSnapshot; vm: VmRecord }> {
  const vm = parts.store.take(id);
  const snapshot = snapshotOf(vm, textOf(body.snapshotId));
  if (!snapshot) throw new Refusal('no_snapshot', '没有可用快照');
  try {
    await returnTo(parts, vm, snapshot);
  } catch (error) {
    // returnTo may have changed the version in vm and stopped the app before it failed, so the
    // saved record is what counts now.
    await undo(parts, id);
    if (!usesContainers(parts)) throw error;
    throw new Refusal('rollback_failed', describeError(error));
  }
  markDeployed(vm, cut(body.deployedBy, 120) ?? 'rollback');
  settle(parts, vm);
  parts.unfinished.forget(id);
  return { restored: snapshot, vm };
}

/** What the driver refuses keeps the driver's own reason. */
export class DriverRefusal extends Error {
  readonly result: Deployed;

  constructor(result: Deployed) {
    super(result.message || '部署失败');
    this.result = result;
  }
}

/** Puts a version in and starts it: no snapshot, no health check of its own, no entry in the history. */
export async function deployVm(parts: Parts, id: string, body: DeployPayload): Promise<VmRecord> {
  const vm = parts.store.take(id);
  const appId = textOf(body.appId) || textOf(vm.appId);
  if (!appId) throw new Refusal('bad_request', 'appId 必填');
  const version = textOf(body.version) || FIRST_VERSION;
  // Before the record is touched: a package that is refused leaves the version and the running app
  // as they were. Without containers the artifact isn't looked at.
  if (usesContainers(parts)) await placePackage(parts, vm, { ...body, version });
  Object.assign(vm, { appId, appVersion: version });
  markDeployed(vm, cut(body.deployedBy, 120) ?? 'direct');
  // The new version is so far only in memory. When it doesn't start, undo starts the saved record,
  // with the version before, and the caller still gets the failure.
  await boot(parts, vm).catch(async (error) => {
    await undo(parts, id);
    throw new Refusal('deploy_failed', `部署后启动失败：${describeError(error)}`);
  });
  settle(parts, vm);
  parts.unfinished.forget(id);
  return vm;
}

async function placePackage(parts: Parts, vm: VmRecord, request: DeployPayload): Promise<void> {
  const named = textOf(request.artifact) || textOf(request.artifactUrl);
  const artifact = named ? (await findPackage(request, parts.settings.data)).file : undefined;
  // For example, cs_backend_missing fits the pattern and becomes a refusal, while ENOSPC with its
  // capitals is thrown on unchanged.
  const result = await placeCode(parts, vm, { ...request, artifact }).catch((error) => {
    // A fault of the package has a code of ours, unlike those of the disk; whoever sent it can mend it.
    throw /^[a-z_]+$/.test(textOf(error.code)) ? new Refusal(error.code, error.message) : error;
  });
  if (!result.ok) throw new DriverRefusal(result);
}
