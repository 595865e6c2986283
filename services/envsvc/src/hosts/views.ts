/*
 * Joins what is configured about the hosts with what is known of them now: the environments in the
 * store, the agents' presence and the state of this machine's driver.
 */
import type { DriverState, HostRecord, HostView } from '#contracts/environments';
import type { Settings } from '../settings.ts';
import { hostUsage, LOCAL } from '../store/hosts.ts';
import type { VmStore } from '../store/vms.ts';
import type { AgentJobs } from './jobs.ts';

interface Known {
  settings: Pick<Settings, 'hosts'>;
  store: VmStore;
  jobs: AgentJobs;
  /** The driver of this machine. */
  adapterState: DriverState;
}

export function hostViews({ settings, store, jobs, adapterState }: Known): HostView[] {
  // Read once, so the usage of every host is counted over the same list of environments.
  const vms = store.vms();
  return settings.hosts.map((host: HostRecord) => {
    const { id, name, driver, executable, cpu, memMB, diskGB, maxVms } = host;
    const presence = jobs.presenceOf(id);
    const usage = hostUsage(vms, id);
    // The local host counts as online without asking for an agent.
    return {
      id,
      name,
      driver,
      executable,
      online: id === LOCAL || jobs.isOnline(id),
      agentVersion: presence?.version || null,
      lastSeenAt: presence?.lastSeenAt ?? null,
      cpu,
      memMB,
      diskGB,
      maxVms,
      usage,
      vms: usage.vms,
      adapter: id === LOCAL ? adapterState : null,
    };
  });
}
