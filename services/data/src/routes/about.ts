/*
 * Reports the state of the service and serves the administrators' page. Neither route names a
 * caller check, so the health answer says only whether an admin token is set, not what it is.
 */
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot } from '#common';
import * as calls from '#contracts/data-service';
import { CONTRACTS_VERSION } from '#contracts/manifest';
import { type RouteSpec, route, serve } from '#server';
import type { Parts } from '../parts.ts';

const WORKBENCH = path.join(codeRoot, 'services/data/public/admin.html');

export function aboutRoutes({ settings, capabilities, startedAt }: Parts): RouteSpec[] {
  return [
    serve(calls.dataServiceHealth, {}, () => {
      const { count, authzEnabled, engine } = capabilities.list();
      return {
        service: 'davudov-data',
        version: settings.version,
        contractsVersion: CONTRACTS_VERSION,
        environmentId: settings.environmentId,
        status: 'up',
        uptimeSec: Math.floor((Date.now() - startedAt) / 1000),
        capabilities: count,
        authzEnabled,
        engine,
        adminConfigured: Boolean(settings.adminToken),
        ts: new Date().toISOString(),
      };
    }),
    route('GET', /^\/data\/admin\/?$/, { raw: true }, async ({ res }) => {
      // Read anew for each request, and `no-store` keeps browsers from holding it, so a changed
      // page shows without a restart. The head is written only after the read succeeds.
      const page = await fs.promises.readFile(WORKBENCH);
      res.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(page);
    }),
  ];
}
