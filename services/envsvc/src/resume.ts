import { setTimeout as wait } from 'node:timers/promises';
import type { VmRecord } from '#contracts/environments';
import { askHealth } from './adapters/health.ts';
import { startAgain, usesContainers } from './lifecycle/back-end.ts';
import type { Parts } from './parts.ts';
import { endUnfinished } from './release/release.ts';
import { hostIdOf, isRemote, LOCAL } from './store/hosts.ts';

const LOOK_EVERY_MS = 10_000;

/**
 * Starts again what ran when the service last ended and is silent now. Environments of other hosts wait until their
 * agents report, also after a host was away: a change that it missed the end of may have left anything running there.
 */
export async function resumeAll(parts: Parts): Promise<void> {
  parts.jobs.onArrival((hostId) => {
    resumeHost(parts, hostId).catch((error) => console.error(`[envsvc] 宿主 ${hostId} 的环境没能全部重新启动`, error));
  });
  if (parts.adapterState.available) await resumeHost(parts, LOCAL);
}

/** The container engine may come up after this service, or go away under a change. Runs until the process ends. */
export async function watchDriver(parts: Parts): Promise<void> {
  for (;;) {
    await wait(LOOK_EVERY_MS, undefined, { ref: false });
    await look(parts).catch((error) => console.error('[envsvc] 环境没能全部重新启动', error));
  }
}

async function look(parts: Parts): Promise<void> {
  const { adapterState, dispatch, started, store } = parts;
  if (!adapterState.available) {
    await dispatch.findDriver(adapterState);
    if (adapterState.available) await resumeHost(parts, LOCAL);
    return;
  }
  for (const [id, state] of Object.entries(started.all())) {
    const vm = state === 'unsure' && store.findVm(id);
    if (vm && (await dispatch.isThere(vm))) await store.withVmsWrite(() => resumeVm(parts, id));
  }
}

async function resumeHost(parts: Parts, hostId: string): Promise<void> {
  const there = parts.store.vms().filter((vm) => hostIdOf(vm) === hostId);
  for (const { id } of there) await parts.store.withVmsWrite(() => resumeVm(parts, id));
}

async function resumeVm(parts: Parts, id: string): Promise<void> {
  const { store, started, unfinished } = parts;
  if (!store.findVm(id)) return; // deleted before its turn came
  if (unfinished.all()[id]) return endUnfinished(parts, id);
  const state = started.all()[id];
  if (!state) return; // nobody has started it, or somebody has stopped it meanwhile
  const vm = store.take(id);
  if (vm.status !== 'running') return started.forget(id);
  if (state === 'up' && (await stillRuns(parts, vm))) return;
  await startAgain(parts, vm);
}

/** Containers and other hosts outlive this service; its child processes end with it. */
async function stillRuns(parts: Parts, vm: VmRecord): Promise<boolean> {
  if (!isRemote(vm)) return usesContainers(parts) && vm.port !== null && (await askHealth(vm.port, 1500)).status > 0;
  const health = parts.dispatch.health(vm);
  return health.then(
    () => true,
    () => false,
  );
}

/** The back ends end with this process. Nobody has stopped them, so the next one starts them again. */
export function stopAll({ store, started, dispatch }: Parts): void {
  started.doubtAll();
  for (const vm of store.vms()) if (vm.status === 'running') dispatch.stopService(vm).catch(() => {});
}
