/*
 * Draws the card on which a reviewer approves or rejects one app version, with its gates above and
 * its earlier decisions below. The caller hands in the data and a `load`, which runs after a
 * decision went through, so that the card shows what the market then says. The module-wide
 * `deciding` ties the click handler to the buttons: it is set before the request, cleared after
 * the answer, and `page.redraw` runs each time so that the buttons follow.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { keyed } from 'lit/directives/keyed.js';
import { cutPoints } from '#common/text';
import type { ReviewDetail } from '#contracts/market-center-views';
import { dayAndTime, fileSize, orDash, toast } from '#kit';
import { reviewVersion } from '../../calls/apps.ts';
import { whyNot } from '../../calls/market.ts';
import { card } from '../../shared/blocks.ts';
import { gateTable, rowsTable } from '../parts.ts';
import { page, wayTo } from '../session.ts';

/** The version whose decision is under way. */
let deciding = '';

/** One version under review, and what to decide about it. `load` reads it anew. */
export function reviewDetail(detail: ReviewDetail, load: () => Promise<void>): TemplateResult {
  // Null for a reviewer, who then gets the hint without a link. A developer's link leads to the
  // app's own page under `#/my/`.
  const whole = wayTo({ label: '应用 360', href: `#/apps/${encodeURIComponent(detail.appId)}?tab=review` });
  const { appId, name, version, stageNote, submittedAt, submittedBy, size, trusted, gates, history } = detail;
  return html`
    ${card({
      title: `${name || appId} v${version}`,
      hint: stageNote,
      content: html`
        <p class="hint">提交 ${dayAndTime(submittedAt)} · ${orDash(submittedBy)} · ${fileSize(size)} · 可信 ${String(trusted)}</p>
        ${gateTable(gates)}
        ${decision(detail, load)}
        <p class="hint">审核员 / 管理员可操作 ${whole ? html`<a href=${whole.href}>${whole.label}</a>` : nothing}</p>`,
    })}
    ${history.length ? past(history) : nothing}`;
}

/** A comment belongs to the version that it was written about. */
function decision({ appId, version }: ReviewDetail, load: () => Promise<void>): unknown {
  const place = `${appId}@${version}`;
  const decide = (verdict: 'approve' | 'reject') => async (event: Event) => {
    // One decision at a time for the whole page: while one is under way, a click on another
    // version's buttons does nothing either.
    if (deciding) return;
    // Must be looked up before the first `await`, since `currentTarget` is null once the event has
    // been dispatched.
    const box = (event.currentTarget as HTMLElement).closest('.part')!.querySelector('textarea')!;
    const comment = box.value.trim();
    if (verdict === 'reject' && !comment) {
      toast('驳回必须写审核意见', 'bad');
      box.focus();
      return;
    }
    deciding = place;
    page.redraw();
    // an approval lets the gates look, and a market may be set to deploy what is approved
    const reply = await reviewVersion({ appId, version, decision: verdict, comment }, { timeoutMs: 0 });
    // Cleared before the answer is looked at, so the buttons work again after a failure too. The
    // failing paths return before the box is emptied, which keeps the comment for another try.
    deciding = '';
    page.redraw();
    if (reply.status === 0) return toast(`审核失败：${whyNot(reply)}`, 'bad');
    if (!reply.ok) return toast(`${verdict === 'approve' ? '通过' : '驳回'}失败：${whyNot(reply)}`, 'bad');
    if (verdict === 'approve') toast('已通过并发布；市场版本将按自动跟随校准', 'ok');
    else toast('已驳回，意见已回写开发者');
    box.value = '';
    await load();
  };
  const button = (label: string, verdict: 'approve' | 'reject', look: string) =>
    html`<button type="button" class=${look} ?disabled=${deciding !== ''} @click=${decide(verdict)}>${label}</button>`;
  return keyed(
    place,
    html`
      <div class="decision">
        <label class="field">审核意见<textarea rows="2" placeholder="审核意见（驳回必填）"></textarea></label>
        <p class="row links">
          ${button('通过并发布', 'approve', 'primary')} ${button('驳回', 'reject', 'danger')}
        </p>
      </div>`,
  );
}

function past(history: ReviewDetail['history']): TemplateResult {
  const rows = history.map(({ at, action, by, comment }) => [dayAndTime(at), action, by, cutPoints(comment ?? '', 60)]);
  return card({ title: '审核历史', content: rowsTable('审核历史', ['时间', '动作', '人', '意见'], rows) });
}
