/*
 * Answers the public list of apps and the page of a single app without a caller check.
 */
import { answer, type RouteSpec, route } from '#server';
import type { Parts } from '../parts.ts';
import { listText, publicApp, publicApps } from '../public-apps.ts';

/** The apps as everybody sees them, signed in or not. */
export function publicAppRoutes(parts: Parts): RouteSpec[] {
  // Needed for the list only: listText supplies its body, and the header states that it is JSON.
  const headers = { 'content-type': 'application/json; charset=utf-8' };
  return [
    route('GET', '/market/api/v1/apps', {}, async ({ query }) =>
      answer({ headers, body: listText(await publicApps(parts, query.q)) }),
    ),
    route('GET', '/market/api/v1/apps/:appId', {}, async ({ params }) =>
      answer({ body: await publicApp(parts, params.appId!) }),
    ),
  ];
}
