import type { AccountStatus } from '#contracts/accounts';
import type { Reply, RequestOptions } from '#kit';
import { askGateway, gateway } from '../gateway.ts';

/** The gateway asks the market for the key, and waits for it. */
const KEY_MS = 20_000;

/** Ends the session of this client; the gateway ends the market's as well. */
export function signOut(): Promise<Reply<unknown>> {
  return askGateway('/auth/logout', { body: {} });
}

/** Who is signed in, if anybody. */
export function accountStatus(
  options: Pick<RequestOptions, 'timeoutMs' | 'signal'> = {},
): Promise<Reply<AccountStatus>> {
  return askGateway('/auth/status', options);
}

/** Has the gateway fetch the project's read-only data key for whoever is signed in. */
export function refreshDataKey(): Promise<Reply<unknown>> {
  return askGateway('/auth/refresh-data-key', { body: {}, timeoutMs: KEY_MS });
}

/**
 * The market's account page. After the sign-in it sends the browser to the gateway, which keeps the sign-in and leads on
 * to `returnTo`, a frame page; without one it says that all is done.
 */
export function marketSignInUrl(market: string, returnTo = ''): string {
  const callback = `${gateway()}/auth/market-callback${returnTo && `?return=${encodeURIComponent(returnTo)}`}`;
  return `${market}/market/user/?client=tarnello&redirect=${encodeURIComponent(callback)}`;
}
