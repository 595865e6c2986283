/*
 * Shows which versions of an app wait for a review and, below them, the decisions made so far.
 * Both lists are requested together and joined into one value, from which the two cards are drawn.
 * A review runs in the shared modal, after which this tab and the list behind the drawer are
 * loaded again.
 */
import { html, type TemplateResult } from 'lit';
import type { ReviewRecord, VersionRow } from '#contracts/market-apps';
import { dayAndTime, pageState } from '#kit';
import { listReviews, versionsOf } from '../../../calls/apps.ts';
import { pill } from '../../../shared/pills.ts';
import { card, loaded, timeline } from '../../parts.ts';
import { openReviewModal } from '../../reviews/dialog.ts';
import { reviewRecordHtml } from '../../reviews/texts.ts';
import type { OpenApp, Tab } from './tab.ts';

interface Reviews {
  /** The newest first. */
  reviews: (ReviewRecord & { version: string })[];
  /**
   * Picked from the app's versions, not from the history, which holds records of reviews.
   */
  waiting: VersionRow[];
}

/** What waits for a review, and every decision so far. */
export function reviewTab({ appId, changed }: OpenApp): Tab {
  const found = loaded<Reviews>('加载审核…', async (signal) => {
    const [history, versions] = await Promise.all([listReviews(signal, appId), versionsOf(appId, signal)]);
    if (!history.ok) return { ...history, data: undefined };
    // Only the history decides whether the load fails. Versions that could not be read count as an
    // empty list, so the records still show.
    const waiting = (versions.ok ? versions.data.versions : []).filter(({ status }) => status === 'review');
    return { ...history, data: { reviews: history.data.reviews, waiting } };
  });
  const review = async (version: string) => {
    // Awaited before the reload, which would otherwise fetch the state from before the decision.
    // The modal's result is not looked at, so the reload follows in any case.
    await openReviewModal(appId, version);
    await Promise.all([found.load(), changed()]);
  };
  return {
    load: found.load,
    draw: () =>
      found.shown(
        ({ reviews, waiting }) => html`
          ${card({
            title: '待审版本',
            hint: '逐关证据在审核弹窗里；通过前只发 dryRun',
            content: waiting.length
              ? html`<ul class="lines">${waiting.map((row) => waits(row, review))}</ul>`
              : pageState({ state: 'empty', text: '没有待审版本', more: '送审后的版本会出现在这里' }),
          })}
          ${card({
            title: '审核记录',
            hint: '含逐关证据与审核意见',
            content: reviews.length
              ? timeline(reviews.map((record) => reviewRecordHtml(appId, record)))
              : pageState({ state: 'empty', text: '还没有审核记录' }),
          })}`,
      ),
  };
}

/**
 * A version without a kind is shown as an app.
 */
const waits = ({ version, kind, uploadedAt }: VersionRow, review: (version: string) => void): TemplateResult => html`
  <li>
    ${pill('review', '待审')}
    <div class="grow">v${version} · ${kind || 'app'}<div class="hint">上传 ${dayAndTime(uploadedAt)}</div></div>
    <button type="button" class="small" @click=${() => review(version)}>审核</button>
  </li>`;
