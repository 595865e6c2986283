/*
 * Shows and changes which version of an app is online and which is on trial. Reading the release
 * or its status asks for no identity, just an app that is known. Releasing and rolling back need
 * the token and share one function, while trials are open to whoever may write to the app.
 */
import { asRecord } from '#common';
import * as calls from '#contracts/market-releases';
import { type RouteContext, type RouteSpec, serve } from '#server';
import { clearTrial, setTrial } from '../../apps/listings/trial.ts';
import { releaseVersion } from '../../apps/release/release.ts';
import { releaseStatus, releaseView } from '../../apps/release/views.ts';
import { knownApp } from '../../apps/store/known-app.ts';
import type { Parts } from '../../parts.ts';
import { otherMethods } from '../other-methods.ts';

/** Which version of an app is online, which one is for trying out, and what production runs. */
export function releaseRoutes(parts: Parts): RouteSpec[] {
  const { settings, identities, deployment } = parts;
  const { dataRoot } = settings;
  const admin = { caller: identities.requireToken };

  async function writer(ctx: RouteContext) {
    // The app must be known before the right to write to it is checked. The identity returned
    // becomes the caller, under whose name the trial is then set or cleared.
    await knownApp(dataRoot, ctx.params.appId!);
    return identities.requireWrite(ctx, ctx.params.appId!);
  }

  async function release(ctx: RouteContext, rollback: boolean) {
    // The route has already checked the token; this lookup merely finds a name for the record.
    // Without a console identity the empty object leaves actor undefined, and it becomes admin.
    const { actor = 'admin' } = (await identities.consoleIdentity(ctx)) ?? {};
    // Release and rollback differ in this one flag; app, body and actor are handled alike.
    return releaseVersion(parts, ctx.params.appId!, asRecord(ctx.body), { actor, rollback });
  }

  return [
    serve(calls.appRelease, {}, async ({ params: { appId } }) => {
      await knownApp(dataRoot, appId);
      // The deployment is passed along because the view covers production as well as the stored
      // app.
      return releaseView(dataRoot, appId, deployment);
    }),
    serve(calls.appReleaseStatus, {}, async ({ params: { appId } }) => {
      await knownApp(dataRoot, appId);
      return releaseStatus(dataRoot, appId, deployment);
    }),
    serve(calls.releaseVersion, admin, (ctx) => release(ctx, false)),
    serve(calls.rollBack, { ...admin, statuses: { deploy_required: 400 } }, (ctx) => release(ctx, true)),
    serve(calls.setTrial, { caller: writer }, async ({ params: { appId }, body, caller }) => ({
      appId,
      trial: await setTrial(dataRoot, appId, caller, body ?? {}),
    })),
    serve(calls.clearTrial, { caller: writer }, async ({ params: { appId }, caller }) => ({
      appId,
      cleared: await clearTrial(dataRoot, appId, caller),
      trial: null,
    })),
    ...otherMethods(calls.appRelease.path, calls.setTrial.path),
  ];
}
