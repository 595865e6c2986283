import type { EngineDevice } from './capability.ts';
import type { DATA_DOMAINS } from './data-domains.ts';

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

/** What every reply of the catalogue begins with. */
export interface CatalogHead {
  simulated: boolean;
  asOf: string | null;
  /** What the reply shows. */
  definition: string;
  /** False, with the reason, when the IoT engine couldn't be read: then nothing here says that there is nothing. */
  available?: boolean;
  reason?: string | null;
}

export interface CatalogMetric {
  key: 'systems' | 'devices' | 'deviceTypes' | 'points' | 'coverage' | 'stable';
  label: string;
  value: number;
  unit: string;
  hint: string;
  total?: number;
}

export interface CatalogStats extends CatalogHead {
  scale: CatalogSummary['scale'];
  scaleLabel: string;
  available: boolean;
  reason: string | null;
  engine: string | null;
  baseline: { available: boolean; note?: string; cells?: number };
  scope: CatalogSummary['network'];
  metrics: CatalogMetric[];
  cells: CellCounts;
  breakdown: {
    byLevel?: unknown;
    bySystem: ({ code: string; name: string } & CatalogSummary['bySystem'][string])[];
    byDeviceType: CatalogSummary['byDeviceType'];
  };
  catalog: {
    nodes?: number;
    systems?: number;
    connectedSystems: number;
    devices: number;
    points: number;
    connectedPoints: number;
    stablePoints: number;
    verifiedPoints: number;
    pointsFailed: number;
    pointsCached: number;
    pointsSkipped: boolean;
    pointsPartial: boolean;
    pointsTtlHours: number | null;
  };
  dataSource: unknown;
  sources: unknown[];
  stress: boolean;
  deviceScale: number;
}

export interface CatalogDeviceType {
  code: string;
  name: string;
  devices: number;
  fieldsPerDevice: number | null;
  points: number;
  nodes: number;
}

export interface CatalogSystemRow {
  code: string;
  name: string;
  level: string;
  levelName: string;
  domain?: string;
  state: 'connected' | 'missing';
  devices: number;
  points: number;
  cells: CellCounts;
  deviceTypes: CatalogDeviceType[];
  /** Of a system that isn't connected. */
  note?: string;
}

export interface CatalogSystems extends CatalogHead {
  scale: CatalogSummary['scale'];
  total: number;
  connected: number;
  missing: number;
  rows: CatalogSystemRow[];
}

export interface CatalogSystemDetail extends CatalogHead, CatalogSystemRow {
  byNode: (Partial<NodeName> & CellFigures & { nodeId: string })[];
}

type NodeName = Pick<NetworkNode, 'code' | 'name' | 'type'>;

export interface CellFigures {
  state: CellState;
  devices: number;
  points: number;
}

export interface CatalogTimeline extends CatalogHead {
  scale: CatalogSummary['scale'];
  series: { month: string; added: number; cumulative: number }[];
  events: { at: string; type: 'system' | 'line' | 'capability' | 'milestone'; title: string; delta: string }[];
}

/** What should be connected at known places of one system, and isn't. */
export interface GapGroup {
  system: string;
  name: string;
  cells: (NodeName & { nodeId: string; devices: number; points: number })[];
  devices: number;
  points: number;
}

export interface CatalogGaps extends CatalogHead {
  scale: CatalogSummary['scale'];
  totalCells: number;
  systems: number;
  groups: GapGroup[];
  /** Systems without a single device. */
  insufficient: Pick<CatalogSystemRow, 'code' | 'name' | 'level' | 'levelName'>[];
}

/** One line of the list that is handed to whoever connects a system. */
export interface GapRow {
  system: string;
  systemName: string;
  nodeCode: string;
  nodeName: string;
  nodeType: string;
  shouldDevices: number;
  shouldPoints: number;
  howTo: string;
}

/** What an app can be granted of one system. */
export interface SystemNode extends Pick<CatalogSystemRow, 'level' | 'levelName' | 'devices' | 'points'> {
  system: string;
  systemName: string;
  state: 'connected' | 'missing';
  deviceTypes: {
    deviceType: string;
    deviceTypeName: string;
    devices: number;
    points: number;
    dataDomains: typeof DATA_DOMAINS;
  }[];
  /** Why it can't be granted. */
  reason?: string;
}

export interface CatalogTreeNode extends NodeName {
  id: string;
  stats: Record<string, unknown> | null;
  attrs?: Record<string, unknown>;
  childCount: number;
  /** Left out below the depth that was asked for. */
  children?: CatalogTreeNode[];
}

export interface CatalogNodeDetail extends CatalogHead, Omit<NetworkNode, 'parentId' | 'level'> {
  childCount: number;
  cells: ({ system: string; name: string } & CellFigures)[];
}

/** Stations against the systems that stations have. */
export interface CatalogCoverage extends CatalogHead {
  scale: CatalogSummary['scale'];
  columns: { system: string; name: string }[];
  columnStats: ({ system: string; name: string } & Record<CellState, number>)[];
  rows: {
    id: string;
    code: string;
    name: string;
    lineId?: string;
    lineCode?: string;
    structure?: unknown;
    /** One for each column. */
    cells: CellFigures[];
  }[];
}

export type CatalogHit =
  | ({ kind: 'node'; id: string; stats: Record<string, unknown> | null } & NodeName)
  | { kind: 'system'; id: string; code: string; name: string; level: string };

export interface CatalogSearch extends CatalogHead {
  q: string;
  hits: CatalogHit[];
  /** Of all hits; only the first ones are given. */
  total?: number;
}

/** A device as the IoT engine lists it, with its model as the engine describes that. */
export interface RealDevice extends Omit<EngineDevice, 'deviceModel'> {
  deviceModel: unknown;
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
