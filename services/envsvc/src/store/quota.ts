import { asRecord, parseJson } from '#common';
import type { QuotaOverrun, Resources, VmRecord } from '#contracts/environments';

const USUAL: Resources = { vcpu: 8, memMB: 8192, diskGB: 200, vms: 8 };
export const RESOURCES = ['vcpu', 'memMB', 'diskGB', 'vms'] as const;

export function readQuota(given: string | undefined): Resources {
  return { ...USUAL, ...(asRecord(parseJson(given ?? '')) as Partial<Resources>) };
}

/** What environments take, stopped ones included. */
export function usage(vms: readonly VmRecord[]): Resources {
  const sum = (field: 'cpu' | 'memMB' | 'diskGB') => vms.reduce((total, vm) => total + (Number(vm[field]) || 0), 0);
  return { vcpu: sum('cpu'), memMB: sum('memMB'), diskGB: sum('diskGB'), vms: vms.length };
}

/** The resources of which there is too little left. What uses up the last of one still fits. */
export function quotaExceeded(used: Resources, quota: Resources, wanted: Partial<Resources>): QuotaOverrun[] {
  return RESOURCES.map((resource) => ({
    resource,
    want: wanted[resource] ?? 0,
    used: used[resource],
    quota: quota[resource],
  })).filter(({ want, used, quota }) => used + want > quota);
}
