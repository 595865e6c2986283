import { call } from './call.ts';
import type { EngineDevice } from './capability.ts';

/** Of a station and a system: data arrive, none do although they should, or the system doesn't concern the station. */
export type CellState = 'connected' | 'missing' | 'na';

export type CellCounts = Record<CellState | 'total', number>;

/** Where a catalogue comes from besides the IoT engine: a simulated network of one of three sizes. */
export type CatalogScale = 'S' | 'M' | 'L';

/** One place of the network. */
export interface NetworkNode {
  id: string;
  type: 'NETWORK' | 'LINE' | 'STATION' | 'SECTION' | 'DEPOT' | 'PARKING' | 'SUBSTATION' | 'OCC' | 'SYSTEM';
  code: string;
  name: string;
  parentId?: string;
  /** Its place in the network, for people. */
  path?: string;
  level?: string;
  attrs?: Record<string, unknown>;
  stats?: Record<string, unknown>;
}

/** What one system has at one place. */
export interface CatalogCell {
  nodeId: string;
  system: string;
  state: CellState;
  devices: number;
  /** Points; the IoT engine's catalogue counts none here. */
  assets?: number;
}

export interface SystemEntry {
  code: string;
  name: string;
  level: string;
  domain?: string;
  note?: string;
}

/** The devices of one type in one system. */
export interface TypeCounts {
  devices: number;
  /** Points. */
  assets: number;
  /** Places at which there are any. */
  nodes: number;
}

/** A catalogue's figures. What may be absent comes from simulated networks alone, or from the IoT engine alone. */
export interface CatalogSummary {
  scale: CatalogScale | 'REAL';
  scaleLabel: string;
  /** ISO time. */
  generatedAt: string;
  source?: string;
  /** False when the IoT engine couldn't be read, for `reason`. */
  available?: boolean;
  reason?: string;
  engine?: string;
  network: Record<'lines' | 'stations' | 'sections' | 'depots' | 'parkings' | 'substations' | 'occ', number>;
  systems: SystemEntry[];
  bySystem: Record<string, { devices: number; online?: number; points?: number; cells?: CellCounts }>;
  /** By system code, then by device type. */
  bySystemDevice: Record<string, Record<string, TypeCounts>>;
  deviceTypes?: { code: string; name: string; fields?: number }[];
  byDeviceType: { type: string; system: string; devices: number; points: number; nodes: number }[];
  byLevel?: unknown;
  catalog: CatalogFigures;
  baseline?: { available: boolean; note?: string; cells?: number };
  definition?: string;
  note?: string;
  dataSource?: unknown;
  sources?: unknown[];
  stress?: boolean;
  deviceScale?: number;
}

export interface CatalogFigures {
  cells: CellCounts;
  /** Points of good quality, and those whose data were compared with the field. */
  stable: number;
  verified: number;
  /** All points, and those that are connected. */
  assets: number;
  connected: number;
  /** Percent. */
  stableRate: number;
  devices: number;
  online?: number;
  pointsAsOf?: string;
  pointsFailed?: number;
  pointsCached?: number;
  /** There are more devices than `pointsLimit`, so no points were counted. */
  pointsSkipped?: boolean;
  pointsLimit?: number | null;
  pointsTtlHours?: number;
  /** Points are missing, because devices didn't answer or are still being counted. */
  pointsPartial?: boolean;
  nodes?: number;
  systems?: number;
  connectedSystems?: number;
  connectedDeviceTypes?: number;
}

/** A device as the IoT engine lists it, with its model as the engine describes that. */
export interface RealDevice extends Omit<EngineDevice, 'deviceModel'> {
  deviceModel: unknown;
}

/** The type of a device, by which the catalogue and grants know it. An engine may leave its code out; its name serves then. */
export function deviceTypeOf(device: Pick<EngineDevice, 'subSystemCode' | 'subSystemName'>): string {
  return device.subSystemCode || device.subSystemName;
}

/** One value of a device. What the engine leaves out is absent. */
export interface DeviceProperty {
  code: string;
  name: string;
  description?: string;
  value: unknown;
  valueType?: string;
  unit?: string;
  /** Whether it can be set: contains `write`. */
  readWriteFlag?: string;
  /** Milliseconds since 1970. */
  occurredAtMs?: number;
  displayOrder?: number;
  enumItems: Record<string, unknown>[];
  /** `good` is normal; empty when the engine doesn't say. */
  quality: string;
}

/** Every device that the IoT engine has. */
export interface RealDevices {
  engine: string;
  count: number;
  /** Without its values when they weren't asked for, or couldn't be read. */
  devices: (RealDevice & { properties: DeviceProperty[]; errorCode?: unknown; error?: string })[];
  ts: number;
}

export interface DeviceValues {
  deviceCode: string;
  /** The IoT engine's refusal when it is other than 0, in a reply that is ok. */
  errorCode: unknown;
  properties: DeviceProperty[];
  ts: number;
}

/** `props` as 0 leaves out what the devices say. */
export const realDevices = call<{ props?: 0 }, RealDevices>('GET', '/real/devices');

/** What a device says at this moment. */
export const deviceProperties = call<null, DeviceValues>('GET', '/real/devices/:deviceCode/properties');
