/*
 * Turns a catalogue snapshot into the answers of the catalogue routes. The shared options `shown`
 * mark the routes public and load the snapshot in the place where other routes find out who is
 * calling, so a handler only passes `caller.snapshot` to a builder. The gap export then chooses
 * between CSV, Markdown and plain data, and the meta answer describes the snapshot together with
 * paths taken from this same route table.
 */
import * as calls from '#contracts/catalog-views';
import { answer, type RouteContext, type RouteSpec, route, serve } from '#server';
import { buildGaps, buildGapsCsv, buildGapsMd, gapRows } from '../catalog/gaps.ts';
import { buildCoverage, buildNode, buildSearch, buildTree } from '../catalog/network.ts';
import { buildNodes } from '../catalog/nodes.ts';
import { type CatalogSnapshot, headOf, load, loadSeed, pickScale } from '../catalog/snapshot.ts';
import { buildStats } from '../catalog/stats.ts';
import { buildSystemDetail, buildSystems } from '../catalog/systems.ts';
import { buildTimeline } from '../catalog/timeline.ts';

export { type CatalogSnapshot, load, loadSeed, pickScale };

/** Every view is drawn from the same snapshot. */
const shown = {
  public: true,
  // What this returns reaches the handlers as `caller`. Only the exact text `1` in `reload` hands
  // `load` a true second argument; `reload=true` does not.
  async caller(ctx: RouteContext) {
    return { snapshot: await load(pickScale(ctx), ctx.query.reload === '1') };
  },
};

/** The catalogue tells what there is, how much of it and whether it is connected, never what a device says. */
export const catalogRoutes: RouteSpec[] = [
  serve(calls.catalogStats, shown, ({ caller }) => buildStats(caller.snapshot)),
  serve(calls.catalogSystems, shown, ({ caller }) => buildSystems(caller.snapshot)),
  serve(calls.catalogSystem, shown, ({ caller, params }) => buildSystemDetail(caller.snapshot, params.code)),
  serve(calls.catalogTree, shown, ({ caller, query: { root, depth = 2 } }) =>
    buildTree(caller.snapshot, root || null, Number(depth)),
  ),
  serve(calls.catalogNode, shown, ({ caller, params }) => buildNode(caller.snapshot, params.id)),
  serve(calls.catalogCoverage, shown, ({ caller }) => buildCoverage(caller.snapshot)),
  serve(calls.catalogGaps, shown, ({ caller }) => buildGaps(caller.snapshot)),
  serve(calls.catalogTimeline, shown, ({ caller }) => buildTimeline(caller.snapshot)),
  serve(calls.searchCatalog, shown, ({ caller, query }) => buildSearch(caller.snapshot, query.q ?? '')),
  serve(calls.catalogNodes, shown, ({ caller }) => buildNodes(caller.snapshot)),
  route('GET', '/catalog/v1/nodes', shown, ({ caller }) => buildNodes(caller.snapshot)),
  route('GET', '/catalog/gaps', shown, ({ caller, query }) => gapExport(caller.snapshot, query.format)),
  route('GET', '/catalog/v1/meta', shown, ({ caller }) => meta(caller.snapshot)),
];

export { catalogRoutes as routes };
export default catalogRoutes;

/**
 * The case of `wanted` doesn't matter: `CSV` downloads a CSV file. A missing or unknown format
 * falls through to plain data, where `rows` comes last and so wins over a field of that name in
 * `gaps`.
 */
function gapExport(snapshot: CatalogSnapshot, wanted = '') {
  const format = wanted.toLowerCase();
  if (format === 'csv') return download('csv', 'text/csv', buildGapsCsv(snapshot));
  if (format === 'md') return download('md', 'text/markdown', buildGapsMd(snapshot));
  const gaps = buildGaps(snapshot);
  return { ...gaps, rows: gapRows(gaps) };
}

function download(ending: string, type: string, body: string) {
  const headers = {
    'content-type': `${type}; charset=utf-8`,
    'content-disposition': `attachment; filename="catalog-gaps.${ending}"`,
  };
  return answer({ headers, body });
}

/**
 * The paths are cut from the first nine entries of `catalogRoutes`, stats to search, so their
 * order matters: an entry inserted among them pushes search out of this answer. The table may name
 * itself here because the function runs only on a request, after the constant is set.
 */
function meta(snapshot: CatalogSnapshot) {
  const { scale, scaleLabel, generatedAt } = snapshot.summary;
  return {
    ...headOf(snapshot, '目录元信息：规模档、生成时间、路由说明'),
    scale,
    scaleLabel,
    generatedAt,
    cachedAt: new Date(snapshot.at).toISOString(),
    routes: catalogRoutes.slice(0, 9).map(({ path }) => (path === calls.searchCatalog.path ? `${path}?q=` : path)),
  };
}
