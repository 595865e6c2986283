import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { type Bubble, change } from '../bubble.ts';
import { ensureAdminBase } from './admin-base.ts';
import { approvalCardHtml, approvalCardsHtml } from './approval-card.ts';
import { type ApprovalCard, dedupeApprovals } from './approval-records.ts';

export { approvalCardsHtml as approvalsHtml };

/** Adds the held writes to a message that it doesn't have yet, and gives how many. */
export function mergeApprovals(bubble: Bubble, list: ApprovalCard[]): number {
  const shown = bubble.approvals;
  const approvals = dedupeApprovals([...shown, ...list]);
  const added = approvals.length - shown.length;
  if (added === 0) return 0;
  change(bubble, { approvals });
  void ensureAdminBase().then(bubble.draw); // it tells where they are approved
  return added;
}

export function heldWrites(cards: ApprovalCard[]): TemplateResult | typeof nothing {
  if (cards.length === 0) return nothing;
  const drawn = repeat(
    cards,
    ({ approvalId }) => approvalId,
    (card) => approvalCardHtml(card),
  );
  return html`<div class="msg-approvals" role="group" aria-label="需要审批">${drawn}</div>`;
}
