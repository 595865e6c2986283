import { CONTRACTS_VERSION } from '#contracts/manifest';
import { type RouteSpec, route } from '#server';
import type { Parts } from '../parts.ts';

export const VERSION = '0.1.0';

export function aboutRoutes({ settings }: Parts): RouteSpec[] {
  return [
    route('*', '/env/health', { public: true }, () => ({
      ok: true,
      driver: settings.driver,
      version: VERSION,
      contractsVersion: CONTRACTS_VERSION,
      quota: settings.quota,
    })),
  ];
}
