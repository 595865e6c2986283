import { asRecord } from '#common';
import { type RouteContext, type RouteSpec, route } from '#server';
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
  const app = '/market/api/v1/apps/:appId';
  const admin = { caller: identities.requireToken };

  async function writer(ctx: RouteContext) {
    await knownApp(dataRoot, ctx.params.appId!);
    return identities.requireWrite(ctx, ctx.params.appId!);
  }

  async function release(ctx: RouteContext, rollback: boolean) {
    const { actor = 'admin' } = (await identities.consoleIdentity(ctx)) ?? {};
    return releaseVersion(parts, ctx.params.appId!, asRecord(ctx.body), { actor, rollback });
  }

  return [
    route('GET', `${app}/release`, {}, async ({ params: { appId = '' } }) => {
      await knownApp(dataRoot, appId);
      return releaseView(dataRoot, appId, deployment);
    }),
    route('GET', `${app}/release/status`, {}, async ({ params: { appId = '' } }) => {
      await knownApp(dataRoot, appId);
      return releaseStatus(dataRoot, appId, deployment);
    }),
    route('POST', `${app}/release`, admin, (ctx) => release(ctx, false)),
    route('POST', `${app}/release/rollback`, { ...admin, statuses: { deploy_required: 400 } }, (ctx) =>
      release(ctx, true),
    ),
    route('POST', `${app}/trial`, { caller: writer }, async ({ params: { appId = '' }, body, caller }) => ({
      appId,
      trial: await setTrial(dataRoot, appId, caller, asRecord(body)),
    })),
    route('DELETE', `${app}/trial`, { caller: writer }, async ({ params: { appId = '' }, caller }) => ({
      appId,
      cleared: await clearTrial(dataRoot, appId, caller),
      trial: null,
    })),
    ...otherMethods(`${app}/release`, `${app}/trial`),
  ];
}
