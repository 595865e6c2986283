/*
 * Shows one version that waits for review: a loading card, a failure that can be tried again, or
 * the evidence with the form to decide. The desk holds what changes, such as the checks, the
 * comment, the message and what is being sent; the functions here draw from it and hand clicks
 * back to it. A redraw runs the same drawing function over the desk as it then is, so the desk has
 * to exist before the element is mounted.
 */
import { html, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { ReviewQueueRow } from '#contracts/market-admin';
import { confirm, dayAndTime, mount, pageState, whileBusy } from '#kit';
import { pill } from '../../shared/pills.ts';
import { hoursText } from '../../shared/texts.ts';
import { card } from '../parts.ts';
import { awaiting, checkList, plainCheckState, plainCheckSummary } from './checks.ts';
import { type Desk, reviewDesk } from './desk.ts';
import { openReviewModal } from './dialog.ts';

/** One waiting version beside the queue, with what the gates say of it. `decided` follows when it waits no more. */
export function reviewPanel(row: ReviewQueueRow, decided: () => void): HTMLElement {
  const element = document.createElement('div');
  const { appId, version } = row;
  const desk = reviewDesk(
    { appId, version },
    {
      // Wrapped in a function because `redraw` is a const declared further down: it is looked up
      // only when the desk calls. Passed bare, it would throw here.
      redraw: () => redraw(),
      isShown: () => element.isConnected,
      decided,
    },
  );
  const redraw = mount(element, () => {
    if (desk.loading)
      return card({ title: nameOf(row), content: pageState({ state: 'loading', text: '读取逐关证据…' }) });
    // Past this line the checks are there, which is what each `checks!` in `evidence` rests on.
    if (!desk.checks) return blocked(row, desk);
    return html`${evidence(row, desk, decided)} ${decision(row, desk)}`;
  });
  void desk.examine();
  return element;
}

const nameOf = ({ name, appId }: ReviewQueueRow) => name || appId;
const placeOf = ({ appId, version }: ReviewQueueRow) => `${appId}@${version}`;

/**
 * Takes `examine` off the desk, as `evidence` does, so it has to work without `this`.
 */
function blocked(row: ReviewQueueRow, { fault, examine }: Desk): TemplateResult {
  return card({
    title: nameOf(row),
    hint: placeOf(row),
    content: pageState({ state: 'failed', text: fault, act: () => void examine() }),
  });
}

function evidence(row: ReviewQueueRow, { checks, examine }: Desk, decided: () => void): TemplateResult {
  const { appId, version, type, typeLabel, owner, submittedAt, ageHours } = row;
  // Here `decided` is called directly and not through the desk, and only if the dialog gives a
  // truthy answer; otherwise the panel stays as it is.
  const look = async () => {
    if (await openReviewModal(appId, version)) decided();
  };
  const toConfirm = awaiting(checks!).map(({ name, id }) => name || id);
  return card({
    title: nameOf(row),
    hint: [placeOf(row), typeLabel || type, owner?.name].filter(Boolean).join(' · '),
    tools: pill('review', '待审核'),
    content: html`
      <p class="hint">提交 ${dayAndTime(submittedAt)} · 已停留 ${hoursText(ageHours)}</p>
      ${plainCheckSummary(checks!)} ${checkList(checks!, plainCheckState)}
      ${toConfirm.length ? html`<p class="notice warn">要由人确认后才能发布：${toConfirm.join('、')}</p>` : ''}
      <p class="row links">
        <button type="button" class="small" @click=${whileBusy(examine)}>重跑探测</button>
        <button type="button" class="small" @click=${look}>人工确认与审核环境</button>
      </p>
      <p class="hint">打开详情只发 dryRun，不会改状态；只有显式点「通过并发布」才发布。</p>`,
  });
}

function decision(row: ReviewQueueRow, desk: Desk): TemplateResult {
  const publish = async () => {
    const sure = await confirm({
      title: '确认通过并发布',
      text: `${placeOf(row)} 将立即发布到公共市场。请确认左侧逐关证据全部通过；发布后客户端即可下载。`,
      action: '通过并发布',
    });
    if (sure) await desk.approve();
  };
  // Keeps the text on the desk, where it outlives redraws and where `sendBack` looks for it.
  // `live` compares it with what the box really holds, not with what was last drawn, so typing
  // can't leave the two apart.
  const type = ({ currentTarget }: Event) => {
    desk.comment = (currentTarget as HTMLTextAreaElement).value;
  };
  const sendBack = ({ currentTarget }: Event) => {
    // Not awaited, so that the box is sought while the click is still being handled:
    // `currentTarget` is null once that is over.
    void desk.reject();
    const box = (currentTarget as HTMLElement).closest('.part')!.querySelector('textarea')!;
    if (!desk.comment.trim()) box.focus();
  };
  const shown = card({
    title: '审核意见 / 审批',
    hint: '驳回必填意见',
    content: html`
      <label class="field">审核意见
        <textarea rows="2" placeholder="例如：能力说明与数据范围不一致，请补充" .value=${live(desk.comment)}
          @input=${type}></textarea>
      </label>
      <p class="row links">
        <button type="button" class="primary" aria-busy=${desk.sending === 'approve'} @click=${publish}>通过并发布</button>
        <button type="button" class="danger" aria-busy=${desk.sending === 'reject'} @click=${sendBack}>驳回退回开发版</button>
        <span class="grow ${desk.sending ? 'hint' : 'fault'}" role="status">${desk.message}</span>
      </p>`,
  });
  return html`<div class="decision">${shown}</div>`;
}
