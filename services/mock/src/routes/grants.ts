import { answerRoute, refusal, success } from '../plane/answer.ts';
import { grantNodes, revokeGrant, showAppGrants } from '../plane/app-grants.ts';
import { adminRoutes } from '../plane/caller.ts';
import { dataUsage } from '../plane/usage.ts';

/** Pages hold no platform token, so the routes are open and ask for the administrator themselves. */
const open = { public: true };
const adminRoute = adminRoutes(
  refusal(403, 'admin_required', '需要管理员身份：先登录管理账号（admin 角色），或用服务令牌'),
  open,
);

export const routes = [
  adminRoute('GET', '/apps/:appId/grants', ({ params }) => showAppGrants(params.appId!)),
  adminRoute('POST', '/apps/:appId/grants', ({ params, body }, admin) => grantNodes(params.appId!, body, admin)),
  adminRoute('DELETE', '/apps/:appId/grants/:grantId', ({ params }, admin) =>
    revokeGrant(params.appId!, params.grantId!, admin),
  ),
  answerRoute('GET', '/catalog/apps/:appId/usage', async ({ params }) => success(await dataUsage(params.appId!)), open),
];
