import { call } from './call.ts';
import type { DeployPayload } from './environment-releases.ts';
import type { DriverState, VmRecord, VmSnapshot } from './environments.ts';

/** Where a back end that has come up can be found. */
export interface BootedService {
  /** Null when the environment has no app. */
  port: number | null;
  pid?: number | null;
  containerId?: string;
}

/** Whether a driver did what it was asked, or why not. */
export interface DriverResult {
  ok: boolean;
  reason?: string;
  message?: string;
}

export interface Deployed extends DriverResult {
  /** The environment's folder on its host. */
  dir?: string;
  version?: string;
}

/** With the place of the back end, where the environment has an app. */
export interface RolledBack extends DriverResult, Partial<BootedService> {
  /** The image that was put by with the snapshot. */
  image?: string | null;
}

/** Runs the environments of one machine. The environment service holds one driver, and so does the agent of every host. */
export interface HostAdapter {
  driver: string;
  note: string;
  /** Whether the machine has what the driver needs. */
  detect?(): Promise<Omit<DriverState, 'note'>>;
  /**
   * Starts the back end, in place of the one that runs, and gives its place once it is healthy. `takenPorts` belong to
   * other environments of the host, also while those are stopped.
   */
  bootService(vm: VmRecord, dataDir: string, takenPorts?: number[]): Promise<BootedService>;
  /** False when nothing ran. */
  stopService(vm: VmRecord): Promise<boolean>;
  /** Removes what the environment left on the machine. */
  remove?(vm: VmRecord): Promise<boolean>;
  /** Puts the app as it is now by. */
  snapshot?(vm: VmRecord): Promise<{ tag: string | null; dir: string }>;
  /** Brings the app of a snapshot back and starts it. */
  rollback?(vm: VmRecord, snap: VmSnapshot | null, takenPorts?: number[]): Promise<RolledBack>;
  /** Places the code of a package; the next boot runs it. */
  deploy?(vm: VmRecord, body: DeployPayload): Promise<Deployed>;
}

export type AgentAction = 'snapshot' | 'deploy' | 'boot' | 'rollback' | 'stop' | 'remove' | 'health';

/** A driver's work for the agent of another host. */
export interface AgentJob {
  id: string;
  hostId: string;
  action: AgentAction;
  payload: AgentPayload;
  status: 'pending' | 'running' | 'done';
  /** Milliseconds since 1970. */
  at: number;
}

export interface AgentPayload {
  vm: VmRecord;
  /** With `boot`: the service's own data folder. */
  dataDir?: string;
  /** With `boot` and `rollback`: ports of the host that belong to other environments. */
  takenPorts?: number[];
  /** With `rollback`. */
  snap?: VmSnapshot;
  /** With `deploy`. */
  body?: DeployPayload;
  /** With `deploy`: the package, unless it is too large to travel with the job. */
  artifactB64?: string;
  artifactName?: string;
}

export interface AgentHeartbeat {
  hostId: string;
  version: string;
  driver: string;
  /** Names this run of the agent: what an earlier one had begun will never be answered. */
  run?: string;
}

export type AgentJobResult = { ok: true; result: unknown } | { ok: false; error: string };

/** Agents come with these; nobody has to reach their machines. */
export const reportAgent = call<AgentHeartbeat, { hostId: string; online: boolean }>('POST', '/env/agent/heartbeat');
export const takeJob = call<{ hostId: string }, { job: AgentJob | null }>('GET', '/env/agent/jobs');
export const finishJob = call<AgentJobResult, { id: string; done: boolean }>('POST', '/env/agent/jobs/:id/result');
