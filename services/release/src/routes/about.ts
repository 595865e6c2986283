/*
 * Serves the landing page, its static files, the console page and a health report. The landing
 * page and the report both ask the store for the releases on each request, while the settings are
 * taken once, when the routes are built.
 */
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot } from '#common';
import * as calls from '#contracts/releases';
import { answer, type RouteSpec, route, serve, staticFolder } from '#server';
import { OWN_HEADERS } from '../entrance.ts';
import type { Parts } from '../parts.ts';
import { renderLanding } from '../render.ts';
import { SERVICE, VERSION } from '../settings.ts';
import { STATUSES } from '../state.ts';
import { currentRelease, listReleases, USUAL_PLATFORM } from '../store.ts';

const PUBLIC = path.join(codeRoot, 'services/release/public');
/**
 * no-cache lets a browser keep the page but makes it ask again before using its copy.
 */
const PAGE = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-cache' };

/** The pages of this service, and how it is. */
export function aboutRoutes({ settings, trustKey }: Parts): RouteSpec[] {
  const { data, environmentId, site, adminToken, allowUnsigned, publicBase } = settings;
  const assets = staticFolder(PUBLIC, { ...OWN_HEADERS, 'cache-control': 'no-cache' });
  return [
    route('*', /^\/(release)?$/, { raw: true, body: 'none' }, ({ res }) => {
      // A raw route gets the response itself, so the handler has to end it.
      res.writeHead(302, { location: '/release/' }).end();
    }),
    route('GET', /^\/release\/(index\.html)?$/, {}, async () => {
      // Listed once and handed to currentRelease as well, so that offer and history come from the
      // same listing.
      const published = (await listReleases(data)).filter(({ status }) => status === 'published');
      const body = renderLanding({
        releases: published,
        current: await currentRelease(data, USUAL_PLATFORM, published),
        environmentId,
        assetBase: '/release/assets',
        productName: site.name,
        adminUrl: site.adminUrl,
        icp: site.icp,
        tagline: site.tagline,
      });
      return answer({ body, headers: PAGE });
    }),
    route('GET', '/release/assets/*file', { raw: true }, ({ req, res, params }) => assets(req, res, params.file!)),
    route('*', /^\/release\/console\/?$/, { body: 'none' }, async () =>
      answer({ body: await fs.promises.readFile(path.join(PUBLIC, 'console.html'), 'utf8'), headers: PAGE }),
    ),
    serve(calls.releaseServiceHealth, {}, async () => {
      // In the report a key means 'configured' even where unsigned builds are allowed;
      // allowUnsigned decides only when there is no key. current is null while no release is out.
      const releases = await listReleases(data);
      // Asked for each entry of STATUSES, so a status without releases is reported as 0 instead of
      // being left out.
      const count = (status: string) => releases.filter((one) => one.status === status).length;
      return {
        ok: true,
        service: SERVICE,
        version: VERSION,
        environmentId,
        trust: trustKey ? 'configured' : allowUnsigned ? 'unsigned-allowed' : 'missing',
        writes: adminToken ? 'enabled' : 'disabled',
        artifactStore: publicBase ? 'redirect' : 'local',
        current: (await currentRelease(data, USUAL_PLATFORM, releases))?.version ?? null,
        counts: Object.fromEntries(STATUSES.map((status) => [status, count(status)])),
        time: new Date().toISOString(),
      };
    }),
  ];
}
