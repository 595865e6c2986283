/*
 * Sums up a version's reviews in one cell: the last decision, its reason or time, and the checks
 * that still need a person's confirmation.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { VersionRow } from '#contracts/market-apps';
import { dayAndTime } from '#kit';
import { pill } from '../../../shared/pills.ts';

/** What the reviews of a version came to, and what a person still has to confirm. */
export function versionConclusionHtml({
  status,
  reviews,
}: Pick<VersionRow, 'status' | 'reviews'>): TemplateResult | string {
  // Relies on the reviews standing oldest first. Entries with other actions are skipped, so a
  // later submission doesn't hide a rejection.
  const decision = reviews.findLast(({ action }) => action === 'reject' || action === 'approve');
  const open = reviews.flatMap(({ checks = [] }) => checks).filter((check) => check.requiresAck && !check.acknowledged);
  // A check that stays open over several reviews is named once.
  const names = [...new Set(open.map(({ name, id }) => name || id || '需确认项'))].join('、');
  const toConfirm = names ? html`<div class="hint">需确认：${names}</div>` : nothing;
  const rejected = decision?.action === 'reject';
  // A version back in review counts as waiting, even if its last decision was a rejection, which
  // is then shown as the previous one.
  if (status === 'review') {
    const before = rejected ? html`<div class="hint">上次驳回：${decision.comment || '—'}</div>` : nothing;
    return html`${pill('review', '待审核')}${before}${toConfirm}`;
  }
  if (rejected)
    return html`${pill('rejected', '驳回')}<div class="hint">${decision.comment || '原因未填写'}</div>${toConfirm}`;
  if (decision) return html`${pill('approved', '通过')}<div class="hint">${dayAndTime(decision.at)}</div>${toConfirm}`;
  return names ? html`${toConfirm}` : '—';
}
