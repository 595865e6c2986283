/*
 * Draws the review tab: the last conclusion, the evidence gate by gate if there is any, and the
 * button that submits the newest version. Conclusion and gates come from `review`, while the
 * version on the button comes from the version list, so the two may name different versions.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { MyApp } from '#contracts/market-center-views';
import { dayAndTime, statusTag } from '#kit';
import { card } from '../../shared/blocks.ts';
import { empty, gateTable } from '../parts.ts';
import { submitButton } from './submit.ts';

export function reviewTab(view: MyApp): TemplateResult {
  const { versions, review } = view;
  const { latest, gates } = review;
  // Carries its own leading space, so the button reads `提交审核 v1.0.1` with a version and plain
  // `提交审核` without one.
  const newest = versions[0] ? ` v${versions[0].version}` : '';
  // Every action other than `approve` is drawn as a rejection.
  return html`
    ${card({
      title: '审核结论',
      content: latest
        ? html`
          <p class="row">
            ${latest.action === 'approve' ? statusTag('ok', '通过') : statusTag('bad', '驳回')}
            <b>v${latest.version}</b> ${latest.by} <span class="hint">${dayAndTime(latest.at)}</span>
          </p>
          <p class="hint">证据 ${latest.checksPassed} 通过 / ${latest.checksFailed} 未过</p>
          <p>${latest.comment || '（无意见）'}</p>`
        : empty('还没有审核结论', `当前版本${newest || ' —'}`),
    })}
    ${gates.length ? card({ title: '逐关证据', content: gateTable(gates) }) : nothing}
    ${card({
      title: '提交审核',
      content: html`
        <p class="row ways">${submitButton(view, `提交审核${newest}`)} <span class="hint">${submitHint(review)}</span></p>
        <p class="hint">通过/驳回是管理员能力，本页不提供。</p>`,
    })}`;
}

/**
 * Has to agree with the button, which is disabled by the same `canSubmit`; `pending` matters only
 * once that is false.
 */
function submitHint({ canSubmit, pending }: MyApp['review']): string {
  if (canSubmit) return '调用现有 POST /market/api/v1/submissions';
  return pending ? '已有版本在审核中，等结论后再送审' : '只有「已上传 / 已驳回」的版本可送审';
}
