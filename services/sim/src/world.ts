import { devices, type Props } from './seed.ts';

/** What has changed since the start, or since the last reset. */
interface Changes {
  /** Readings by device, written values included. */
  readings: Map<string, Props>;
  /** Why a device must not be controlled. */
  suppressed: Map<string, string>;
  planInstances: Map<string, PlanInstance>;
  /** When each camera command was accepted. */
  cameraCommands: Map<string, number>;
  audits: Audit[];
}

export interface PlanInstance {
  instanceId: string;
  planId: string;
  name: string;
  status: 'running';
  operator: string;
  startedAt: number;
}

export interface Audit {
  at: number;
  operator: string;
  action: string;
  target: string;
  detail?: unknown;
}

export interface World extends Changes {
  /** Told which device has changed. */
  watchers: Set<(deviceCode: string) => void>;
}

const AUDITS_KEPT = 200;

export function createWorld(): World {
  return { ...unchanged(), watchers: new Set() };
}

export function reset(world: World): void {
  Object.assign(world, unchanged());
  for (const { code } of devices) changed(world, code);
}

function unchanged(): Changes {
  return {
    readings: new Map(devices.map((device) => [device.code, { ...device.props }])),
    suppressed: new Map(),
    planInstances: new Map(),
    cameraCommands: new Map(),
    audits: [],
  };
}

export function changed(world: World, deviceCode: string): void {
  for (const tell of world.watchers) tell(deviceCode);
}

export function audit(world: World, entry: Omit<Audit, 'at'>): void {
  world.audits.push({ at: Date.now(), ...entry });
  if (world.audits.length > AUDITS_KEPT) world.audits.shift();
}
