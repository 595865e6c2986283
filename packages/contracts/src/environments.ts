/** The places where apps run, as the environment service keeps and shows them. */

import { call } from './call.ts';

export const ENV_TYPES = ['dev', 'test', 'staging', 'prod'] as const;
export type EnvType = (typeof ENV_TYPES)[number];

export const ENV_TYPE_LABEL: Readonly<Record<EnvType, string>> = Object.freeze({
  dev: 'dev 开发',
  test: 'test 测试',
  staging: 'staging 预发',
  prod: 'prod 生产',
});

/** The `createdBy` of the environments in which reviewers try apps. */
export const MADE_FOR_REVIEW = 'market:review';

/** One place for an app's back end. It has a share of a host and at most one app. */
export interface VmRecord {
  id: string;
  name: string;
  /** Null for records older than the types. */
  envType?: EnvType | null;
  envTypeSource?: string;
  envTypeUpdatedAt?: string;
  envTypeUpdatedBy?: string;
  cpu: number;
  memMB: number;
  diskGB: number;
  /** Noted down only; what runs is the driver's decision. */
  image: string;
  purpose: string;
  appId: string | null;
  appName?: string | null;
  appVersion: string | null;
  ownerId?: string | null;
  ownerName?: string | null;
  ownerEmail?: string | null;
  /** `backfill` once the owner was set afterwards. */
  ownerSource?: string;
  ownerUpdatedAt?: string;
  createdBy?: string;
  /** Absent means `local`. */
  hostId?: string;
  status: 'stopped' | 'running';
  /** Stays while the environment is stopped, and is used again. */
  port: number | null;
  pid: number | null;
  containerId?: string;
  /** Names the code that was placed last. The driver keeps what it replaced, and runs what the record names. */
  codeId?: string;
  deployedBy?: string;
  deployedAt?: string;
  /** Oldest first. */
  snapshots: VmSnapshot[];
  createdAt: string;
}

/** A point to which an environment can return. */
export interface VmSnapshot {
  id: string;
  at: string;
  appVersion: string | null;
  appId: string | null;
  kind: 'config' | 'config+image';
  /** The image that the container driver put by. */
  tag?: string;
  /** The folder that holds the app as it was. */
  dir?: string;
  /** Why the driver could put nothing by; the record alone is the way back then. */
  warning?: string;
}

/** What callers are shown of an environment. */
export interface PublicVm {
  id: string;
  name: string;
  hostId: string;
  status: VmRecord['status'];
  envType: EnvType | null;
  envTypeSource: string | null;
  envTypeUpdatedAt: string | null;
  envTypeUpdatedBy: string | null;
  cpu: number;
  memMB: number;
  diskGB: number;
  image: string;
  purpose: string;
  appId: string | null;
  appVersion: string | null;
  deployedBy: string | null;
  deployedAt: string | null;
  ownerId: string | null;
  ownerName: string | null;
  ownerEmail: string | null;
  appName: string | null;
  createdBy: string | null;
  port: number | null;
  pid: number | null;
  createdAt: string;
  snapshots: PublicSnapshot[];
}

export interface PublicSnapshot {
  id: string;
  at: string;
  appVersion: string | null;
  kind: VmSnapshot['kind'];
  tag: string | null;
}

/** What may be used up: by all environments, or by those of one host. */
export interface Resources {
  vcpu: number;
  memMB: number;
  diskGB: number;
  vms: number;
}

/** One resource of which a new environment would take more than there is. */
export interface QuotaOverrun {
  resource: keyof Resources;
  want: number;
  used: number;
  quota: number;
}

/** A machine on which environments run. */
export interface HostRecord {
  id: string;
  name: string;
  driver: string;
  cpu: number;
  memMB: number;
  diskGB: number;
  maxVms: number;
  /** Whether environments may be placed there. */
  executable: boolean;
}

export interface HostView extends HostRecord {
  online: boolean;
  agentVersion: string | null;
  /** Milliseconds since 1970. */
  lastSeenAt: number | null;
  usage: Resources;
  vms: number;
  /** Only for the service's own machine. */
  adapter: DriverState | null;
}

/** Whether the driver can start anything, as found at the start. */
export interface DriverState {
  available: boolean;
  note: string;
  version?: string;
  root?: string;
  image?: string;
  error?: string;
}

export interface EnvHealth {
  ok: true;
  driver: string;
  version: string;
  contractsVersion: string;
  adapter: DriverState;
  quota: Resources;
}

/** What anybody may know of the service; it names no port, owner or address. */
export interface EnvOverview {
  asOf: string;
  driver: string;
  adapter: DriverState;
  usage: Resources;
  quota: Resources;
  vms: OverviewVm[];
  hosts: OverviewHost[];
}

export type OverviewVm = Pick<
  PublicVm,
  'id' | 'name' | 'status' | 'cpu' | 'memMB' | 'diskGB' | 'appId' | 'appVersion' | 'envType' | 'envTypeSource'
> & { snapshots: number };

export type OverviewHost = Pick<
  HostView,
  'id' | 'name' | 'driver' | 'online' | 'cpu' | 'memMB' | 'diskGB' | 'maxVms' | 'usage' | 'vms'
>;

type Owner = Pick<VmRecord, 'ownerId' | 'ownerName' | 'ownerEmail'>;

/** Whoever names `prod` as the type says with `confirmProd` that it is meant. */
interface Typed {
  envType?: EnvType | null;
  confirmProd?: boolean;
}

/** What an environment is made of. What is left out or null has its usual value. */
export interface NewVm
  extends Typed,
    Owner,
    Partial<Record<'cpu' | 'memMB' | 'diskGB', number | null>>,
    Partial<Pick<VmRecord, 'name' | 'image' | 'purpose' | 'appId' | 'appName'>> {
  createdBy?: string;
  /** The service chooses one when none is named. */
  hostId?: string;
}

/** What people say of an environment. A field counts when it is named, also as null. */
export type VmChanges = Typed & Owner & Pick<VmRecord, 'appName' | 'createdBy'>;

/** Everybody may ask these two. */
export const envHealth = call<null, EnvHealth>('GET', '/env/health');
export const envOverview = call<null, EnvOverview>('GET', '/env/overview');

export const listHosts = call<null, { hosts: HostView[]; usage: Resources; quota: Resources }>('GET', '/env/hosts');
export const listVms = call<{ appId?: string }, { count: number; vms: PublicVm[] }>('GET', '/env/vms');
export const showVm = call<null, PublicVm>('GET', '/env/vms/:id');
export const listSnapshots = call<null, { vmId: string; snapshots: PublicSnapshot[] }>('GET', '/env/vms/:id/snapshots');

/** It takes its place on a host and runs nothing yet. */
export const createVm = call<NewVm, PublicVm>('POST', '/env/vms');
export const changeVm = call<VmChanges, PublicVm>('PATCH', '/env/vms/:id');
export const deleteVm = call<null, { deleted: string }>('DELETE', '/env/vms/:id');
export const startVm = call<null, PublicVm>('POST', '/env/vms/:id/start');
export const stopVm = call<null, PublicVm>('POST', '/env/vms/:id/stop');
export const snapshotVm = call<{ note?: string }, { snapshot: VmSnapshot; vm: PublicVm; note: string | null }>(
  'POST',
  '/env/vms/:id/snapshot',
);

/** To the latest snapshot when none is named. */
export const rollBackVm = call<{ snapshotId?: string; deployedBy?: string }, { restored: VmSnapshot; vm: PublicVm }>(
  'POST',
  '/env/vms/:id/rollback',
);
