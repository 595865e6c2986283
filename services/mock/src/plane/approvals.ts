/*
 * Settles a held operation through the approval ledger and turns the ledger's verdict into an
 * answer. Approving also executes the operation, while rejecting just records the decision.
 */
import { approvalLedger } from '#capability';
import { describeError } from '#common';
import { type Answer, refusal, success } from './answer.ts';
import { SERVICE } from './service.ts';

/** Approves a held operation and carries it out, in one step and once. */
export async function approveTicket(id: string, by: string, comment: string): Promise<Answer> {
  const ticket = approvalLedger().get(id);
  if (!ticket) return refusal(404, 'not_found', `审批单不存在：${id}`);
  if (ticket.status !== 'pending') {
    return refusal(409, 'not_pending', `审批单当前状态 ${ticket.status}，不能批准`);
  }
  const decided = approvalLedger().approve(id, { by, comment });
  if (!decided.ok) return refusal(409, decided.reason, `批准失败：${decided.reason}`);
  try {
    // Runs the record that the ledger returned, once the approval has been accepted. A failure
    // here does not take the approval back, so the 502 says so and carries the approval id.
    const result = await SERVICE.executeApproved(decided.record);
    return success({ approvalId: id, status: 'executed', result });
  } catch (error) {
    return refusal(502, 'execute_failed', `已批准但执行失败：${describeError(error)}`, { approvalId: id });
  }
}

export function rejectTicket(id: string, by: string, comment: string): Answer {
  // Checked first, so that a rejection with an empty comment does not reach the ledger.
  if (!comment) return refusal(400, 'comment_required', '驳回必须写意见');
  const decided = approvalLedger().reject(id, { by, comment });
  if (!decided.ok) return refusal(409, decided.reason, `驳回失败：${decided.reason}`);
  return success({ approvalId: id, status: decided.record.status, comment });
}
