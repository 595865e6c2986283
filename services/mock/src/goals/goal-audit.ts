import type { IncomingMessage } from 'node:http';
import type { SessionGoal } from '#contracts/goals';
import { currentAccount } from '../accounts/current.ts';
import { getAuditLog } from '../plane/audit-log.ts';

/** Records what was done with a goal; all entries of one goal carry its id. */
export function auditGoal(
  req: IncomingMessage,
  sessionId: string,
  action: string,
  goal: SessionGoal,
  details: Record<string, unknown> = {},
): void {
  getAuditLog().append({
    appId: 'davudov-tarnello',
    capabilityId: 'chat.goal',
    actor: currentAccount(req)?.id || 'local-user',
    outcome: 'success',
    params: { keys: ['goalId', 'sessionId', 'action'], codes: [], goalId: goal.id, sessionId, action, ...details },
  });
}
