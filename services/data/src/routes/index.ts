import type { RouteSpec } from '#server';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';

/** Served by the local gateway too, where no data service is configured. They come first, and know nothing of this one. */
export const northboundRoutes: RouteSpec[] = [];

export function ownRoutes(parts: Parts): RouteSpec[] {
  return [...aboutRoutes(parts)];
}
