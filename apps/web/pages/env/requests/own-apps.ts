import type { MyAppRow } from '#contracts/market-center';
import { myMarketApps } from '../../data/apps/environments.ts';
import { httpError, noticeSignedOut } from '../faults.ts';

export interface OwnApps {
  /** The user's apps at the market; absent as long as nobody knows them. */
  found?: Pick<MyAppRow, 'appId' | 'name'>[];
  /** What came of looking for them. */
  hint: string;
}

/** Fills in the apps for which the user may ask for an environment. */
export async function loadCreateApps(apps: OwnApps): Promise<void> {
  const reply = await myMarketApps();
  noticeSignedOut(reply);
  if (reply.ok) {
    const { todo, doing, listed } = reply.data.groups;
    apps.found = [...todo, ...doing, ...listed];
    const { length } = apps.found;
    apps.hint = length
      ? `已读取 ${length} 个你的应用（来自市场台账）；appId 必填`
      : '先在「我的应用」提交一次应用，环境必须挂在应用上';
  } else if (reply.status === 401) apps.hint = '请先用开发者账号登录（与应用市场同一账号）';
  else apps.hint = `读取我的应用失败：${httpError(reply)}`;
}
