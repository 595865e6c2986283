import fs from 'node:fs';
import path from 'node:path';
import { asRecord, numberOf } from '#common';
import type {
  AgentAction,
  AgentPayload,
  BootedService,
  Deployed,
  HostAdapter,
  RolledBack,
} from '#contracts/environment-agents';
import type { DeployPayload } from '#contracts/environment-releases';
import type { DriverState, VmRecord, VmSnapshot } from '#contracts/environments';
import { probePort } from '../adapters/health.ts';
import { hostIdOf, isRemote } from '../store/hosts.ts';
import type { VmStore } from '../store/vms.ts';
import type { AgentJobs } from './jobs.ts';

/** Does a driver's work for an environment wherever it lies: here, or by the agent of its host. */
export interface Dispatch {
  /** Looks whether this machine has what its driver needs, and writes down what it found. */
  findDriver(state: DriverState): Promise<void>;
  /** Whether the driver over there can do anything just now. */
  isThere(vm: VmRecord): Promise<boolean>;
  bootService(vm: VmRecord): Promise<BootedService>;
  stopService(vm: VmRecord): Promise<void>;
  remove(vm: VmRecord): Promise<void>;
  /** Nothing when the driver puts nothing by. */
  snapshot(vm: VmRecord): Promise<{ tag?: string | null; dir?: string }>;
  rollback(vm: VmRecord, snap: VmSnapshot): Promise<RolledBack>;
  deploy(vm: VmRecord, body: DeployPayload): Promise<Deployed>;
  /** The status with which a healthy back end answers; fails for any other. */
  health(vm: VmRecord): Promise<number>;
}

interface DispatchParts {
  driver: HostAdapter;
  jobs: AgentJobs;
  store: VmStore;
  data: string;
}

export function createDispatch({ driver, jobs, store, data }: DispatchParts): Dispatch {
  async function ask<T>(vm: VmRecord, action: AgentAction, more: Partial<AgentPayload> = {}): Promise<T> {
    return asRecord(await jobs.run(hostIdOf(vm), action, { vm, ...more })) as T;
  }

  /** Ports on the same host that belong to others, running or not. */
  function takenPorts(vm: VmRecord): number[] {
    const others = store.vms().filter((other) => other.id !== vm.id && hostIdOf(other) === hostIdOf(vm));
    return others.flatMap(({ port }) => port ?? []);
  }

  const detect = async () => (await driver.detect?.()) ?? { available: true };

  return {
    async findDriver(state) {
      delete state.error;
      Object.assign(state, await detect());
    },
    isThere: async (vm) => (isRemote(vm) ? jobs.isOnline(hostIdOf(vm)) : (await detect()).available),
    bootService: (vm) =>
      isRemote(vm)
        ? ask(vm, 'boot', { dataDir: data, takenPorts: takenPorts(vm) })
        : driver.bootService(vm, data, takenPorts(vm)),
    async stopService(vm) {
      await (isRemote(vm) ? ask(vm, 'stop') : driver.stopService(vm));
    },
    async remove(vm) {
      await (isRemote(vm) ? ask(vm, 'remove') : driver.remove?.(vm));
    },
    snapshot: async (vm) => (isRemote(vm) ? ask(vm, 'snapshot') : ((await driver.snapshot?.(vm)) ?? {})),
    rollback: async (vm, snap) =>
      isRemote(vm)
        ? ask(vm, 'rollback', { snap, takenPorts: takenPorts(vm) })
        : ((await driver.rollback?.(vm, snap, takenPorts(vm))) ?? { ok: true }),
    deploy: async (vm, body) =>
      isRemote(vm)
        ? ask(vm, 'deploy', { body, ...(await packageFor(body)) })
        : ((await driver.deploy?.(vm, body)) ?? { ok: true }),
    health: async (vm) =>
      isRemote(vm) ? numberOf((await ask<{ status?: unknown }>(vm, 'health')).status) : probePort(vm.port),
  };
}

const MOST_SENT_BYTES = 8 << 20;

/** The package that travels with a job. One that is too large stays here, and the agent says that it lacks it. */
async function packageFor({ artifact }: DeployPayload): Promise<Partial<AgentPayload>> {
  try {
    if (!artifact || (await fs.promises.stat(artifact)).size > MOST_SENT_BYTES) return {};
    const bytes = await fs.promises.readFile(artifact);
    return { artifactB64: bytes.toString('base64'), artifactName: path.basename(artifact) };
  } catch {
    return {};
  }
}
