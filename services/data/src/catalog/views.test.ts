/*
 * Tests the catalogue views on three kinds of data: a generated network read from files, a small
 * snapshot made by hand, and a running service whose engine can be told to fail. The first covers
 * loading and caching, the second the exact figures and orders, the third what a reply says when
 * the engine is away. `small` is shared by two tests, so the builders must leave it unchanged.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import type { CatalogCell, CatalogSummary, NetworkNode } from '#contracts/catalog';
import type { RouteError } from '#server';
import { setEnv, tempDir } from '#tests/support';
import { startData } from '../data-service.fixture.ts';
import { emptySummary } from '../real/catalog-real.ts';
import { buildGaps, buildGapsCsv, buildGapsMd } from './gaps.ts';
import { buildCoverage, buildNode, buildSearch, buildTree } from './network.ts';
import { buildNodes } from './nodes.ts';
import { type CatalogSnapshot, load, pickScale } from './snapshot.ts';
import { buildStats } from './stats.ts';
import { buildSystemDetail, buildSystems } from './systems.ts';
import { buildTimeline } from './timeline.ts';

/** Two stations without a line, and a system that is connected nowhere. */
function snapshotOf(nodes: NetworkNode[], cells: CatalogCell[] = [], assets = 1000): CatalogSnapshot {
  const system = (code: string, name: string) => ({ code, name, level: 'station' });
  // `emptySummary` fills in the fields that don't matter here. BAS has a device record and FAS has
  // none, which makes FAS the missing system.
  const summary: CatalogSummary = {
    ...emptySummary(''),
    available: true,
    reason: undefined,
    systems: [system('FAS', '火灾报警'), system('BAS', '环控')],
    bySystem: { BAS: { devices: 3, points: 9 } },
    bySystemDevice: { BAS: { PUMP: { devices: 3, assets: 9, nodes: 1 } } },
  };
  // These totals deliberately don't follow from `cells`: the coverage metric reads the summary,
  // the matrix reads the cells.
  summary.catalog = { ...summary.catalog, assets, cells: { total: 10, connected: 6, missing: 2, na: 2 } };
  const nodeById = new Map(nodes.map((node) => [node.id, node]));
  const cellMap = new Map(cells.map((cell) => [`${cell.nodeId}|${cell.system}`, cell]));
  return { scale: 'REAL', summary, nodes, nodeById, cells, cellMap, at: 0 };
}

/**
 * Without a parent, stations stand at the top, so a tree of several needs the made-up root.
 */
const station = (code: string, name = code): NetworkNode => ({ id: `station:${code}`, type: 'STATION', code, name });
const cell = (code: string, system: string, state: CatalogCell['state'], devices = 0): CatalogCell => ({
  nodeId: `station:${code}`,
  system,
  state,
  devices,
});
/**
 * The stations are given against the order of their codes, to show the sorting. The comma and the
 * equals sign in their names are for the CSV test. The cell at 'X' has no node, which the matrix
 * must cope with.
 */
const small = snapshotOf(
  [station('B', '乙,站'), station('A', '=甲站')],
  [
    cell('A', 'BAS', 'connected', 3),
    cell('B', 'BAS', 'missing'),
    cell('A', 'FAS', 'missing'),
    cell('X', 'BAS', 'missing'),
  ],
);
const messageOf = (reply: object) => (reply as RouteError).__error.message;

test('a simulated network shows every view, at every size', async (t) => {
  const folder = tempDir(t);
  // The generator runs in a process of its own and writes its files to the temporary folder, from
  // which `load` then reads.
  const made = await runChild(process.execPath, [path.join(codeRoot, 'tools/gen-rail-catalog.ts'), folder]);
  assert.equal(made.code, 0, made.stderr);
  // 'Seed' and 's' are spelt this way to show that case doesn't matter in either setting.
  setEnv(t, { CATALOG_SOURCE: 'Seed', CATALOG_DIR: folder, CATALOG_SCALE: 's' });
  // 'l' is taken from the query; 'REAL' is no size, so it falls back to the environment like a
  // query without a scale.
  assert.deepEqual(
    ['l', 'REAL', undefined].map((scale) => pickScale({ query: scale ? { scale } : {} })),
    ['L', 'S', 'S'],
  );
  // Both loads of S start before either has finished, so getting the same object shows that they
  // shared one read.
  const [snapshot, again, large] = await Promise.all([load('S'), load('S'), load('M')]);
  // A forced load must give a new object even though the old one is still good.
  assert.deepEqual([snapshot === again, (await load('S', true)) === again], [true, false]);
  const stats = buildStats(large);
  assert.deepEqual(
    [stats.simulated, stats.available, stats.metrics[1]!.value, stats.scope.stations],
    [true, true, 20_000, 50],
  );

  const { columns, rows } = buildCoverage(snapshot);
  // The three states all have to occur, or the small network wouldn't exercise the whole matrix.
  const states = new Set(rows.flatMap(({ cells }) => cells.map(({ state }) => state)));
  assert.deepEqual([rows.length, rows[0]!.lineCode, states.size], [6, 'L1', 3]);
  const tree = buildTree(snapshot, null, 9) as Exclude<ReturnType<typeof buildTree>, RouteError>;
  // The line comes before the OCC by rank, and counts leave out nodes of type SYSTEM.
  assert.deepEqual(
    tree.root.children!.map(({ type, childCount }) => [type, childCount]),
    [
      ['LINE', 13],
      ['OCC', 0],
    ],
  );
  const node = buildNode(snapshot, rows[0]!.id) as Exclude<ReturnType<typeof buildNode>, RouteError>;
  // The first station has a cell of its own for each system that makes a column.
  assert.equal(node.cells.length, columns.length);
  const systems = buildSystems(snapshot);
  assert.deepEqual(
    [systems.total, systems.rows.at(-1)!.state, systems.rows.at(-1)!.note],
    [20, 'missing', '厂家接口未开放'],
  );
  assert.equal(buildGaps(snapshot).totalCells, buildStats(snapshot).cells.missing);
  // L is first read from the good folder and remembered. The second load must still fail, which
  // shows that a snapshot from another folder isn't used.
  await assert.rejects(
    load('L', true).then(() => readMissing(t)),
    { code: 'ENOENT' },
  );
});

function readMissing(t: Parameters<typeof setEnv>[0]): Promise<CatalogSnapshot> {
  setEnv(t, { CATALOG_DIR: tempDir(t) });
  return load('L');
}

test('figures, tree, matrix and search keep to their rules', async () => {
  const { metrics } = buildStats(small);
  // 10 cells less 2 leave 8, of which 6 are 75 %.
  assert.deepEqual([metrics[4]!.value, metrics[4]!.hint], [75, '已接 6 / 应有 8 格（已扣 2 个「不涉及」）']);
  assert.deepEqual([metrics[0]!.value, metrics[0]!.total], [1, 2]);
  // Each row holds the total, what the last two months add, and their cumulative figures. With 5
  // points rounding reaches only 4, yet the curve must end at 5.
  for (const [total, last, sum] of [
    [1000, [150, 220], [780, 1000]],
    [5, [1, 1], [3, 5]],
    [0, [0, 0], [0, 0]],
  ] as const) {
    const ending = buildTimeline(snapshotOf([], [], total)).series.slice(-2);
    assert.deepEqual([ending.map(({ added }) => added), ending.map(({ cumulative }) => cumulative)], [last, sum]);
  }

  // Boils a tree down to the root's id, its count and the codes of its children, undefined if none
  // were opened.
  const shown = (depth: number, root: string | null = null) => {
    const tree = buildTree(small, root, depth) as Exclude<ReturnType<typeof buildTree>, RouteError>;
    return [tree.root.id, tree.root.childCount, tree.root.children?.map(({ code }) => code).join('')];
  };
  // Depth 0 and NaN both stop at the root, which still gives its count of 2.
  assert.deepEqual([shown(0), shown(Number.NaN)], Array(2).fill(['__root__', 2, undefined]));
  // Half a level opens one, and an unknown root falls back to the whole network. 'AB' shows the
  // order by code.
  assert.deepEqual([shown(0.5), shown(2, 'none')], Array(2).fill(['__root__', 2, 'AB']));
  assert.equal(messageOf(buildTree(snapshotOf([]), null, 2)), 'unknown_node: null');
  assert.equal(messageOf(buildNode(small, 'none')), 'unknown_node: none');
  assert.equal(messageOf(buildSystemDetail(small, 'XYZ')), 'unknown_system: XYZ');

  const { columns, columnStats, rows } = buildCoverage(small);
  // BAS has cells at two known stations and FAS at one, so BAS leads although the summary lists
  // FAS first.
  assert.deepEqual(
    [columns.map(({ system }) => system), rows.map(({ code }) => code)],
    [
      ['BAS', 'FAS'],
      ['A', 'B'],
    ],
  );
  // Station A has FAS as missing; B has no such cell and counts as na.
  assert.deepEqual(columnStats[1], { system: 'FAS', name: '火灾报警', connected: 0, missing: 1, na: 1 });

  const many = snapshotOf(Array.from({ length: 120 }, (_, at) => station(`bas${at}`)));
  const found = buildSearch(many, ' BAS ');
  // 120 stations and the system BAS match. The query is trimmed for matching but returned as it
  // was asked.
  assert.deepEqual([found.q, found.hits.length, found.total], [' BAS ', 50, 121]);
  assert.deepEqual(buildSearch(many, '').hits, []);
  // FAS has no device types, hence undefined in place of a count of domains.
  assert.deepEqual(
    (await buildNodes(small)).nodes.map(({ state, deviceTypes }) => [state, deviceTypes[0]?.dataDomains.length]),
    [
      ['connected', 7],
      ['missing', undefined],
    ],
  );
});

test('gaps become a list that spreadsheets and people read', () => {
  const { totalCells, groups, insufficient } = buildGaps(small);
  // Three cells are missing, but the groups list one each: the cell at the unknown node 'X' is
  // only in the total.
  assert.deepEqual([totalCells, groups.map(({ cells }) => cells.length), insufficient[0]!.code], [3, [1, 1], 'FAS']);
  // The last line ends with a line break too, so splitting leaves an empty fourth piece.
  const [head, first, second, end] = buildGapsCsv(small).split('\r\n');
  // The mark at the start lets spreadsheet programs recognise UTF-8, without which Chinese
  // headings may be garbled.
  assert.equal(head, '\uFEFF系统,系统名,节点编码,节点名称,节点类型,应有台数,应有点位,建议接入方式');
  // A name that contains the separator has to be quoted to stay in one column.
  assert.match(first!, /^BAS,环控,B,"乙,站",STATION,0,0,/);
  // The apostrophe makes a spreadsheet take the name as text, not as a formula.
  assert.match(second!, /^FAS,火灾报警,A,'=甲站,/);
  assert.equal(end, '');
  const text = buildGapsMd(small);
  assert.match(text, /\*\*3\*\* 个，涉及系统 \*\*2\*\* 个\n/);
  assert.match(text, /\n\| BAS 环控 \| 乙,站（B） \| STATION \|.*\|\n/);
});

test('an engine that is away never looks like a network without devices', async (t) => {
  const service = await startData(t);
  const get = async (target: string) => (await service.get(`/catalog/${target}`)).body;
  const { data } = await get('v1/stats');
  assert.deepEqual([data.scale, data.available, data.reason, data.metrics[1].value], ['REAL', true, null, 1 + 3]);
  // `headOf` names `available` only when it is false, unlike the statistics, which have it in
  // every reply.
  assert.equal('available' in (await get('v1/systems')).data, false);
  const unknown = await service.get('/catalog/v1/node/station%3ANONE');
  assert.deepEqual([unknown.status, unknown.body.code, unknown.body.errorCode], [403, 0, 4404]);
  // The format is asked for in capitals to show that case doesn't matter.
  const table = await service.get('/catalog/gaps?format=CSV');
  assert.equal(table.headers.get('content-disposition'), 'attachment; filename="catalog-gaps.csv"');

  service.engine.failing = 500;
  assert.equal((await get('v1/systems')).data.rows.length, 1); // what was read a moment ago still holds
  const reason = 'engine /engine/catalog HTTP 500';
  // `reload=1` gets past what was remembered, so each view meets the failing engine and must give
  // its reason, not just zeros.
  for (const view of ['stats', 'systems', 'coverage', 'gaps', 'timeline', 'search?q=x', 'nodes']) {
    const reply = (await get(`v1/${view}${view.includes('?') ? '&' : '?'}reload=1`)).data;
    assert.deepEqual([reply.available, reply.reason], [false, reason], view);
  }
  // Without nodes there is no root to show, so the tree answers with an error that still carries
  // the engine's reason.
  const tree = await get('v1/tree?reload=1');
  assert.deepEqual([tree.message, tree.reason], ['unknown_node: null', reason]);
  // A table has no field for the reason, so its text must say that the list is incomplete; an
  // empty one would read as no gaps.
  assert.match(await get('gaps?format=csv&reload=1'), /清单不完整：engine/);
});
