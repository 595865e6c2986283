/*
 * Turns the engine's devices and their point counts into the catalogue: figures, places, and cells
 * of one system in one station. `build` joins devices and counts into rows, groups them by station
 * and passes the same rows to the helpers, so that the figures agree. A ledger, where one loads,
 * decides which cells are listed and adds the stations that should exist; the device and point
 * figures come from the rows alone. `emptySummary` gives zeros and a reason instead.
 */
import type { DevicePlace } from '#capability';
import type { CatalogCell, CatalogSummary, NetworkNode, TypeCounts } from '#contracts/catalog';
import { deviceTypeOf } from '#contracts/catalog';
import { engineBase } from '#protocol';
import { type CatalogBaseline, loadBaseline } from './baseline.ts';
import type { CountRun, PointCount } from './points.ts';
import { ttlHours } from './points-cache.ts';

/** A project is a line, a location a station, and a sub-system what the catalogue calls a device type. */
export interface CatalogDevice extends DevicePlace {
  online: boolean;
  description: string;
}

export interface RealCatalog {
  summary: CatalogSummary;
  nodes: NetworkNode[];
  cells: CatalogCell[];
}

const REAL = { scale: 'REAL', scaleLabel: '现场接入（物联组件）', source: 'real' } as const;

const WITH_BASELINE =
  '设备与点位来自物联组件实际接入；缺口按业主台账（config/catalog-baseline.json）计算：台账有、现场无 = missing。';
const WITHOUT_BASELINE =
  '只统计物联组件实际接入的设备与点位；没有设备台账（config/catalog-baseline.json）就没有"应有未接"基准，因此覆盖率=已接入/已接入。';

/** The catalogue while the engine can't be read. It is never filled with simulated figures. */
export function emptySummary(reason: string): CatalogSummary {
  // The ledger's note, the definition, the device types and the details of the point run are
  // absent here, so a reader must not count on them.
  return {
    ...REAL,
    generatedAt: new Date().toISOString(),
    available: false,
    reason,
    engine: engineBase(),
    network: networkOf(0, 0),
    systems: [],
    bySystem: {},
    bySystemDevice: {},
    byDeviceType: [],
    catalog: {
      cells: { total: 0, connected: 0, missing: 0, na: 0 },
      stable: 0,
      assets: 0,
      connected: 0,
      stableRate: 0,
      verified: 0,
      devices: 0,
      online: 0,
    },
  };
}

/** A device with its points. */
type Row = CatalogDevice & Pick<PointCount, 'total' | 'good'>;

/** Turns the engine's devices into figures, places and cells. Everything keeps the order in which it first appears. */
export function build(devices: CatalogDevice[], run: CountRun): RealCatalog {
  // Counts are matched by position: `run.counts` needs one entry for each device, in the same
  // order. A missing entry would turn the totals into NaN.
  const rows: Row[] = devices.map((device, index) => ({ ...device, ...run.counts[index]! }));
  const baseline = loadBaseline();
  const stations = Map.groupBy(rows, ({ locationCode }) => locationCode);
  const cells = cellsOf(stations, baseline);
  const generatedAt = new Date().toISOString();
  const lines = new Set(rows.map(({ projectCode }) => projectCode));
  const summary: CatalogSummary = {
    ...REAL,
    generatedAt,
    available: true,
    engine: engineBase(),
    network: networkOf(lines.size, stations.size),
    ...systemsOf(rows),
    catalog: { ...figuresOf(rows, cells), ...pointsOf(run, generatedAt) },
    baseline: baseline ? { available: true, note: baseline.note, cells: baseline.cells.length } : { available: false },
    definition: baseline ? WITH_BASELINE : WITHOUT_BASELINE,
  };
  return { summary, nodes: nodesOf(stations, baseline), cells };
}

function networkOf(lines: number, stations: number): CatalogSummary['network'] {
  return { lines, stations, sections: 0, depots: 0, parkings: 0, substations: 0, occ: 0 };
}

function systemsOf(
  rows: Row[],
): Pick<CatalogSummary, 'systems' | 'bySystem' | 'bySystemDevice' | 'deviceTypes' | 'byDeviceType'> {
  // A group has at least one row, so the `!` below holds. Where rows of one code carry different
  // names, the last name wins.
  const systems = [...Map.groupBy(rows, ({ systemCode }) => systemCode)];
  return {
    systems: systems.map(([code, own]) => ({ code, name: own.at(-1)!.systemName, level: 'station' })),
    bySystem: Object.fromEntries(
      systems.map(([code, own]) => [code, { devices: own.length, online: onlineIn(own), points: sum(own, 'total') }]),
    ),
    bySystemDevice: Object.fromEntries(
      systems.map(([code, own]) => {
        const types = [...Map.groupBy(own, deviceTypeOf)];
        return [code, Object.fromEntries(types.map(([type, those]) => [type, typeCounts(those)]))];
      }),
    ),
    deviceTypes: [...Map.groupBy(rows, deviceTypeOf)].map(([code, own]) => ({ code, name: own.at(-1)!.subSystemName })),
    byDeviceType: [...Map.groupBy(rows, (row) => `${row.systemCode}|${row.subSystemName}`).values()].map((own) => {
      // These groups go by system and shown name, not by type code: two codes with one name in a
      // system make one entry, while the same name in two systems makes two.
      const { devices, assets: points, nodes } = typeCounts(own);
      return { type: own[0]!.subSystemName, system: own[0]!.systemCode, devices, points, nodes };
    }),
  };
}

function typeCounts(rows: Row[]): TypeCounts {
  // Counts stations, not devices: five devices spread over STA and STB give 2.
  const places = new Set(rows.map(({ locationCode }) => locationCode));
  return { devices: rows.length, assets: sum(rows, 'total'), nodes: places.size };
}

function figuresOf(rows: Row[], cells: CatalogCell[]) {
  const [total, good] = [sum(rows, 'total'), sum(rows, 'good')];
  // `cellsOf` gives a cell one of two states, so what isn't connected is missing. A third state
  // would need its own count here.
  const connected = cells.filter(({ state }) => state === 'connected').length;
  // `connected` inside `cells` counts cells; the one beside `assets` counts points. The rate is a
  // percentage with one decimal: 2 good points of 3 give 666.67, rounded to 667, so 66.7. With no
  // points it is 0 and not NaN.
  return {
    cells: { total: cells.length, connected, missing: cells.length - connected, na: 0 },
    stable: good,
    verified: good,
    assets: total,
    connected: total,
    stableRate: total ? Math.round((good * 1000) / total) / 10 : 0,
    devices: rows.length,
    online: onlineIn(rows),
  };
}

function pointsOf({ failed, cached, skipped, limit, counts }: CountRun, pointsAsOf: string) {
  // The figures count as partial once a tenth of the devices failed, and at least one: among 6
  // devices 1 failure is enough, among 40 it takes 4. Without failures they are never partial.
  return {
    pointsAsOf,
    pointsFailed: failed,
    pointsCached: cached,
    pointsSkipped: skipped,
    pointsLimit: limit,
    pointsTtlHours: ttlHours(),
    pointsPartial: failed >= Math.max(1, Math.round(counts.length / 10)),
  };
}

function nodesOf(stations: Map<string, Row[]>, baseline: CatalogBaseline | null): NetworkNode[] {
  // The single line node takes its code and name from the first row. With no devices it is still
  // there, as "unknown".
  const first = stations.values().next().value?.[0];
  const code = first?.projectCode || 'unknown';
  // The parameter `code` hides the line's code above, here and in the callbacks below.
  const station = (code: string, name: string): NetworkNode => ({
    id: stationId(code),
    level: 'station',
    type: 'STATION',
    code,
    name,
  });
  // Without a ledger this map is empty and adds no places. A station that has devices keeps the
  // name they give it; the ledger's name is used only where there are none, and the code where
  // that name is empty.
  const expected = new Map(baseline?.stations.map((one) => [one.code, one.name]));
  return [
    { id: `line:${code}`, level: 'line', type: 'LINE', code, name: first?.projectName || '现场线路' },
    ...[...stations].map(([code, rows]) => station(code, rows[0]!.locationName)),
    ...[...expected]
      .filter(([code]) => !stations.has(code))
      .map(([code, name]) => ({ ...station(code, name || code), attrs: { expected: true } })),
  ];
}

/**
 * Cells point to their station node by this id, so both must get it from here.
 */
const stationId = (code: string) => `station:${code}`;

/** The ledger says what should be there; without one, what is there is all that is known. */
function cellsOf(stations: Map<string, Row[]>, baseline: CatalogBaseline | null): CatalogCell[] {
  // Keys look like "station:STA|BAS", and the ledger's cells are looked up by the same form below.
  const found = new Map<string, CatalogCell>();
  for (const [code, rows] of stations) {
    for (const [system, own] of Map.groupBy(rows, ({ systemCode }) => systemCode)) {
      const nodeId = stationId(code);
      found.set(`${nodeId}|${system}`, { nodeId, system, state: 'connected', devices: own.length });
    }
  }
  // With no ledger every cell is connected, so nothing can be missing.
  if (!baseline) return [...found.values()];
  const expected = new Map<string, CatalogCell>();
  for (const { station, system } of baseline.cells) {
    const nodeId = stationId(station);
    const key = `${nodeId}|${system}`;
    // The result follows the ledger's order, and a cell named twice appears once. A found cell
    // that the ledger doesn't name is left out, though its devices still count in the totals: with
    // STA and STC × BAS and CCTV, the cell STA FAS goes.
    expected.set(key, found.get(key) ?? { nodeId, system, state: 'missing', devices: 0 });
  }
  return [...expected.values()];
}

function onlineIn(rows: Row[]): number {
  return rows.filter(({ online }) => online).length;
}

function sum(rows: Row[], field: 'total' | 'good'): number {
  return rows.reduce((total, row) => total + row[field], 0);
}
