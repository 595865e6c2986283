import { approvalLedger } from '#capability';
import { textOf } from '#common';
import { answerRoute, refusal, success } from '../plane/answer.ts';
import { approveTicket, rejectTicket } from '../plane/approvals.ts';
import { adminRoutes } from '../plane/caller.ts';

const adminRoute = adminRoutes(refusal(403, 'approver_required', '需要管理员身份才能审批'));

export const routes = [
  answerRoute('GET', '/approvals', ({ query }) => {
    const approvals = approvalLedger().list({ status: query.status });
    return success({ count: approvals.length, approvals, stats: approvalLedger().stats() });
  }),
  answerRoute('GET', '/approvals/stats', () => success(approvalLedger().stats())),
  adminRoute('POST', '/approvals/:id/approve', ({ params, body }, approver) =>
    approveTicket(params.id!, approver, textOf(body?.comment)),
  ),
  adminRoute('POST', '/approvals/:id/reject', ({ params, body }, approver) =>
    rejectTicket(params.id!, approver, textOf(body?.comment)),
  ),
];
