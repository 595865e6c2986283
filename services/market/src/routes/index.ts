import type { RouteSpec } from '#server';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';
import { accountRoutes } from './accounts.ts';
import { developerRoutes } from './developers.ts';
import { pageRoutes } from './pages.ts';

/** The first route that fits takes a request, so what has a name of its own stands before what takes any. */
export function allRoutes(parts: Parts): RouteSpec[] {
  const features = [pageRoutes, aboutRoutes, accountRoutes, developerRoutes];
  return features.flatMap((routesOf) => routesOf(parts));
}
