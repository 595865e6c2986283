/*
 * Sends the public list of apps and the view of a single one. The list arrives as ready pieces of
 * JSON, which are written one after the other, compressed if the client and the size allow it.
 */
import { pipeline } from 'node:stream/promises';
import * as calls from '#contracts/market-apps';
import { answer, packingFor, type RouteSpec, route, serve } from '#server';
import { publicApp, publicApps } from '../../apps/public-apps.ts';
import { replyHeaders } from '../../entrance.ts';
import type { Parts } from '../../parts.ts';

/** The apps as everybody sees them, signed in or not. */
export function publicAppRoutes(parts: Parts): RouteSpec[] {
  return [
    route('GET', calls.listPublicApps.path, { raw: true }, async ({ req, res, query }) => {
      const pieces = await publicApps(parts, query.q);
      // The sum becomes content-length below when nothing is packed, so length has to count bytes
      // and not characters.
      const size = pieces.reduce((sum, { length }) => sum + length, 0);
      const type = 'application/json; charset=utf-8';
      const headers = { ...replyHeaders(parts.settings.corsOrigin), 'content-type': type };
      const packing = packingFor(req, { type, size }); // megabytes with a thousand apps
      if (packing) {
        res.writeHead(200, { ...headers, ...packing.headers });
        // The status is already out by now, so a failure, such as a client that leaves, can no
        // longer become an error answer and is dropped.
        return pipeline(pieces, packing.pack, res).catch(() => {});
      }
      res.writeHead(200, { ...headers, 'content-length': size });
      res.cork(); // sent together
      for (const piece of pieces) res.write(piece);
    }),
    serve(calls.publicApp, {}, async ({ params }) => answer({ body: await publicApp(parts, params.appId) })),
  ];
}
