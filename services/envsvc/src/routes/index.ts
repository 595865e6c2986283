import type { RouteSpec } from '#server';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';

export function routesOf(parts: Parts): RouteSpec[] {
  const features = [aboutRoutes];
  return features.flatMap((routes) => routes(parts));
}
