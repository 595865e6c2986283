import type { AccountStatus } from '#contracts/accounts';
import type { CatalogNotice } from '../state.ts';

export interface LoadFault {
  message: string;
  /** 0 when no reply came, or one of success that says no. */
  status: number;
}

const NOT_ALLOWED = [401, 403];

export function isForbidden({ status }: LoadFault): boolean {
  return NOT_ALLOWED.includes(status);
}

/** What to say of a load that failed, by who is signed in. */
export function noticeOf(fault: LoadFault, account: Partial<AccountStatus> = {}, isWeb = false): CatalogNotice {
  const { message } = fault;
  // In a browser the web client's server has the key, and no sign-in brings it another.
  if (isWeb || !isForbidden(fault)) {
    const hint = isWeb
      ? '检查 Web 客户端的 DATA_BASE / DATA_APIKEY 与数据服务连通性'
      : '检查「设置 → 工程与服务」的数据资产服务地址与 KEY；离线时请配置本机数据服务。';
    return { title: '目录服务不可达', message, hint, action: null };
  }
  if (!account.currentUser) {
    const hint = '登录Tarnello 账号（与应用市场同一套）后会自动领取只读数据 KEY，页面会自动重试。';
    return { title: '数据目录需要登录', message, hint, action: 'login' };
  }
  if (!account.dataKey) {
    const hint = '点「重新领取」；若仍失败，到「设置 → 工程与服务」检查数据服务地址。';
    return { title: '已登录，但还没有数据 KEY', message, hint, action: 'refresh' };
  }
  const hint = '这把 KEY 可能已吊销或没有目录权限：到「设置 → 工程与服务」重新登录或更换 KEY。';
  return { title: '数据 KEY 无权访问目录', message, hint, action: null };
}
