import { approvalLedger, approveTicket, rejectTicket } from '#capability';
import { textOf } from '#common';
import { type RouteSpec, route } from '#server';
import { executeTicket } from '../approvals.ts';
import type { Parts } from '../parts.ts';

export function approvalRoutes(parts: Parts): RouteSpec[] {
  const admin = { caller: parts.gates.requireAdmin };
  return [
    route('GET', '/data/v1/approvals', admin, ({ query }) => {
      const approvals = approvalLedger().list({ status: query.status });
      return { count: approvals.length, approvals, stats: approvalLedger().stats() };
    }),
    route('GET', '/data/v1/approvals/stats', admin, () => approvalLedger().stats()),
    route('POST', '/data/v1/approvals/:id/approve', admin, ({ params, body, caller }) =>
      executeTicket(approveTicket(params.id!, caller.actor, textOf(body?.comment)), parts),
    ),
    // An unknown ticket is one of those that can't be rejected any more.
    route('POST', '/data/v1/approvals/:id/reject', { ...admin, statuses: { not_found: 409 } }, (ctx) => {
      const { id, status, comment } = rejectTicket(ctx.params.id!, ctx.caller.actor, textOf(ctx.body?.comment));
      return { approvalId: id, status, comment };
    }),
  ];
}
