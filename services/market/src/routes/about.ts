/*
 * Answers the health call from the settings, the signing keys and a list of apps read at that
 * moment.
 */
import { CONTRACTS_VERSION } from '#contracts/manifest';
import { marketHealth } from '#contracts/market-apps';
import { type RouteSpec, serve } from '#server';
import type { Parts } from '../parts.ts';
import { SERVICE, VERSION } from '../settings.ts';
import { listApps } from '../store.ts';

export function aboutRoutes({ settings, signing }: Parts): RouteSpec[] {
  const { environmentId, token, dataRoot, allowUnsigned } = settings;
  // Counts when no trust key is set: trust then reads unsigned-allowed or missing. With a key it
  // reads configured, whatever allowUnsigned says.
  const untrusted = allowUnsigned ? 'unsigned-allowed' : 'missing';
  return [
    serve(marketHealth, {}, async () => {
      // One listing gives both counts: two apps with 3 and 4 versions make apps 2 and artifacts 7.
      const apps = await listApps(dataRoot);
      return {
        service: SERVICE,
        version: VERSION,
        contractsVersion: CONTRACTS_VERSION,
        environmentId,
        trust: signing.trustPubKey ? 'configured' : untrusted,
        writes: token ? 'enabled' : 'disabled',
        apps: apps.length,
        artifacts: apps.reduce((sum, { versionCount }) => sum + versionCount, 0),
        data: dataRoot,
        time: new Date().toISOString(),
      };
    }),
  ];
}
