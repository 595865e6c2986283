/*
 * Lets administrators list, issue, reveal and revoke app keys. One check of the caller stands
 * before the whole group, so the handlers don't repeat it. Issuing turns the untyped body into
 * KeyTerms before appKeys sees it, and revealing opens the stored key through plainKey. The
 * replies that carry a key in plain text are marked no-store.
 */
import { asRecord, cutUnits, Refusal, textOf } from '#common';
import * as calls from '#contracts/app-keys';
import { isValidAppId } from '#contracts/manifest';
import { answer, type RouteContext, type RouteSpec, routeGroup, serve } from '#server';
import { revealKey } from '../../appkeys.ts';
import type { KeyTerms } from '../../data/key-issuing.ts';
import type { Parts } from '../../parts.ts';

const NOT_KEPT = { 'cache-control': 'no-store' };

/** Administrators issue, show and revoke the data keys of apps. */
export function appKeyRoutes({ settings, identities, dataChannel, appKeys }: Parts): RouteSpec[] {
  function admin(ctx: RouteContext): void {
    if (!identities.isAdmin(ctx)) throw new Refusal('admin_required', '需要管理员令牌（X-Market-Token）');
  }

  // Within this group admin_required is answered with 403.
  return routeGroup({ caller: admin, statuses: { admin_required: 403 } }, [
    serve(calls.listAppKeys, {}, async ({ query: { appId, status, kind } }) => {
      const { keys, incomplete } = await appKeys.listAppKeys({ appId, status, kind });
      // incomplete is left out of the reply altogether unless it is truthy.
      return { count: keys.length, keys, ...(incomplete && { incomplete }) };
    }),
    serve(calls.issueAppKey, {}, async ({ body }) => {
      dataChannel.requireConfigured();
      const terms = termsFrom(body);
      const { saved, keyId, raw, scopeText } = await appKeys.issueAppKey(terms);
      // The log names the keyId; the plain key in raw goes only into the reply.
      console.log(`[market] 签发应用 KEY ${terms.appId} kind=${terms.kind} keyId=${keyId}`);
      const data = { key: saved, keyId, plaintextKey: raw, scopeText };
      return answer({ status: 201, headers: NOT_KEPT, data });
    }),
    serve(calls.revealAppKey, {}, ({ params }) => {
      const keyId = params.keyId;
      const key = plainKey(settings.dataRoot, keyId);
      if (!key) throw new Refusal('key_not_found', '市场 KEY 库里没有这把 KEY（或已吊销）');
      return answer({ headers: NOT_KEPT, data: { keyId, key } });
    }),
    serve(calls.revokeAppKey, {}, async ({ params, body }) => {
      const keyId = params.keyId;
      await appKeys.revokeAppKey(keyId, { by: 'market-admin', reason: textOf(body?.reason) || null });
      console.log(`[market] 吊销应用 KEY keyId=${keyId}`);
      return { keyId, status: 'revoked' };
    }),
  ]);
}

/**
 * Gives null both when revealKey finds nothing and when it throws, so the route answers
 * key_not_found in either case.
 */
function plainKey(dataRoot: string, keyId: string): string | null {
  try {
    return revealKey(dataRoot, keyId);
  } catch {
    return null; // what can't be opened any more is as good as gone
  }
}

/**
 * Fields are picked one by one, so whatever else the body holds is dropped and a caller can't
 * choose createdBy.
 */
function termsFrom(body: unknown): KeyTerms {
  const { dataScopes, apiScopes, capabilityScopes, expiresAt, ttlDays, ...given } = asRecord(body);
  const appId = textOf(given.appId);
  // A missing or empty kind becomes app, and SYSTEM is read as system.
  const kind = textOf(given.kind).toLowerCase() || 'app';
  if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 需为小写字母开头、只含 a-z0-9-，长度 2–39');
  if (kind !== 'app' && kind !== 'system') throw new Refusal('bad_kind', 'kind 只能是 app | system');
  if (!Array.isArray(dataScopes) || dataScopes.length === 0)
    throw new Refusal('dataScopes_required', 'dataScopes 必须是非空数组（数据范围是授权最小单位）');
  // An expiresAt or ttlDays sent as an empty string becomes null, and so do apiScopes and
  // capabilityScopes that are no arrays. dataScopes has no such fallback: without at least one
  // entry the check above refuses.
  return {
    appId,
    kind,
    dataScopes,
    label: cutUnits(textOf(given.label), 60),
    expiresAt: expiresAt === '' ? null : expiresAt,
    ttlDays: ttlDays === '' ? null : ttlDays,
    apiScopes: Array.isArray(apiScopes) ? apiScopes : null,
    capabilityScopes: Array.isArray(capabilityScopes) ? capabilityScopes : null,
    createdBy: 'market-admin',
  };
}
