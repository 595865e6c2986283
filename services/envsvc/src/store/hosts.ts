import os from 'node:os';
import { asRecord, parseJson, readJson, textOf } from '#common';
import type { HostRecord, Resources, VmRecord } from '#contracts/environments';
import { usage } from './quota.ts';

/** The service's own machine; every other host is reached through its agent. */
export const LOCAL = 'local';

type Place = Pick<VmRecord, 'hostId'>;
type Spec = Pick<VmRecord, 'cpu' | 'memMB' | 'diskGB'>;

export function hostIdOf({ hostId }: Place): string {
  return hostId || LOCAL;
}

export function isRemote(vm: Place): boolean {
  return hostIdOf(vm) !== LOCAL;
}

/** The configured hosts, or this machine alone when none can be read. */
export function readHosts(env: NodeJS.ProcessEnv, driver: string): HostRecord[] {
  const listed = env.ENV_HOSTS_FILE ? readJson<unknown>(env.ENV_HOSTS_FILE, null) : parseJson(env.ENV_HOSTS ?? '');
  if (!Array.isArray(listed) || listed.length === 0) return [thisMachine(driver)];
  return listed.map((entry) => {
    const host = asRecord(entry) as unknown as HostRecord;
    const id = textOf(host.id);
    return { ...host, id, driver: host.driver || driver, executable: id === LOCAL || host.executable === true };
  });
}

function thisMachine(driver: string): HostRecord {
  return {
    id: LOCAL,
    name: '本机宿主',
    driver,
    cpu: os.cpus().length,
    memMB: Math.round(os.totalmem() / (1 << 20)),
    diskGB: 200,
    maxVms: 16,
    executable: true,
  };
}

export function hostUsage(vms: readonly VmRecord[], hostId: string): Resources {
  return usage(vms.filter((vm) => hostIdOf(vm) === hostId));
}

/** What a host doesn't say of itself, it doesn't have. */
export function hostFits(vms: readonly VmRecord[], host: HostRecord, spec: Spec): boolean {
  const used = hostUsage(vms, host.id);
  return (
    used.vcpu + spec.cpu <= (host.cpu || 0) &&
    used.memMB + spec.memMB <= (host.memMB || 0) &&
    used.diskGB + spec.diskGB <= (host.diskGB || 0) &&
    used.vms + 1 <= (host.maxVms || 0)
  );
}

/** The host that has used the smallest share of its memory; the first of several. */
export function pickHost(vms: readonly VmRecord[], hosts: readonly HostRecord[], spec: Spec): HostRecord | null {
  const share = (host: HostRecord) => (host.memMB ? hostUsage(vms, host.id).memMB / host.memMB : 1);
  const fitting = hosts.filter((host) => host.executable && hostFits(vms, host, spec));
  return fitting.toSorted((a, b) => share(a) - share(b))[0] ?? null;
}
