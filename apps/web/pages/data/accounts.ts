import type { AccountStatus } from '#contracts/accounts';
import type { Reply, RequestOptions } from '#kit';
import { askGateway } from './gateway.ts';

/** Who is signed in, if anybody. */
export function accountStatus(options: Pick<RequestOptions, 'timeoutMs'> = {}): Promise<Reply<AccountStatus>> {
  return askGateway('/auth/status', options);
}
