import { Refusal } from '#common';
import type { RouteContext } from '#server';
import type { Identities } from '../../people/identities.ts';
import type { Settings } from '../../settings.ts';

type Access = (ctx: Pick<RouteContext, 'req'>, appId: string) => Promise<void>;

/**
 * Who may have published apps: everybody, unless the market keeps them for accounts that were granted them. An
 * administrator isn't one of those.
 */
export function downloadAccess(
  { downloadPolicy }: Pick<Settings, 'downloadPolicy'>,
  { accountOf }: Pick<Identities, 'accountOf'>,
): { requireDownloadAccess: Access; requireContractAccess: Access } {
  const require =
    (signIn: string, ask = ''): Access =>
    async (ctx, appId) => {
      if (downloadPolicy !== 'users') return;
      const account = await accountOf(ctx);
      if (!account) throw new Refusal('user_login_required', signIn);
      if (!account.appIds.includes(appId)) throw new Refusal('app_not_granted', `你没有被授权使用 ${appId}${ask}`);
    };
  return {
    requireDownloadAccess: require('该项目的应用只对已授权使用者开放，请先在 /market/user/ 登录', '，请联系项目管理员'),
    requireContractAccess: require('该项目只对已授权使用者开放'),
  };
}
