/*
 * Tells how far an app's key is and hands out tokens for the running app. The first route settles
 * who asks, refuses a developer whose app belongs to somebody else, and gives the app's requests
 * to keyStanding, which works out the status. The second leaves the token to dataTokenFor, once
 * the caller is known and the data channel is configured.
 */
import { asRecord, Refusal } from '#common';
import { appKeyStanding } from '#contracts/app-keys';
import { appDataToken } from '#contracts/data-service';
import { isValidAppId } from '#contracts/manifest';
import { answer, type RouteSpec, serve } from '#server';
import * as requests from '../../app-key-requests.ts';
import { keyStanding } from '../../data/key-status.ts';
import { dataTokenFor } from '../../data/token.ts';
import type { Parts } from '../../parts.ts';
import { ownerOf } from '../../store.ts';

/** An app's way to its data: how far its key is, and tokens for the running app. */
export function appDataRoutes({ settings, identities, dataChannel, keyChecks }: Parts): RouteSpec[] {
  const { dataRoot } = settings;
  const publisherOf = identities.requirePublisher('请先登录开发者会话（/market/dev/）');
  return [
    serve(appKeyStanding, {}, async (ctx) => {
      const { appId } = ctx.params;
      if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 不合法');
      const publisher = await publisherOf(ctx);
      const devId = publisher.actor === 'dev' ? publisher.dev.id : undefined;
      // For an administrator devId is undefined, so no owner is looked up and the refusal below
      // can't apply. An app without an owner passes as well.
      const owner = devId && (await ownerOf(dataRoot, appId));
      if (owner && owner !== devId) throw new Refusal('not_owner', `应用 ${appId} 属于其他开发者`);
      const asked = requests.list(dataRoot, { appId, devId });
      // The standing is judged by the first request listed, or by null if there is none. The whole
      // list still goes out as requests.
      const request = asked[0] ?? null;
      const { status, key, grant, warnings } = await keyStanding(dataRoot, dataChannel, appId, request);
      const ids = { keyId: key?.keyId ?? null, source: key?.source ?? null };
      const checkedAt = new Date().toISOString();
      const data = { appId, status, ...ids, key, grant, request, requests: asked, warnings, checkedAt };
      return answer({ headers: { 'cache-control': 'no-store' }, data });
    }),
    serve(appDataToken, {}, async (ctx) => {
      if (!identities.isAdmin(ctx) && !(await identities.accountOf(ctx))) {
        throw new Refusal('unauthorized', '请先登录Tarnello 账号（或由管理员调用）');
      }
      // Comes after the check of the caller, so whoever isn't signed in reads unauthorized,
      // whatever the configuration.
      dataChannel.requireConfigured();
      return dataTokenFor(dataRoot, { dataChannel, keyChecks }, ctx.params.appId, asRecord(ctx.body));
    }),
  ];
}
