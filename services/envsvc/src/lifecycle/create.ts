/*
 * Turns an unchecked request into a stored environment that is stopped and has a host. The body
 * first becomes a record with defaults filled in, which is then held against the quota, given a
 * host and checked for a working driver. The save comes last, so a refusal at an earlier step
 * leaves nothing in the store. The driver check also serves the start of existing environments.
 */
import { isAbsent, newId, Refusal, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { HostRecord, NewVm, VmRecord } from '#contracts/environments';
import type { Parts } from '../parts.ts';
import { confirmProd, parseEnvType } from '../store/env-types.ts';
import { hostFits, pickHost } from '../store/hosts.ts';
import { quotaExceeded, usage } from '../store/quota.ts';
import { usesContainers } from './back-end.ts';
import { cut, ownerOf, sizeOf } from './fields.ts';

type Body = Unchecked<NewVm>;

/** Makes an environment that has a place but runs nothing yet. */
export function createVm(parts: Parts, body: Body): VmRecord {
  const { store, settings } = parts;
  const vm = recordOf(body, usesContainers(parts) ? 'alpine:3.20' : 'mock-node-20');
  // Compares what all environments use together with what this one adds: with a quota of 4 vcpu
  // and 4 in use, a wish for 1.5 reads "vcpu 4+1.5>4".
  const overruns = quotaExceeded(usage(store.vms()), settings.quota, {
    vcpu: vm.cpu,
    memMB: vm.memMB,
    diskGB: vm.diskGB,
    vms: 1,
  });
  if (overruns.length) {
    const items = overruns.map(({ resource, used, want, quota }) => `${resource} ${used}+${want}>${quota}`);
    throw new Refusal('quota_exceeded', `超额：${items.join('；')}`, overruns);
  }
  vm.hostId = hostFor(parts, vm, textOf(body.hostId)).id;
  requireDriver(parts);
  store.save(vm);
  return vm;
}

export function requireDriver({ settings, adapterState }: Parts): void {
  if (adapterState.available) return;
  throw new Refusal('driver_unavailable', `驱动 ${settings.driver} 不可用：${adapterState.error ?? ''}`);
}

function recordOf(body: Body, image: string): VmRecord {
  // Only a missing type becomes test. A blank one goes through the parser like any other text.
  const envType = isAbsent(body.envType) ? 'test' : parseEnvType(body.envType);
  confirmProd(envType, body.confirmProd, '创建生产环境');
  const size = { cpu: sizeOf(body.cpu, 1), memMB: sizeOf(body.memMB, 512), diskGB: sizeOf(body.diskGB, 10) };
  // Zero and empty sizes have already become the usual ones, so this catches the negative ones.
  // NaN fails the comparison as well, which a check for <= 0 would let through.
  if (!Object.values(size).every((amount) => amount > 0)) throw new Refusal('bad_spec', 'cpu/memMB/diskGB 必须是正数');
  const now = new Date().toISOString();
  return {
    id: newId('vm_', 4),
    name: cut(body.name, 60) ?? '未命名环境',
    envType,
    envTypeSource: 'manual',
    envTypeUpdatedAt: now,
    envTypeUpdatedBy: 'admin',
    ...size,
    image: cut(body.image, 120) ?? image,
    purpose: cut(body.purpose, 200) ?? '',
    appId: cut(body.appId, 60),
    appName: cut(body.appName, 80),
    appVersion: null,
    ...ownerOf(body),
    createdBy: cut(body.createdBy, 80) ?? 'admin',
    status: 'stopped',
    port: null,
    pid: null,
    snapshots: [],
    createdAt: now,
  };
}

function hostFor({ store, settings }: Parts, vm: VmRecord, wanted: string): HostRecord {
  const vms = store.vms();
  // Without a wish any host that fits will do. A named host is taken or refused, never swapped for
  // another, and the checks run from unknown to not executable to full so that the reason names
  // the first obstacle.
  if (!wanted) {
    const host = pickHost(vms, settings.hosts, vm);
    if (!host) throw new Refusal('no_host_capacity', '没有满足规格的宿主（换规格或加宿主）');
    return host;
  }
  const host = settings.hosts.find(({ id }) => id === wanted);
  if (!host) throw new Refusal('host_not_found', `宿主不存在：${wanted}`);
  if (!host.executable) throw new Refusal('host_not_executable', `宿主 ${wanted} 只登记未接 agent，不能调度`);
  if (!hostFits(vms, host, vm)) throw new Refusal('no_host_capacity', `宿主 ${wanted} 容量不足`);
  return host;
}
