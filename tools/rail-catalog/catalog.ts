/*
 * Spreads a wanted number of devices over the places of a simulated network and sums them up. Rows
 * of one device type at one place come first; cells, one for each place and system, are grouped
 * from them, and the summary draws on both. Sums of devices and points take in connected rows or
 * cells only. Nothing is random, so for the same size only `generatedAt` differs between two runs.
 */
import type { CatalogCell, CatalogScale, CatalogSummary, CellCounts, NetworkNode } from '#contracts/catalog';
import { railNetwork } from './network.ts';
import { type RailSystem, SYSTEMS } from './systems.ts';

export interface RailSize {
  scale: CatalogScale;
  scaleLabel: string;
  /** Of each line. */
  stations: number[];
  /** All that are connected. */
  devices: number;
}

/** The devices of one type at one place. */
interface Stock {
  node: NetworkNode;
  system: RailSystem;
  type: RailSystem['types'][number];
  /**
   * The same in all rows of one place and system, since it is decided for the system before its
   * types are spread out.
   */
  state: CatalogCell['state'];
  devices: number;
  /**
   * Values of all these devices together: devices times the type's `fields`.
   */
  points: number;
}

/** A simulated network of a size, always the same one: its places, what each has of each system, and the sums. */
export function railCatalog(size: RailSize) {
  const places = railNetwork(size.stations);
  const stock = stockOf(places, size.devices);
  const cells = [...Map.groupBy(stock, ({ node, system }) => `${node.id}|${system.code}`).values()].map(
    (own): CatalogCell => {
      // The first row can speak for the cell: a group is never empty, and its rows share node,
      // system and state.
      const { node, system, state } = own[0]!;
      return { nodeId: node.id, system: system.code, state, devices: sum(own, 'devices'), assets: sum(own, 'points') };
    },
  );
  const nodes = places.map((node) => ({ ...node, stats: statsOf(node, places, cells) }));
  return { summary: summaryOf(size, nodes, stock, cells), nodes, cells };
}

function stockOf(places: NetworkNode[], wanted: number): Stock[] {
  // Both indexes feed the choice of gaps: `at` is the position in the whole network, `order` that
  // among the systems of this kind of place. Reordering either list moves the missing cells.
  const rows = places.flatMap((node, at) =>
    SYSTEMS.filter((system) => system.at === node.type).flatMap((system, order) => {
      const state = stateOf(system, node, at + 3 * order);
      return system.types.map((type) => ({ node, system, type, state }));
    }),
  );
  const connected = rows.filter(({ state }) => state === 'connected');
  // The counts in `SYSTEMS` are proportions: this factor stretches those of the connected rows to
  // the wanted total.
  const factor = wanted / connected.reduce((total, { type }) => total + type.count, 0);
  let [exact, given] = [0, 0];
  return rows.map((row) => {
    // A missing system still gets the devices it would have, rounded by itself. They appear in its
    // cell but stay out of the wanted total.
    let devices = row.state === 'na' ? 0 : Math.round(row.type.count * factor);
    if (row.state === 'connected') {
      exact += row.type.count * factor; // what rounding takes here it gives there, so that the sum is right
      // With a factor of 0.5 and two counts of 3, `exact` goes 1.5, then 3: the rows get 2 and 1,
      // together 3, where rounding each alone would give 4.
      devices = Math.round(exact) - given;
      given += devices;
    }
    return { ...row, devices, points: devices * row.type.fields };
  });
}

function stateOf({ undergroundOnly, note }: RailSystem, { attrs }: NetworkNode, number: number): CatalogCell['state'] {
  // Asked first, so a system that an elevated station does without counts as not applicable there,
  // even where its number would make it missing.
  if (undergroundOnly && attrs?.structure === 'elevated') return 'na';
  // The `||` binds before the `?`: a note makes the system missing everywhere, otherwise each
  // number that leaves 10 when divided by 11 does. The second station of the first line is place
  // 4; its third system gets 4 + 3 × 2 = 10 and is missing.
  return note || number % 11 === 10 ? 'missing' : 'connected';
}

function statsOf(node: NetworkNode, places: NetworkNode[], cells: CatalogCell[]): Record<string, number> {
  const below = new Set([node.id]);
  // One pass is enough only because a parent is in the set before its children are looked at.
  for (const { id, parentId } of places) if (parentId && below.has(parentId)) below.add(id); // parents come first
  const own = cells.filter(({ nodeId }) => below.has(nodeId));
  const connected = own.filter(({ state }) => state === 'connected');
  const { total, na } = countsOf(own);
  // Coverage is a percentage with one decimal, leaving out cells that don't apply: 8 connected of
  // 10 with 1 `na` is 8000 / 9, rounded to 889, so 88.9. The `Math.max` gives 0 instead of a
  // division by zero for a place without cells, such as a substation.
  return {
    devices: connected.reduce((all, { devices }) => all + devices, 0),
    assets: connected.reduce((all, { assets = 0 }) => all + assets, 0),
    cells: total,
    cellsConnected: connected.length,
    systems: new Set(connected.map(({ system }) => system)).size,
    coverage: Math.round((connected.length * 1000) / Math.max(1, total - na)) / 10,
  };
}

function summaryOf(size: RailSize, nodes: NetworkNode[], stock: Stock[], cells: CatalogCell[]): CatalogSummary {
  const connected = stock.filter(({ state }) => state === 'connected');
  const bySystem = [...Map.groupBy(connected, ({ system }) => system.code)];
  const count = (type: NetworkNode['type']) => nodes.filter((node) => node.type === type).length;
  const assets = sum(connected, 'points');
  // Types are grouped by object identity, which works because the rows carry the very objects from
  // `SYSTEMS`. A type has one row at a place, so the number of rows is the number of places.
  const types = bySystem.flatMap(([system, own]) =>
    [...Map.groupBy(own, ({ type }) => type)].map(([type, those]) => ({
      system,
      type,
      devices: sum(those, 'devices'),
      points: sum(those, 'points'),
      nodes: those.length,
    })),
  );
  return {
    scale: size.scale,
    scaleLabel: size.scaleLabel,
    generatedAt: new Date().toISOString(),
    network: {
      lines: count('LINE'),
      stations: count('STATION'),
      sections: count('SECTION'),
      depots: count('DEPOT'),
      parkings: count('PARKING'),
      substations: count('SUBSTATION'),
      occ: count('OCC'),
    },
    systems: SYSTEMS.map(({ code, name, level, domain, note }) => ({ code, name, level, domain, note })),
    bySystem: Object.fromEntries(
      SYSTEMS.map(({ code }) => {
        // Empty for a system that is connected nowhere; it keeps its entry here with zeros, while
        // `bySystemDevice` leaves it out.
        const own = connected.filter(({ system }) => system.code === code);
        const counts = countsOf(cells.filter(({ system }) => system === code));
        return [code, { devices: sum(own, 'devices'), points: sum(own, 'points'), cells: counts }];
      }),
    ),
    bySystemDevice: Object.fromEntries(
      bySystem.map(([code]) => {
        const own = types.filter(({ system }) => system === code);
        return [
          code,
          Object.fromEntries(
            own.map(({ type, devices, points, nodes }) => [type.code, { devices, assets: points, nodes }]),
          ),
        ];
      }),
    ),
    deviceTypes: SYSTEMS.flatMap(({ types }) => types.map(({ code, name, fields }) => ({ code, name, fields }))),
    byDeviceType: types.map(({ type, ...figures }) => ({ type: type.name, ...figures })),
    byLevel: Object.fromEntries(
      [...Map.groupBy(connected, ({ system }) => system.level)].map(([level, own]) => [
        level,
        { devices: sum(own, 'devices'), points: sum(own, 'points') },
      ]),
    ),
    catalog: {
      cells: countsOf(cells),
      nodes: nodes.length,
      systems: SYSTEMS.length,
      devices: sum(connected, 'devices'),
      connectedSystems: bySystem.length,
      connectedDeviceTypes: types.length,
      assets,
      connected: assets,
      stable: Math.round(assets * 0.94),
      verified: Math.round(assets * 0.6),
      stableRate: 94,
    },
    dataSource: { stationNames: '站名为虚构', lineLength: '未按里程', note: '仿真数据，用于演示与自测' },
    sources: [],
    stress: false,
    deviceScale: 1,
  };
}

function countsOf(cells: CatalogCell[]): CellCounts {
  const counts = { total: cells.length, connected: 0, missing: 0, na: 0 };
  // The states double as the names of the counters, so a new state needs a counter of its own
  // here.
  for (const { state } of cells) counts[state]++;
  return counts;
}

function sum(stock: Stock[], field: 'devices' | 'points'): number {
  return stock.reduce((total, one) => total + one[field], 0);
}
