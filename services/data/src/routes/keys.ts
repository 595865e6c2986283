/*
 * Hands out, lists, checks and revokes keys, and exchanges a key for a data token. The gates
 * decide who may do which: administrators, administrators or the market, or the holder of a key
 * asking about itself. The work on keys is done by the imported functions; the handlers pick the
 * fields that leave and turn a missing key into a refusal. The exchange also writes its own audit
 * record once a token has been issued.
 */
import { asRecord, Refusal, textOf } from '#common';
import * as calls from '#contracts/data-service';
import { describeScopes, findKeyById, listKeys, publicKeyView, revokeKey } from '#dataauth';
import { answer, type RouteContext, type RouteSpec, serve } from '#server';
import { exchangeKey } from '../data-token.ts';
import { baseKey, issueOnTerms, validateKey } from '../keys.ts';
import type { Parts } from '../parts.ts';

export function keyRoutes({ settings, gates, audit }: Parts): RouteSpec[] {
  const { environmentId } = settings;
  const admin = { caller: gates.requireAdmin };
  const adminOrMarket = { caller: gates.requireAdminOrMarket };

  // Asks the gate for a yes or no and throws its own refusal, so the developer is told where to
  // get a key. It returns nothing, and the handler behind it uses no caller.
  function market(ctx: RouteContext): void {
    if (gates.adminOrMarket(ctx)) return;
    throw new Refusal('market_token_required', '请通过应用市场（登录开发者）领取开发 KEY');
  }

  return [
    serve(calls.baseKey, { caller: market }, () => baseKey(settings.baseKey, environmentId)),
    serve(calls.keyOwner, { caller: gates.actorOf }, ({ caller }) => {
      const { appId, keyId, envId, grant, apiScopes, capabilityScopes } = caller;
      // A key may come without a grant. `grantId` and `expiresAt` are then null, while the key's
      // own scopes are still shown.
      const { grantId = null, expiresAt = null, dataScopes } = grant ?? {};
      const scopeText = describeScopes(dataScopes);
      return { appId, keyId, environmentId: envId, scopeText, apiScopes, capabilityScopes, grantId, expiresAt };
    }),
    serve(calls.listKeys, admin, async ({ query: { appId, status, kind } }) => {
      // What leaves is the public view, not the stored key. The arrow keeps `map` from passing the
      // index as a second argument.
      const keys = (await listKeys({ appId, status, kind })).map((key) => publicKeyView(key));
      return { count: keys.length, keys };
    }),
    serve(calls.issueKey, admin, async ({ body, caller }) => {
      const data = await issueOnTerms(body, environmentId, caller.actor);
      return answer({ status: 201, data });
    }),
    serve(calls.validateKey, adminOrMarket, ({ params, query }) => validateKey(params.keyId, query, environmentId)),
    serve(calls.revokeKey, admin, async ({ params, body, caller }) => {
      // The body is optional here, and an absent or empty reason is passed on as null.
      const revoked = await revokeKey(params.keyId, { by: caller.actor, reason: textOf(body?.reason) || null });
      if (!revoked) throw new Refusal('key_not_found', 'KEY 不存在');
      // Only these three fields are answered, not the whole revoked key.
      const { keyId, status, revokedAt } = revoked;
      return { keyId, status, revokedAt };
    }),
    serve(calls.exchangeKey, adminOrMarket, async ({ body, caller }) => {
      const wanted = asRecord(body);
      const keyId = textOf(wanted.keyId);
      if (!keyId) throw new Refusal('keyId_required', '需要 keyId');
      // Whatever the lookup finds goes to `exchangeKey` together with the whole body, as the body
      // may say more than the key's id.
      const issued = exchangeKey(await findKeyById(keyId), wanted, environmentId);
      const { appId, tokenId, expiresIn } = issued;
      // Written after the exchange, so one that throws leaves no record of success. The record
      // names the token by its id; the full `issued` goes only to the caller.
      audit.append({
        capabilityId: 'data:token:issue',
        capabilityTitle: '数据 token 签发',
        actor: caller.actor,
        outcome: 'success',
        appId,
        params: { keyId, tokenId, expiresIn, via: caller.via },
      });
      return issued;
    }),
  ];
}
