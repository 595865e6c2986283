import { describeError, newId } from '#common';
import type { BootedService, Deployed } from '#contracts/environment-agents';
import type { DeployPayload } from '#contracts/environment-releases';
import type { VmRecord, VmSnapshot } from '#contracts/environments';
import { isEngineAway } from '../adapters/engine.ts';
import { Unanswered } from '../hosts/jobs.ts';
import type { Parts } from '../parts.ts';

/** The service's own driver decides what a change consists of, also on other hosts. */
export function usesContainers({ settings }: Pick<Parts, 'settings'>): boolean {
  return settings.driver === 'docker';
}

/** Notes that a change of what runs has begun. A disk that is too full for its end refuses it here, and the app runs on. */
export function begin({ store, started }: Parts, id: string): void {
  store.probe();
  started.mark(id, 'unsure');
}

/** Starts the back end of an environment and writes into the record where it runs. */
export async function boot(parts: Parts, vm: VmRecord): Promise<void> {
  begin(parts, vm.id);
  noteRunning(vm, await parts.dispatch.bootService(vm));
}

function noteRunning(vm: VmRecord, { port, pid, containerId }: Partial<BootedService>): void {
  vm.status = 'running';
  vm.port = port || vm.port;
  vm.pid = pid ?? null;
  if (containerId) vm.containerId = containerId;
}

/**
 * Whether a failure says nothing about the app: who runs it has gone away. Then all stays as it is noted, and whoever
 * finds them again goes on from there.
 */
export async function isLeftOpen(parts: Parts, vm: VmRecord, error: unknown): Promise<boolean> {
  const wasAway = isEngineAway(error) || (error instanceof Unanswered && error.agentGone);
  return wasAway || !(await parts.dispatch.isThere(vm));
}

/** Starts again what the record says, after something else has come to nothing. Where that fails too, the record says so. */
export async function startAgain(parts: Parts, vm: VmRecord): Promise<void> {
  try {
    await boot(parts, vm);
    console.log(`[envsvc] 环境 ${vm.id} 已重新启动`);
  } catch (error) {
    if (await isLeftOpen(parts, vm, error)) return;
    console.warn(`[envsvc] 环境 ${vm.id} 没能重新启动，标记为已停止：${describeError(error)}`);
    vm.status = 'stopped';
  }
  settle(parts, vm);
}

/** Returns to the record as it was kept last, after a change that came to nothing. */
export async function undo(parts: Parts, id: string): Promise<void> {
  const vm = parts.store.take(id);
  if (vm.status === 'running') await startAgain(parts, vm);
  else settle(parts, vm);
}

/** Puts a package's code in, for the next start. What it refuses has changed nothing. */
export async function placeCode(parts: Parts, vm: VmRecord, request: DeployPayload): Promise<Deployed> {
  const { started, dispatch } = parts;
  const state = started.all()[vm.id];
  const asBefore = () => (state ? started.mark(vm.id, state) : started.forget(vm.id));
  begin(parts, vm.id);
  const result = await dispatch.deploy(vm, request).catch((error) => {
    if (!(error instanceof Unanswered)) asBefore();
    throw error;
  });
  if (result.ok) vm.codeId = newId('code_', 4);
  else asBefore();
  return result;
}

export function markDeployed(vm: VmRecord, deployedBy: string): void {
  vm.deployedBy = deployedBy;
  vm.deployedAt = new Date().toISOString();
}

/** Keeps what a change has made of an environment. */
export function settle({ store, started }: Parts, vm: VmRecord): void {
  store.save(vm);
  if (vm.status === 'running') started.mark(vm.id, 'up');
  else started.forget(vm.id);
}

/** Adds a point of return to the record. A driver that fails leaves the record's own version as one. */
export async function addSnapshot(parts: Parts, vm: VmRecord): Promise<VmSnapshot> {
  const snapshot: VmSnapshot = {
    id: newId('snap_', 3),
    at: new Date().toISOString(),
    appVersion: vm.appVersion ?? null,
    appId: vm.appId ?? null,
    kind: usesContainers(parts) ? 'config+image' : 'config',
  };
  try {
    const { tag, dir } = await parts.dispatch.snapshot(vm);
    if (tag) snapshot.tag = tag;
    if (dir) snapshot.dir = dir;
  } catch (error) {
    snapshot.warning = (error as Error).message;
  }
  vm.snapshots = [...(vm.snapshots ?? []), snapshot];
  return snapshot;
}

/**
 * Brings an environment back to a snapshot and starts the older version as a release would. The simulated driver leaves
 * a stopped one stopped. Fails when it doesn't come up.
 */
export async function returnTo(parts: Parts, vm: VmRecord, snapshot: VmSnapshot): Promise<void> {
  if (snapshot.appVersion !== undefined) vm.appVersion = snapshot.appVersion;
  vm.appId = snapshot.appId || vm.appId;
  if (!usesContainers(parts)) {
    if (vm.appId && vm.status === 'running') await boot(parts, vm);
    return;
  }
  begin(parts, vm.id);
  const result = await parts.dispatch.rollback(vm, snapshot);
  if (!result.ok) throw new Error(result.reason || 'docker 回滚失败');
  vm.codeId = newId('code_', 4);
  if (vm.appId) noteRunning(vm, result);
}

/** The snapshot that is asked for, or the last one. */
export function snapshotOf(vm: VmRecord, id: string | null): VmSnapshot | undefined {
  return id ? vm.snapshots.find((snapshot) => snapshot.id === id) : vm.snapshots.at(-1);
}
