import { isRecord, textOf } from '#common';
import type { MarketUser } from '#contracts/accounts';
import type { MarketSessionDoc } from '#contracts/services';
import { readMarketSessionDoc, servicesConfig } from '#profile';

export const SESSION_LIFETIME_MS = 7 * 86_400_000;

/** The stored sign-in at the market, while it is good. */
export function marketSession(now = Date.now()): MarketSessionDoc | null {
  const session = readMarketSessionDoc();
  if (!isRecord(session?.user) || !session.at || now - session.at > SESSION_LIFETIME_MS) return null;
  return session;
}

/**
 * What identifies the user to the market of the project in use; empty when nobody is signed in there. Another project
 * may have another market, whose server must not get hold of it.
 */
export function marketToken(): string {
  const session = marketSession();
  const { profile, center } = servicesConfig();
  const foreign = session?.profile && session.profile !== profile && center.base && session.center !== center.base;
  return foreign ? '' : textOf(session?.token);
}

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
