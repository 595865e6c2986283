import { CONTRACTS_VERSION } from '#contracts/manifest';
import { type RouteSpec, route } from '#server';
import { SERVICE, VERSION } from '../about.ts';
import type { Parts } from '../parts.ts';

export function aboutRoutes({ settings }: Parts): RouteSpec[] {
  return [
    route('GET', '/market/api/v1/health', {}, () => ({
      service: SERVICE,
      version: VERSION,
      contractsVersion: CONTRACTS_VERSION,
      environmentId: settings.environmentId,
      writes: settings.token ? 'enabled' : 'disabled',
      data: settings.dataRoot,
      time: new Date().toISOString(),
    })),
  ];
}
