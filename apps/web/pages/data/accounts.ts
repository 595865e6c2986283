import type { AccountStatus } from '#contracts/accounts';
import type { Reply, RequestOptions } from '#kit';
import { askGateway } from './gateway.ts';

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
