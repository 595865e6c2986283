import { answer, type RouteContext, type RouteSpec, route, routeGroup } from '#server';
import { buildGaps, buildGapsCsv, buildGapsMd, gapRows } from '../catalog/gaps.ts';
import { buildCoverage, buildNode, buildSearch, buildTree } from '../catalog/network.ts';
import { buildNodes } from '../catalog/nodes.ts';
import { type CatalogSnapshot, headOf, load, loadSeed, pickScale } from '../catalog/snapshot.ts';
import { buildStats } from '../catalog/stats.ts';
import { buildSystemDetail, buildSystems } from '../catalog/systems.ts';
import { buildTimeline } from '../catalog/timeline.ts';

export { type CatalogSnapshot, load, loadSeed, pickScale };

type View = (snapshot: CatalogSnapshot, ctx: RouteContext) => unknown;

const VIEWS: [path: string, view: View][] = [
  ['/catalog/v1/stats', buildStats],
  ['/catalog/v1/systems', buildSystems],
  ['/catalog/v1/systems/:code', (snapshot, { params }) => buildSystemDetail(snapshot, params.code!)],
  [
    '/catalog/v1/tree',
    (snapshot, { query }) =>
      buildTree(snapshot, query.root || null, Number(query.depth === undefined ? 2 : query.depth)),
  ],
  ['/catalog/v1/node/:id', (snapshot, { params }) => buildNode(snapshot, params.id!)],
  ['/catalog/v1/coverage', buildCoverage],
  ['/catalog/v1/gaps', buildGaps],
  ['/catalog/v1/timeline', buildTimeline],
  ['/catalog/v1/search', (snapshot, { query }) => buildSearch(snapshot, query.q ?? '')],
  ['/catalog/v1/nodes', buildNodes],
  ['/catalog/nodes', buildNodes],
  ['/catalog/gaps', gapExport],
  ['/catalog/v1/meta', meta],
];

/** The catalogue tells what there is, how much of it and whether it is connected, never what a device says. */
export const catalogRoutes: RouteSpec[] = routeGroup(
  { public: true },
  VIEWS.map(([path, view]) =>
    route('GET', path, {}, async (ctx) => view(await load(pickScale(ctx), ctx.query.reload === '1'), ctx)),
  ),
);

export { catalogRoutes as routes };
export default catalogRoutes;

function gapExport(snapshot: CatalogSnapshot, { query }: RouteContext) {
  const format = query.format?.toLowerCase();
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

function meta(snapshot: CatalogSnapshot) {
  const { scale, scaleLabel, generatedAt } = snapshot.summary;
  return {
    ...headOf(snapshot, '目录元信息：规模档、生成时间、路由说明'),
    ...{ scale, scaleLabel, generatedAt, cachedAt: new Date(snapshot.at).toISOString() },
    routes: VIEWS.slice(0, 9).map(([path]) => (path.endsWith('/search') ? `${path}?q=` : path)),
  };
}
