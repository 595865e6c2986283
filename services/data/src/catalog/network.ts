/*
 * Answers questions about places from a catalogue snapshot: a tree, one node's details, a matrix
 * of stations and systems, and a search. The functions only read the snapshot, and sort arrays
 * they have made themselves. Replies begin with what `headOf` gives, and a place that can't be
 * resolved yields the error object from `unknown`, not an exception. Tree and search skip nodes of
 * type SYSTEM; the search takes systems from the summary instead.
 */
import type { NetworkNode } from '#contracts/catalog';
import type {
  CatalogCoverage,
  CatalogNodeDetail,
  CatalogSearch,
  CatalogTree,
  CatalogTreeNode,
  CellFigures,
} from '#contracts/catalog-views';
import type { RouteError } from '#server';
import { type CatalogSnapshot, figuresOf, headOf, nameOfSystem, unknown } from './snapshot.ts';

/**
 * Levels shown below the root at most: a request for 9 gets 3.
 */
const DEEPEST = 3;
const MOST_HITS = 50;

/**
 * Order among siblings: lines first, then the places of rank 1, then sections. A type that isn't
 * listed gets 9 and comes last.
 */
const RANKS: Partial<Record<NetworkNode['type'], number>> = {
  LINE: 0,
  STATION: 1,
  DEPOT: 1,
  PARKING: 1,
  SUBSTATION: 1,
  OCC: 1,
  SECTION: 2,
};
const rankOf = ({ type }: NetworkNode) => RANKS[type] ?? 9;

const { compare } = new Intl.Collator();

/** The places below one of them; of the whole network when none is named, or one that doesn't exist. */
export function buildTree(snapshot: CatalogSnapshot, rootId: string | null, depth: number): CatalogTree | RouteError {
  // A missing or empty parent becomes null, so that all top-level places share one key.
  const children = Map.groupBy(snapshot.nodes, ({ parentId }) => parentId || null);
  const top = children.get(null) ?? [];
  // An unknown `rootId` is not refused here: `findRoot` then looks for a root of the whole. The
  // error remains for when that finds none, as in a snapshot without nodes.
  const root = (rootId && snapshot.nodeById.get(rootId)) || findRoot(snapshot.nodes, top, rootId);
  if (!root) return unknown(snapshot, `unknown_node: ${rootId}`);

  const show = (node: NetworkNode, below: number): CatalogTreeNode => {
    // The made-up root is known by identity, since no node names it as parent; its children are
    // the top-level places. They are counted even when the depth ends here, so a closed node still
    // tells how many it has.
    const own = (node === NETWORK ? top : (children.get(node.id) ?? [])).filter(({ type }) => type !== 'SYSTEM');
    const { id, type, code, name, stats = null, attrs } = node;
    const shown: CatalogTreeNode = {
      id,
      type,
      code,
      name,
      stats,
      ...(attrs && { attrs }),
      childCount: own.length,
    };
    // The negation also stops at NaN; `below <= 0` would be false for it and descend to the
    // leaves. A depth of 0.5 shows one level, as the next gets -0.5.
    if (!(below > 0)) return shown;
    own.sort((a, b) => rankOf(a) - rankOf(b) || compare(a.code, b.code));
    return { ...shown, children: own.map((child) => show(child, below - 1)) };
  };
  const definition = '空间树：线网→线路→车站/区间/场段（带计数）';
  return {
    ...headOf(snapshot, definition),
    scale: snapshot.summary.scale,
    root: show(root, Math.min(DEEPEST, depth)),
  };
}

/** Stands above the places of a catalogue that has no network of its own. */
const NETWORK: NetworkNode = { id: '__root__', type: 'NETWORK', code: 'ALL', name: '线网', attrs: {}, stats: {} };

/**
 * When no id was asked for, a NETWORK node in the data wins. Otherwise the top-level places
 * decide: several are put under `NETWORK`, a single one is the root itself, and none gives
 * undefined.
 */
function findRoot(nodes: NetworkNode[], top: NetworkNode[], asked: string | null): NetworkNode | undefined {
  const network = asked ? undefined : nodes.find(({ type }) => type === 'NETWORK');
  return network ?? (top.length > 1 ? NETWORK : top[0]);
}

export function buildNode(snapshot: CatalogSnapshot, nodeId: string): CatalogNodeDetail | RouteError {
  const node = snapshot.nodeById.get(nodeId);
  if (!node) return unknown(snapshot, `unknown_node: ${nodeId}`);
  const { id, type, code, name, path, attrs, stats } = node;
  // `cells` holds the node's own cells, not those of the places below it.
  return {
    ...headOf(snapshot, '节点详情：属性 + 统计 + 系统分布'),
    id,
    type,
    code,
    name,
    path,
    attrs,
    stats,
    childCount: snapshot.nodes.filter(({ parentId }) => parentId === id).length,
    cells: snapshot.cells
      .filter((cell) => cell.nodeId === id)
      .map((cell) => ({ system: cell.system, name: nameOfSystem(snapshot, cell.system), ...figuresOf(cell) }))
      .sort((a, b) => b.points - a.points),
  };
}

/** The systems that stations have, the most common one first. */
export function stationCells(snapshot: CatalogSnapshot): CatalogCoverage['columns'] {
  // A cell counts whatever its state, so a system that is missing at every station still gets a
  // column. Cells of unknown nodes are passed over, and equal counts stay in order of first
  // appearance.
  const counts = new Map<string, number>();
  for (const { nodeId, system } of snapshot.cells) {
    if (snapshot.nodeById.get(nodeId)?.type === 'STATION') counts.set(system, (counts.get(system) ?? 0) + 1);
  }
  return [...counts]
    .sort(([, a], [, b]) => b - a)
    .map(([system]) => ({ system, name: nameOfSystem(snapshot, system) }));
}

/**
 * One object shared by all empty places of the matrix, so it must not be changed.
 */
const NO_CELL: CellFigures = { state: 'na', devices: 0, points: 0 };

export function buildCoverage(snapshot: CatalogSnapshot): CatalogCoverage {
  const { nodeById, cellMap } = snapshot;
  const columns = stationCells(snapshot);
  const rows = snapshot.nodes
    .filter(({ type }) => type === 'STATION')
    .sort((a, b) => compare(a.parentId ?? '', b.parentId ?? '') || compare(a.code, b.code))
    .map(({ id, code, name, parentId, attrs }) => ({
      id,
      code,
      name,
      lineId: parentId,
      lineCode: nodeById.get(parentId ?? '')?.code,
      structure: attrs?.structure,
      cells: columns.map(({ system }) => {
        const cell = cellMap.get(`${id}|${system}`);
        return cell ? figuresOf(cell) : NO_CELL;
      }),
    }));
  const columnStats = columns.map((column, at) => {
    const counts = { connected: 0, missing: 0, na: 0 };
    // Each row's cells were made from `columns` in the same order, so `at` means the same system
    // in both. With FAS missing at one station and without a cell at the other, its column gets
    // missing 1 and na 1.
    for (const { cells } of rows) counts[cells[at]!.state]++;
    return { ...column, ...counts };
  });
  const definition = '覆盖矩阵：车站 × 站级系统，三态 connected/missing/na';
  return { ...headOf(snapshot, definition), scale: snapshot.summary.scale, columns, columnStats, rows };
}

export function buildSearch(snapshot: CatalogSnapshot, q: string): CatalogSearch {
  const head = headOf(snapshot, '搜索：按名称/编码匹配节点与系统');
  const wanted = q.trim().toLowerCase();
  // An empty text is contained in every name and would match everything.
  if (!wanted) return { ...head, q, hits: [] };
  const fits = ({ name, code }: { name: string; code: string }) =>
    [name, code].some((text) => text?.toLowerCase().includes(wanted));
  const nodes = snapshot.nodes.filter((node) => node.type !== 'SYSTEM' && fits(node));
  const systems = snapshot.summary.systems.filter(fits);
  // Nodes come before systems and the whole is cut again below, so 50 matching nodes leave no room
  // for a system. `total` counts the matches before either cut: 120 nodes and one system give 50
  // hits and a total of 121.
  const hits: CatalogSearch['hits'] = [
    ...nodes.slice(0, MOST_HITS).map(({ id, type, code, name, stats = null }) => ({
      kind: 'node' as const,
      id,
      type,
      code,
      name,
      stats,
    })),
    ...systems.map(({ code, name, level }) => ({ kind: 'system' as const, id: code, code, name, level })),
  ];
  return { ...head, q, hits: hits.slice(0, MOST_HITS), total: nodes.length + systems.length };
}
