/*
 * Builds the service's list of routes by handing the same parts to each feature's function and
 * joining the results in array order. A new route module has to be entered in that array to be
 * reachable.
 */
import type { RouteSpec } from '#server';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';
import { decisionRoutes } from './decisions.ts';
import { downloadRoutes } from './downloads.ts';
import { intakeRoutes } from './intake.ts';
import { ledgerRoutes } from './ledger.ts';
import { releaseRoutes } from './releases.ts';
import { signInRoutes } from './sign-in.ts';

export function allRoutes(parts: Parts): RouteSpec[] {
  const features = [
    releaseRoutes, // first, for every client asks it for updates
    downloadRoutes,
    aboutRoutes,
    signInRoutes,
    ledgerRoutes,
    intakeRoutes,
    decisionRoutes,
  ];
  return features.flatMap((routesOf) => routesOf(parts));
}
