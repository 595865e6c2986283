/*
 * Manages data keys and grants for administrators, verifies a key that is presented, and issues
 * keys for development. The work is done in `#dataauth`; the handlers shape the result. The text
 * of a key goes out in the reply that creates or rotates it, whereas the listing sends records
 * through `publicKeyView`. Verification has no guard, as it judges the key in the header, and
 * development keys have a guard of their own.
 */
import { isLoopbackAddress, Refusal, textOf } from '#common';
import {
  createGrant,
  createKey,
  currentEnvId,
  describeScopes,
  devKeysAllowed,
  endKey,
  grantHistory,
  issueDevKey,
  listKeys,
  publicKeyView,
  replaceKey,
  resolveKey,
  withScopeText,
} from '#dataauth';
import { answer, type RouteContext, route, routeGroup } from '#server';
import { administrator } from '../accounts/administrator.ts';
import { statusForm } from '../http.ts';

const admin = { caller: administrator('需要管理员身份（x-davudov-token 的 admin 账号，或 x-data-auth-admin）') };

export const routes = routeGroup({ envelope: statusForm }, [
  route('POST', '/dataauth/keys', admin, async ({ caller, body }) => {
    const { key, record, grant } = await createKey(body, caller);
    const scopeText = describeScopes(grant.dataScopes);
    // `key` follows the spread, so the reply holds the new key's text even if the record has a
    // field of that name.
    return answer({ status: 201, data: { ...record, key, keyShownOnce: true, scopeText } });
  }),
  route('GET', '/dataauth/keys', admin, async ({ query: { appId, status } }) => {
    // The arrow function passes the key alone; `map` would otherwise hand over the index and the
    // array as well.
    const keys = (await listKeys({ appId, status })).map((key) => publicKeyView(key));
    return { envId: currentEnvId(), count: keys.length, keys };
  }),
  route('POST', '/dataauth/keys/:keyId/revoke', admin, ({ caller, params, body }) =>
    endKey(params.keyId!, caller, textOf(body?.reason)),
  ),
  // Here it is not the caller's own key that was revoked.
  route(
    'POST',
    '/dataauth/keys/:keyId/rotate',
    { ...admin, statuses: { key_revoked: 409 } },
    async ({ caller, params, body }) => {
      const { key, record, graceUntil } = await replaceKey(params.keyId!, caller, body?.graceHours);
      return { ...record, key, keyShownOnce: true, graceUntil };
    },
  ),
  // Every change of every grant, unlike an app's own list, which shows what is in force.
  route('GET', '/dataauth/grants', admin, async ({ query: { appId, status } }) => {
    const grants = (await grantHistory({ appId, status })).map(withScopeText);
    return { envId: currentEnvId(), count: grants.length, grants };
  }),
  route('POST', '/dataauth/grants', admin, async ({ caller, body }) => withScopeText(await createGrant(body, caller))),
  route('GET', '/dataauth/verify', {}, async ({ req }) => {
    const { appId, keyId, envId, grant } = await resolveKey(textOf(req.headers['x-data-api-key']));
    const scopeText = describeScopes(grant?.dataScopes);
    // A key can resolve without a grant. `grantId` is then null, so the field stays in the JSON.
    return { ok: true, appId, keyId, envId, grantId: grant?.grantId ?? null, scopeText };
  }),
  route('POST', '/dataauth/devkey', { caller: developer }, async ({ query }) => {
    const { key, record } = await issueDevKey(textOf(query.appId) || 'demo-app');
    const note = '开发用 KEY：仅回环签发、7 天有效，正式应用请走 /dataauth/keys';
    return answer({ status: 201, data: { ...record, key, keyShownOnce: true, note } });
  }),
]);

/**
 * Works by throwing and returns nothing, so its route has no `caller` to use. The switch is tested
 * first: where development keys are disabled, a remote client hears `devkey_disabled` and not that
 * it must be local. The address is the socket's, so forwarding headers have no say in it.
 */
function developer({ req }: RouteContext): void {
  if (!devKeysAllowed()) throw new Refusal('devkey_disabled', '本实例已禁用开发 KEY 签发');
  if (isLoopbackAddress(req.socket.remoteAddress)) return;
  throw new Refusal('devkey_loopback_only', '开发 KEY 只允许从本机回环地址签发');
}
