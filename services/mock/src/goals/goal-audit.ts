import type { IncomingMessage } from 'node:http';
import { describeError } from '#common';
import type { SessionGoal } from '#contracts/goals';
import { currentAccount } from '../accounts/current.ts';
import { getAuditLog } from '../plane/audit-log.ts';

/** Records what was done with a goal; all entries of one goal carry its id. A failure never undoes the deed. */
export function auditGoal(
  req: IncomingMessage,
  sessionId: string,
  action: string,
  goal: SessionGoal,
  details: Record<string, unknown> = {},
): void {
  try {
    getAuditLog().append({
      appId: 'davudov-tarnello',
      capabilityId: 'chat.goal',
      actor: accountOf(req),
      outcome: 'success',
      params: { keys: ['goalId', 'sessionId', 'action'], codes: [], goalId: goal.id, sessionId, action, ...details },
    });
  } catch (error) {
    console.warn(`[davudov] 目标审计写入失败（不影响目标本身）：${describeError(error)}`);
  }
}

function accountOf(req: IncomingMessage): string {
  try {
    return currentAccount(req)?.id || 'local-user';
  } catch {
    return 'local-user';
  }
}
