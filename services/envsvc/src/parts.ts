/*
 * Builds the objects that the rest of the service shares and names them in one type. `createParts`
 * makes the store, the alerts and the agent jobs first, because the dispatcher and the notifier
 * are handed those same instances. Stores, notes and journals are all given the data folder from
 * the settings.
 */
import path from 'node:path';
import { type Journal, journal } from '#common';
import type { HostAdapter } from '#contracts/environment-agents';
import type { BuildRecord, EnvRelease, PlanRecord } from '#contracts/environment-releases';
import type { DriverState } from '#contracts/environments';
import { createNotifier, type Notifier } from './alerts/notify.ts';
import { type AlertStore, createAlertStore } from './alerts/store.ts';
import { createDispatch, type Dispatch } from './hosts/dispatch.ts';
import { type AgentJobs, createAgentJobs } from './hosts/jobs.ts';
import type { Settings } from './settings.ts';
import type { EnvAuditRecord } from './store/audit.ts';
import { type StartedNotes, startedNotes } from './store/started.ts';
import { type UnfinishedReleases, unfinishedReleases } from './store/unfinished.ts';
import { createVmStore, type VmStore } from './store/vms.ts';

/** What the routes of this service work with. */
export interface Parts {
  settings: Settings;
  store: VmStore;
  /** The driver of this machine, as it was when it was last looked at. */
  adapterState: DriverState;
  /** Every driver's work goes through it, wherever the environment lies. */
  dispatch: Dispatch;
  /**
   * The same instance that `dispatch` was given; resuming also listens on it for hosts that
   * arrive.
   */
  jobs: AgentJobs;
  /**
   * Notes by environment id, read at the start of the service to decide what to boot again.
   */
  started: StartedNotes;
  unfinished: UnfinishedReleases;
  audit: Journal<EnvAuditRecord>;
  builds: Journal<BuildRecord>;
  releases: Journal<EnvRelease>;
  plans: Journal<PlanRecord>;
  alerts: AlertStore;
  /**
   * Its `counts` are what the metrics show as deliveries by result.
   */
  notifier: Notifier;
}

export function createParts(settings: Settings, driver: HostAdapter, adapterState: DriverState): Parts {
  const { data } = settings;
  const store = createVmStore(data);
  const alerts = createAlertStore(data);
  const jobs = createAgentJobs(settings.agentTimeoutMs);
  // Each journal is a file of its own in the data folder: `history('builds')` works on
  // `builds.jsonl`. The entry type follows from the field it is assigned to; nothing here checks
  // entries at run time.
  const history = <Entry extends object>(name: string) => journal<Entry>(path.join(data, `${name}.jsonl`));
  return {
    settings,
    store,
    adapterState,
    dispatch: createDispatch({ driver, jobs, store, data }),
    jobs,
    started: startedNotes(data),
    unfinished: unfinishedReleases(data),
    audit: history('env-audit'),
    builds: history('builds'),
    releases: history('releases'),
    plans: history('plans'),
    alerts,
    notifier: createNotifier(settings, alerts),
  };
}
