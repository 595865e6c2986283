/*
 * Lets administrators list the writes that wait, see their figures, and approve or reject them.
 * Each route passes `requireAdmin` first, and the actor it yields is booked with the decision.
 * Approving hands the ticket straight on to `executeTicket`, while rejecting ends with the ledger.
 */
import { approvalLedger, approveTicket, rejectTicket } from '#capability';
import { textOf } from '#common';
import * as calls from '#contracts/data-service';
import { type RouteSpec, serve } from '#server';
import { executeTicket } from '../approvals.ts';
import type { Parts } from '../parts.ts';
import { withNames } from '../real/write-names.ts';

export function approvalRoutes(parts: Parts): RouteSpec[] {
  const admin = { caller: parts.gates.requireAdmin };
  return [
    serve(calls.listApprovals, admin, async ({ query }) => {
      // Only the answer carries the names; this may wait a moment for the engine, but not without
      // limit.
      const approvals = await withNames(approvalLedger().list({ status: query.status }));
      return { count: approvals.length, approvals, stats: approvalLedger().stats() };
    }),
    serve(calls.approvalStats, admin, () => approvalLedger().stats()),
    serve(calls.approveWrite, admin, ({ params, body, caller }) =>
      executeTicket(approveTicket(params.id, caller.actor, textOf(body?.comment)), parts),
    ),
    // An unknown ticket is one of those that can't be rejected any more.
    serve(calls.rejectWrite, { ...admin, statuses: { not_found: 409 } }, (ctx) => {
      const { id, status, comment } = rejectTicket(ctx.params.id, ctx.caller.actor, textOf(ctx.body?.comment));
      return { approvalId: id, status, comment };
    }),
  ];
}
