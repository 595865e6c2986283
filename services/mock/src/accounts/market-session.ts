import { isRecord, textOf } from '#common';
import type { MarketUser } from '#contracts/accounts';
import { marketSession, marketToken } from '#profile';

export { marketSession, marketToken, SESSION_LIFETIME_MS } from '#profile';

/** The same for a market whose address was found in another way than the project's: only the one that gave it gets it. */
export function marketTokenFor(market: string): string {
  const from = marketSession()?.center;
  return !from || from === market ? marketToken() : '';
}

export function marketUser(): MarketUser | null {
  const user = marketSession()?.user;
  return user
    ? {
        username: textOf(user.name) || textOf(user.email) || '已登录用户',
        email: textOf(user.email),
        role: textOf(user.role) || 'user',
        services: isRecord(user.services) ? user.services : null,
      }
    : null;
}

/** Why the market gave no answer, in words for the user. */
export function marketUnreachable(base: string, detail: string): string {
  return base ? detail : '还没有配置应用市场地址';
}
