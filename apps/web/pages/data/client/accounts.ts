import * as calls from '#contracts/accounts';
import type { RequestOptions } from '#kit';
import { askGateway, gateway } from '../gateway.ts';

/** The gateway asks the market for the key, and waits for it. */
const KEY_MS = 20_000;

export const signOut = () => askGateway(calls.signOut);
export const accountStatus = (options?: Pick<RequestOptions, 'timeoutMs' | 'signal'>) =>
  askGateway(calls.accountStatus, {}, null, options);
export const refreshDataKey = () => askGateway(calls.refreshDataKey, {}, null, { timeoutMs: KEY_MS });

/**
 * The market's account page. After the sign-in it sends the browser to the gateway, which keeps the sign-in and leads on
 * to `returnTo`, a frame page; without one it says that all is done.
 */
export function marketSignInUrl(market: string, returnTo = ''): string {
  const callback = `${gateway()}${calls.MARKET_CALLBACK}${returnTo && `?return=${encodeURIComponent(returnTo)}`}`;
  return `${market}/market/user/?client=tarnello&redirect=${encodeURIComponent(callback)}`;
}
