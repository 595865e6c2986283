/*
 * Joins the routes of the features into one list.
 */
import type { RouteSpec } from '#server';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';
import { alertRoutes } from './alerts.ts';
import { appRoutes } from './apps.ts';
import { hostRoutes } from './hosts.ts';
import { releaseRoutes } from './releases.ts';
import { otherVmRoutes, vmRoutes } from './vms.ts';

export function allRoutes(parts: Parts): RouteSpec[] {
  // Order matters: the pattern of `otherVmRoutes` also covers paths of `vmRoutes` and
  // `releaseRoutes`, so it has to stand behind both.
  const features = [aboutRoutes, hostRoutes, alertRoutes, vmRoutes, releaseRoutes, otherVmRoutes, appRoutes];
  return features.flatMap((routesOf) => routesOf(parts));
}
