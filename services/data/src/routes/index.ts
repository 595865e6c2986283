import type { RouteSpec } from '#server';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';
import { approvalRoutes } from './approvals.ts';
import { capabilityRoutes } from './capabilities.ts';
import { catalogRoutes } from './catalog.ts';
import { connectorDriverRoutes } from './connector-drivers.ts';
import { connectorRoutes } from './connectors.ts';
import { grantRoutes } from './grants.ts';
import { keyRoutes } from './keys.ts';
import { logRoutes } from './logs.ts';
import { managedCatalogRoutes } from './managed-catalog.ts';
import { realRoutes } from './real.ts';
import { routes as requests } from './requests.ts';

/**
 * They come first, and know nothing of this service: the local gateway serves most of them itself where no data service
 * is configured. Whoever calls one that isn't public has shown a key.
 */
export const northboundRoutes: RouteSpec[] = [...catalogRoutes, ...connectorRoutes, ...realRoutes, ...requests];

export function ownRoutes(parts: Parts): RouteSpec[] {
  const features = [
    aboutRoutes,
    keyRoutes,
    capabilityRoutes,
    grantRoutes,
    approvalRoutes,
    connectorDriverRoutes,
    logRoutes,
    managedCatalogRoutes,
  ];
  return features.flatMap((routesOf) => routesOf(parts));
}
