/*
 * Lists held writes and lets an administrator approve or reject them. The caller check supplies
 * the identity that is put on the decision, and an approved ticket is then carried out through
 * SERVICE.
 */
import { approvalLedger, approveTicket, carryOut, rejectTicket } from '#capability';
import { textOf } from '#common';
import { approveHeldWrite, heldWrites } from '#contracts/capability';
import { route, routeGroup, serve } from '#server';
import { administrator } from '../accounts/administrator.ts';
import { statusForm } from '../http.ts';
import { SERVICE } from '../plane/service.ts';

const approver = { caller: administrator('需要管理员身份才能审批', 'approver_required') };

export const routes = routeGroup({ envelope: statusForm }, [
  serve(heldWrites, {}, ({ query }) => {
    // The status filter narrows the approvals and their count; the stats are asked for without it.
    const approvals = approvalLedger().list({ status: query.status });
    return { count: approvals.length, approvals, stats: approvalLedger().stats() };
  }),
  route('GET', '/approvals/stats', {}, () => approvalLedger().stats()),
  serve(approveHeldWrite, approver, ({ caller, params, body }) => {
    // Approval comes first: carryOut gets the ticket that approveTicket returned, and a throw here
    // means that nothing is executed.
    const ticket = approveTicket(params.id, caller, textOf(body?.comment));
    return carryOut(ticket, () => SERVICE.executeApproved(ticket));
  }),
  // An unknown ticket is one of those that can't be rejected any more.
  route('POST', '/approvals/:id/reject', { ...approver, statuses: { not_found: 409 } }, ({ caller, params, body }) => {
    const { id, status, comment } = rejectTicket(params.id!, caller, textOf(body?.comment));
    return { approvalId: id, status, comment };
  }),
]);
