import type { PublicVm, VmRecord } from '#contracts/environments';
import { hostIdOf } from './hosts.ts';

/** What every reply shows of an environment. */
export function publicVm(vm: VmRecord): PublicVm {
  return {
    id: vm.id,
    name: vm.name,
    hostId: hostIdOf(vm),
    status: vm.status,
    ...typeOf(vm),
    envTypeUpdatedAt: vm.envTypeUpdatedAt ?? null,
    envTypeUpdatedBy: vm.envTypeUpdatedBy ?? null,
    cpu: vm.cpu,
    memMB: vm.memMB,
    diskGB: vm.diskGB,
    image: vm.image,
    purpose: vm.purpose,
    appId: vm.appId ?? null,
    appVersion: vm.appVersion ?? null,
    deployedBy: vm.deployedBy ?? null,
    deployedAt: vm.deployedAt ?? null,
    ownerId: vm.ownerId ?? null,
    ownerName: vm.ownerName ?? null,
    ownerEmail: vm.ownerEmail ?? null,
    appName: vm.appName ?? null,
    createdBy: vm.createdBy ?? null,
    port: vm.port ?? null,
    pid: vm.pid ?? null,
    createdAt: vm.createdAt,
    snapshots: (vm.snapshots ?? []).map(({ id, at, appVersion, kind, tag }) => ({
      id,
      at,
      appVersion: appVersion ?? null,
      kind: kind ?? 'config',
      tag: tag ?? null,
    })),
  };
}

/** A type is only ever set by a person, so whoever has one has that source. */
export function typeOf({ envType, envTypeSource }: VmRecord): Pick<PublicVm, 'envType' | 'envTypeSource'> {
  return { envType: envType || null, envTypeSource: envType ? envTypeSource || 'manual' : null };
}
