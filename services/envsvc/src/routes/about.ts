/*
 * Answers questions about the service itself: whether it is alive, how its environments and hosts
 * are used, and the console page with its stylesheet. Health and overview are put together anew
 * for each call from the shared settings, adapter state and store, and change nothing there. Both
 * are public, as is the stylesheet; the page itself isn't marked so.
 */
import fs from 'node:fs';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import type { EnvHealth, EnvOverview } from '#contracts/environments';
import * as calls from '#contracts/environments';
import { CONTRACTS_VERSION } from '#contracts/manifest';
import { type RouteSpec, route, serve } from '#server';
import { hostViews } from '../hosts/views.ts';
import type { Parts } from '../parts.ts';
import { VERSION } from '../settings.ts';
import { typeOf } from '../store/public-vm.ts';
import { usage } from '../store/quota.ts';

/**
 * Resolved from this module's own folder, so the page is found whatever directory the process was
 * started in.
 */
const CONSOLE = path.resolve(import.meta.dirname, '../../public/console');

export function aboutRoutes(parts: Parts): RouteSpec[] {
  const { settings, adapterState } = parts;
  return [
    {
      ...serve(
        calls.envHealth,
        { public: true, body: 'none' },
        (): EnvHealth => ({
          ok: true,
          driver: settings.driver,
          version: VERSION,
          contractsVersion: CONTRACTS_VERSION,
          adapter: adapterState,
          quota: settings.quota,
        }),
      ),
      method: '*', // whoever only looks whether somebody is there may ask as he likes
    },
    serve(calls.envOverview, { public: true }, () => overview(parts)),
    route('GET', '/env/console/admin.css', { public: true, raw: true }, ({ res }) =>
      sendPage(res, 'admin.css', 'text/css'),
    ),
    route('GET', /^\/env\/console\/?$/, { raw: true }, ({ res }) => sendPage(res, 'index.html', 'text/html')),
  ];
}

/** Anybody may read it: no port, owner or address. */
function overview(parts: Parts): EnvOverview {
  const { settings, adapterState, store } = parts;
  const vms = store.vms();
  // The fields are named one by one instead of spread, so that a field added to a record or a host
  // view later doesn't become public by itself.
  return {
    asOf: new Date().toISOString(),
    driver: settings.driver,
    adapter: adapterState,
    usage: usage(vms),
    quota: settings.quota,
    vms: vms.map((vm) => ({
      id: vm.id,
      name: vm.name,
      status: vm.status,
      cpu: vm.cpu,
      memMB: vm.memMB,
      diskGB: vm.diskGB,
      appId: vm.appId ?? null,
      appVersion: vm.appVersion ?? null,
      ...typeOf(vm),
      snapshots: vm.snapshots?.length ?? 0,
    })),
    hosts: hostViews(parts).map((host) => ({
      id: host.id,
      name: host.name,
      driver: host.driver,
      online: host.online,
      cpu: host.cpu,
      memMB: host.memMB,
      diskGB: host.diskGB,
      maxVms: host.maxVms,
      usage: host.usage,
      vms: host.vms,
    })),
  };
}

/**
 * The file is read before the head is written, so a failed read can still be answered with an
 * error status. Reading it on each call, with `no-store`, lets a changed page show at the next
 * load.
 */
async function sendPage(res: ServerResponse, name: string, type: string): Promise<void> {
  const page = await fs.promises.readFile(path.join(CONSOLE, name));
  res.writeHead(200, { 'content-type': `${type}; charset=utf-8`, 'cache-control': 'no-store' }).end(page);
}
