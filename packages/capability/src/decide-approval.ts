import { describeError, Refusal } from '#common';
import type { ApprovalTicket } from '#contracts/capability';
import { type ApprovalLedger, approvalLedger } from './approvals.ts';

/** Approves a held operation. Whoever gets the ticket carries it out, at once: it is good for one execution. */
export function approveTicket(
  id: string,
  by: string,
  comment: string,
  ledger: ApprovalLedger = approvalLedger(),
): ApprovalTicket {
  const ticket = ledger.get(id);
  if (!ticket) throw new Refusal('not_found', `审批单不存在：${id}`);
  if (ticket.status !== 'pending') {
    throw new Refusal('not_pending', `审批单当前状态 ${ticket.status}，不能批准`);
  }
  const decided = ledger.approve(id, { by, comment });
  if (decided.ok) return decided.record;
  throw new Refusal(decided.reason, `批准失败：${decided.reason}`);
}

export function rejectTicket(
  id: string,
  by: string,
  comment: string,
  ledger: ApprovalLedger = approvalLedger(),
): ApprovalTicket {
  if (!comment) throw new Refusal('comment_required', '驳回必须写意见');
  const decided = ledger.reject(id, { by, comment });
  if (decided.ok) return decided.record;
  throw new Refusal(decided.reason, `驳回失败：${decided.reason}`);
}

/** Runs what was just approved. A ticket whose execution failed stays approved, and nothing runs it again. */
export async function carryOut<Result>(
  { id: approvalId }: ApprovalTicket,
  run: () => Promise<Result>,
): Promise<{ approvalId: string; status: 'executed'; result: Result }> {
  try {
    return { approvalId, status: 'executed', result: await run() };
  } catch (error) {
    throw new Refusal('execute_failed', `已批准但执行失败：${describeError(error)}`, { approvalId });
  }
}

/** Marks a ticket as carried out. The device has acted: called a failure now, the operation would be asked for once more. */
export function closeTicket(id: string, result: unknown, ledger: ApprovalLedger = approvalLedger()): void {
  try {
    ledger.markExecuted(id, { result });
  } catch (error) {
    console.warn(`[approvals] ${id} 已执行，台账未更新: ${describeError(error)}`);
  }
}
