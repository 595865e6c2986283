import { render } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { ensureAdminBase } from './admin-base.ts';
import { approvalCardHtml, approvalCardsHtml } from './approval-card.ts';
import { type ApprovalCard, dedupeApprovals } from './approval-records.ts';

/** The held writes that a bubble shows. */
const HELD = new WeakMap<HTMLElement, ApprovalCard[]>();

export { approvalCardsHtml as approvalsHtml };

/** Adds the held writes to a bubble that it doesn't show yet, and gives how many. */
export function mergeApprovals(bubble: HTMLElement | null, list: ApprovalCard[]): number {
  const incoming = dedupeApprovals(list);
  if (!bubble || incoming.length === 0) return 0;
  const area = bubble.querySelector<HTMLElement>('.msg-approvals') ?? newArea(bubble);
  const shown = HELD.get(bubble) ?? [];
  const cards = dedupeApprovals([...shown, ...incoming]);
  HELD.set(bubble, cards);
  const draw = () => drawCards(area, HELD.get(bubble)!);
  draw();
  area.hidden = false;
  void ensureAdminBase().then(draw); // it tells where they are approved
  return cards.length - shown.length;
}

function drawCards(area: HTMLElement, cards: ApprovalCard[]): void {
  const drawn = repeat(
    cards,
    ({ approvalId }) => approvalId,
    (card) => approvalCardHtml(card),
  );
  render(drawn, area);
}

function newArea(bubble: HTMLElement): HTMLElement {
  const area = document.createElement('div');
  area.className = 'msg-approvals';
  area.role = 'group';
  area.ariaLabel = '需要审批';
  const before = bubble.querySelector('.run-detail') ?? bubble.querySelector('.body');
  if (before) before.after(area);
  else bubble.append(area);
  return area;
}
