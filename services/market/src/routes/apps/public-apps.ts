import { answer, type RouteSpec, route } from '#server';
import { publicApp, publicApps } from '../../apps/public-apps.ts';
import { replyHeaders } from '../../entrance.ts';
import type { Parts } from '../../parts.ts';

/** The apps as everybody sees them, signed in or not. */
export function publicAppRoutes(parts: Parts): RouteSpec[] {
  return [
    route('GET', '/market/api/v1/apps', { raw: true }, async ({ res, query }) => {
      const pieces = await publicApps(parts, query.q);
      res.writeHead(200, {
        ...replyHeaders(parts.settings.corsOrigin),
        'content-type': 'application/json; charset=utf-8',
        'content-length': pieces.reduce((sum, { length }) => sum + length, 0),
      });
      res.cork(); // sent together
      for (const piece of pieces) res.write(piece);
    }),
    route('GET', '/market/api/v1/apps/:appId', {}, async ({ params }) =>
      answer({ body: await publicApp(parts, params.appId!) }),
    ),
  ];
}
