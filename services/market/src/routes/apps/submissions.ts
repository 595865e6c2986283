/*
 * Takes versions through submission, review and removal from the public, and lists versions and
 * reviews. App and version come in the body for the changing calls, and the work itself is done by
 * one function for each step. The answers repeat id, version and the status reached, so a client
 * needs no second request to see where the version stands.
 */
import { asRecord, newestFirst, textOf } from '#common';
import * as calls from '#contracts/market-apps';
import { type RouteSpec, serve } from '#server';
import { decideVersion } from '../../apps/submissions/decide.ts';
import { takeOffline } from '../../apps/submissions/offline.ts';
import { reviewerOnly } from '../../apps/submissions/reviewer.ts';
import { submitVersion } from '../../apps/submissions/submit.ts';
import type { Parts } from '../../parts.ts';
import { getApp, listApps, listVersions } from '../../store.ts';

/** The way of a version from its developer to the public, and out again. */
export function submissionRoutes(parts: Parts): RouteSpec[] {
  const { settings, identities } = parts;
  const { dataRoot } = settings;
  return [
    serve(calls.submitVersion, {}, async (ctx) => {
      const { appId, version } = placeIn(ctx.body);
      // The app's id is in the body, so the right to write can't be checked before the handler as
      // in the other changing calls; it has to come before submitVersion.
      const publisher = await identities.requireWrite(ctx, appId);
      const { status, statusLabel } = await submitVersion(parts, appId, version, publisher);
      return { appId, version, status, statusLabel };
    }),
    serve(calls.reviewVersion, { caller: reviewerOnly(identities) }, async ({ body, caller }) => {
      // Whatever decideVersion returns beyond these three fields is collected in evidence and
      // passed on as it is.
      const { meta, dryRun, deploy, ...evidence } = await decideVersion(parts, caller, body ?? {});
      const { appId, version, status, statusLabel } = meta;
      // A dry run leaves out deploy and the status label, and says by dryRun that it was one.
      if (dryRun) return { dryRun, appId, version, status, ...evidence };
      return { appId, version, status, statusLabel, ...evidence, deploy };
    }),
    serve(calls.takeOffline, { caller: identities.requireToken }, async ({ body }) => {
      const { appId, version } = placeIn(body);
      const { status, statusLabel } = await takeOffline(dataRoot, appId, version, textOf(body?.comment));
      return { appId, version, status, statusLabel };
    }),
    serve(calls.listVersions, {}, async ({ query: { status, appId, kind } }) => {
      const versions = await listVersions(dataRoot, { status, appId, kind });
      return { count: versions.length, versions };
    }),
    serve(calls.listReviews, {}, async ({ query: { appId, version } }) => {
      // An unknown app gives a list holding one empty entry, which the flatMap below turns into no
      // rows. The answer is then a count of 0, not an error.
      const apps = appId ? [await getApp(dataRoot, appId)] : await listApps(dataRoot);
      // Apps are flattened to versions and these to reviews: two versions with 2 and 1 reviews
      // make three rows, and a version without reviews makes none. The sort comes last, so the
      // newest review stands first across apps.
      const reviews = apps
        .flatMap((app) => app?.versions.map((row) => ({ appId: app.appId, ...row })) ?? [])
        .filter((row) => !version || row.version === version)
        .flatMap(({ appId, version, kind, status, reviews }) =>
          reviews.map((record) => ({ appId, version, kind, status, ...record })),
        )
        .sort(newestFirst(({ at }) => at));
      return { count: reviews.length, reviews };
    }),
  ];
}

/**
 * Brings both values into text form and goes no further; whether they are well formed isn't
 * checked here.
 */
function placeIn(body: unknown): { appId: string; version: string } {
  const { appId, version } = asRecord(body);
  return { appId: textOf(appId), version: textOf(version) };
}
