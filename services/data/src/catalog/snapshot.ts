/*
 * Loads the catalogue that a request is answered from, and holds the helpers that the view
 * builders share. `load` takes the real catalogue or, if CATALOG_SOURCE says so, a simulated one
 * from JSON files; both pass through `indexed`, which adds the look-up maps. A real load that
 * fails becomes empty contents with a summary made from the error. `headOf` and `unknown` pass
 * that summary's state on, so the reader can tell a failure from a network without devices.
 */
import fs from 'node:fs/promises';
import path from 'node:path';
import { installPath } from '#common';
import type { CatalogCell, CatalogScale, CatalogSummary, NetworkNode } from '#contracts/catalog';
import type { CatalogChoice, CatalogHead, CellFigures } from '#contracts/catalog-views';
import type { RouteError } from '#server';
import { realCatalog, rememberError } from '../real/catalog-real.ts';

/** What one request works on. */
export interface CatalogSnapshot {
  scale: CatalogSummary['scale'];
  summary: CatalogSummary;
  nodes: NetworkNode[];
  nodeById: Map<string, NetworkNode>;
  cells: CatalogCell[];
  /** By `<node id>|<system>`. */
  cellMap: Map<string, CatalogCell>;
  /** When it was loaded, in milliseconds since 1970. */
  at: number;
}

type Contents = Pick<CatalogSnapshot, 'summary' | 'nodes' | 'cells'>;

const SCALES: readonly string[] = ['S', 'M', 'L'] satisfies CatalogScale[];

/** The size of the simulated network that a request wants. */
export function pickScale({ query }: { query: { [Name in keyof CatalogChoice]?: string } }): CatalogScale {
  // The query goes before the environment, and a name that isn't a size is passed over, not
  // refused: 'l' gives L, while 'REAL' falls through to CATALOG_SCALE and then to M.
  const named = [query.scale, process.env.CATALOG_SCALE].map((scale) => scale?.toUpperCase() ?? '');
  return (named.find((scale) => SCALES.includes(scale)) ?? 'M') as CatalogScale;
}

/** What is really connected, unless simulated networks were asked for: those never stand in for a silent engine. */
export async function load(scale: CatalogScale, force = false): Promise<CatalogSnapshot> {
  if (isSimulated()) return loadSeed(scale, force);
  // The empty arrays must be new for each failure. `indexed` goes by the nodes array, so a shared
  // one would bring back the summary of the first error.
  const found: Contents = await realCatalog(force).catch((error) => ({
    summary: rememberError(error),
    nodes: [],
    cells: [],
  }));
  return { scale: 'REAL', ...indexed(found), at: Date.now() };
}

/**
 * Holds promises, not results, so requests that arrive during a read share it.
 */
const seeds = new Map<CatalogScale, { folder: string; snapshot: Promise<CatalogSnapshot> }>();

/** Read once; `force` reads again. */
export function loadSeed(scale: CatalogScale, force = false): Promise<CatalogSnapshot> {
  const folder = path.resolve(process.env.CATALOG_DIR || installPath('var', 'catalog'));
  const known = seeds.get(scale);
  // A snapshot counts only for the folder it was read from, so a change of CATALOG_DIR is
  // followed.
  if (!force && known?.folder === folder) return known.snapshot;
  const snapshot = readSeed(folder, scale);
  const entry = { folder, snapshot };
  seeds.set(scale, entry);
  // A failed read is forgotten, so that the next request tries again; the caller still gets the
  // rejection. The comparison spares a newer entry that a forced read may have put there
  // meanwhile.
  snapshot.catch(() => {
    if (seeds.get(scale) === entry) seeds.delete(scale);
  });
  return snapshot;
}

async function readSeed(folder: string, scale: CatalogScale): Promise<CatalogSnapshot> {
  const read = async (part: string) =>
    JSON.parse(await fs.readFile(path.join(folder, `rail-${part}-${scale}.json`), 'utf8'));
  // All three files are needed, such as `rail-cells-M.json`; if one can't be read or parsed, the
  // whole load fails.
  const [summary, { nodes }, { cells }] = await Promise.all([read('summary'), read('network'), read('cells')]);
  return { scale, ...indexed({ summary, nodes, cells }), at: Date.now() };
}

/**
 * Weak keys let an index go together with its catalogue. Only the nodes array is compared, so new
 * cells or a new summary must come with a new array, or the old index is returned.
 */
const indexes = new WeakMap<NetworkNode[], Omit<CatalogSnapshot, 'scale' | 'at'>>();

/** A catalogue serves many requests, so it is indexed once. */
function indexed(found: Contents): Omit<CatalogSnapshot, 'scale' | 'at'> {
  const known = indexes.get(found.nodes);
  if (known) return known;
  const { summary, nodes, cells } = found;
  // Where an id or a pair of node and system occurs twice, the maps keep the last one.
  const index = {
    summary,
    nodes,
    cells,
    nodeById: new Map(nodes.map((node) => [node.id, node])),
    cellMap: new Map(cells.map((cell) => [`${cell.nodeId}|${cell.system}`, cell])),
  };
  indexes.set(nodes, index);
  return index;
}

function isSimulated(): boolean {
  return process.env.CATALOG_SOURCE?.toLowerCase() === 'seed';
}

/** What each reply begins with. */
export function headOf({ summary }: CatalogSnapshot, definition: string): CatalogHead {
  return { simulated: isSimulated(), asOf: summary.generatedAt ?? null, definition, ...absence(summary) };
}

function absence({ available, reason }: CatalogSummary): Pick<CatalogHead, 'available' | 'reason'> {
  // Only an explicit false counts as unavailable. Otherwise both keys stay out of the reply
  // altogether.
  return available === false ? { available, reason: reason ?? null } : {};
}

/** The answer to a name that the catalogue doesn't have. */
export function unknown({ summary }: CatalogSnapshot, message: string): RouteError {
  const { available, reason } = absence(summary);
  const why = available === false ? { reason: reason ?? undefined, detail: { available } } : {};
  return { __error: { code: 4404, message, ...why } };
}

export function nameOfSystem({ summary }: CatalogSnapshot, code: string): string {
  // An empty name falls back to the code as well.
  return summary.systems.find((system) => system.code === code)?.name || code;
}

const LEVELS: Record<string, string> = { network: '线网级', line: '线路级', station: '站级', edge: '端侧' };

export function nameOfLevel(level: string): string {
  // Looks at own keys only, so that a level called 'constructor' isn't answered with an inherited
  // member.
  return Object.hasOwn(LEVELS, level) ? LEVELS[level]! : level;
}

/**
 * What a cell calls `assets` is `points` in the views, and 0 where it is left out.
 */
export function figuresOf({ state, devices, assets = 0 }: CatalogCell): CellFigures {
  return { state, devices, points: assets };
}

export function toOneDecimal(value: number): number {
  return Math.round(value * 10) / 10;
}
