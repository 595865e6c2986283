import { call } from './call.ts';
import type { CatalogSummary, CellCounts, CellState, NetworkNode } from './catalog.ts';
import type { ConnectorProbe } from './connector-health.ts';
import type { ConnectorManifest, DataDomain } from './connectors.ts';
import type { DATA_DOMAINS } from './data-domains.ts';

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

/** What apps can be granted, or could be one day. */
export type CatalogNode = SystemNode | DeclaredNode;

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

/** What a connector has announced, and nobody has tried yet. */
export interface DeclaredNode extends Pick<ConnectorManifest, 'connectorId' | 'system' | 'version' | 'protocol'> {
  systemName: string;
  state: 'declared';
  source: 'connector';
  deviceTypes: {
    deviceType: string;
    deviceTypeName?: undefined;
    deviceCodePattern: string | null;
    dataDomains: Required<Omit<DataDomain, 'reason'>>[];
  }[];
  domainCount: number;
  health: ConnectorProbe['registry'];
  reason: string;
}

export interface CatalogNodes extends CatalogHead {
  scale: CatalogSummary['scale'];
  domains: typeof DATA_DOMAINS;
  systemCount: number;
  connected: number;
  declared: number;
  nodes: CatalogNode[];
}

export interface CatalogTreeNode extends NodeName {
  id: string;
  stats: Record<string, unknown> | null;
  attrs?: Record<string, unknown>;
  childCount: number;
  /** Left out below the depth that was asked for. */
  children?: CatalogTreeNode[];
}

/** The places below one of them. */
export interface CatalogTree extends CatalogHead {
  scale: CatalogSummary['scale'];
  root: CatalogTreeNode;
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

/** What can be said with every question to the catalogue. */
export interface CatalogChoice {
  /** Chooses among simulated networks; what is really connected has one size. */
  scale?: string;
  /** Reads everything anew. */
  reload?: 1;
}

export const catalogStats = call<CatalogChoice, CatalogStats>('GET', '/catalog/v1/stats');

/** The systems whose data the station has, the connected ones first. */
export const catalogSystems = call<CatalogChoice, CatalogSystems>('GET', '/catalog/v1/systems');
export const catalogSystem = call<CatalogChoice, CatalogSystemDetail>('GET', '/catalog/v1/systems/:code');

/** Of the whole network unless a root is named. */
export const catalogTree = call<CatalogChoice & { root?: string; depth?: number }, CatalogTree>(
  'GET',
  '/catalog/v1/tree',
);
export const catalogNode = call<CatalogChoice, CatalogNodeDetail>('GET', '/catalog/v1/node/:id');

/** In how many stations each system is connected. */
export const catalogCoverage = call<CatalogChoice, CatalogCoverage>('GET', '/catalog/v1/coverage');
export const catalogGaps = call<CatalogChoice, CatalogGaps>('GET', '/catalog/v1/gaps');
export const catalogTimeline = call<CatalogChoice, CatalogTimeline>('GET', '/catalog/v1/timeline');

/** Stations, lines and systems by name or code. */
export const searchCatalog = call<CatalogChoice & { q: string }, CatalogSearch>('GET', '/catalog/v1/search');

/** What can be asked for: systems, their device types, and of each the kinds of data. */
export const catalogNodes = call<CatalogChoice, CatalogNodes>('GET', '/catalog/nodes');
