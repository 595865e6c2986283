import { describeError } from '#common';
import type { VmRecord } from '#contracts/environments';
import { askHealth } from '../adapters/health.ts';
import type { Parts } from '../parts.ts';
import { hostIdOf, isRemote, LOCAL } from '../store/hosts.ts';
import { boot, settle, usesContainers } from './back-end.ts';

/**
 * Starts again what ran when the service last ended and is silent now. Environments of other hosts wait until their
 * agents report, also after a host was away: a change that it missed the end of may have left anything running there.
 */
export async function resumeAll(parts: Parts): Promise<void> {
  parts.jobs.onArrival((hostId) => {
    resumeHost(parts, hostId).catch((error) => console.error(`[envsvc] 宿主 ${hostId} 的环境没能全部重新启动`, error));
  });
  await resumeHost(parts, LOCAL);
}

async function resumeHost(parts: Parts, hostId: string): Promise<void> {
  const there = parts.store.vms().filter((vm) => hostIdOf(vm) === hostId);
  for (const { id } of there) await parts.store.withVmsWrite(() => resumeVm(parts, id));
}

async function resumeVm(parts: Parts, id: string): Promise<void> {
  const { store, started, jobs } = parts;
  const state = started.all()[id];
  if (!state || !store.findVm(id)) return; // stopped or deleted before its turn came
  const vm = store.take(id);
  if (vm.status !== 'running') return started.forget(id);
  if (state === 'up' && (await stillRuns(parts, vm))) return;
  try {
    await boot(parts, vm);
    console.log(`[envsvc] 环境 ${id} 已重新启动`);
  } catch (error) {
    if (isRemote(vm) && !jobs.isOnline(hostIdOf(vm))) return;
    console.warn(`[envsvc] 环境 ${id} 没能重新启动，标记为已停止：${describeError(error)}`);
    vm.status = 'stopped';
  }
  settle(parts, vm);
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
