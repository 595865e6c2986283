/*
 * Lets an administrator see, issue and revoke the grants of one app, and serves the app's data
 * usage, worked out from the audit log. A new route for grants must name `admin` itself, since the
 * group is public and adds no check for it.
 */
import { dataUsage } from '#capability';
import { appDataUsage } from '#contracts/capability';
import {
  activeGrants,
  currentEnvId,
  grantNodes,
  publicKeyView,
  revokeGrant,
  usableKeys,
  withScopeText,
} from '#dataauth';
import { answer, route, routeGroup, serve } from '#server';
import { administrator } from '../accounts/administrator.ts';
import { statusForm } from '../http.ts';
import { getAuditLog } from '../plane/audit-log.ts';

const KEY_WARNING = '这把 KEY 只显示这一次；应用侧请写入自己的环境变量/密钥库，不要提交到代码仓库';

const admin = { caller: administrator('需要管理员身份：先登录管理账号（admin 角色），或用服务令牌') };

/** Pages hold no platform token, so the routes are open and ask for the administrator themselves. */
export const routes = routeGroup({ envelope: statusForm, public: true }, [
  route('GET', '/apps/:appId/grants', admin, async ({ params }) => {
    const appId = params.appId!;
    const grants = (await activeGrants(appId)).map(withScopeText);
    const keys = (await usableKeys(appId)).map((key) => publicKeyView(key));
    return { envId: currentEnvId(), appId, grants, keys };
  }),
  route('POST', '/apps/:appId/grants', admin, async ({ caller, params, body }) => {
    // One call yields both the grant and a key for it. The key's text is in this reply, next to a
    // warning to store it; the listing above sends keys through `publicKeyView` instead.
    const { grant, keyId, key } = await grantNodes(params.appId!, body, caller);
    const data = { grant: withScopeText(grant), keyId, key, keyShownOnce: true, warn: KEY_WARNING };
    return answer({ status: 201, data });
  }),
  route('DELETE', '/apps/:appId/grants/:grantId', admin, async ({ caller, params }) => {
    const grantId = params.grantId!;
    // Revoking a grant also yields the keys that were revoked with it, which the reply passes on.
    const revokedKeys = await revokeGrant(params.appId!, grantId, caller);
    return { grantId, status: 'revoked', revokedKeys, reason: null };
  }),
  serve(appDataUsage, {}, ({ params }) => dataUsage(params.appId, getAuditLog())),
]);
