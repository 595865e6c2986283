import type { AccountStatus } from '#contracts/accounts';
import type { Reply } from '#kit';
import { askGateway } from './gateway.ts';

/** Who is signed in, if anybody. */
export function accountStatus(): Promise<Reply<AccountStatus>> {
  return askGateway('/auth/status');
}
