/*
 * Turns a data request into readable text and draws its full record. The small text helpers are
 * shared with the decision dialog, so both name a system, a category and a term alike. A pending
 * request gets the two decision buttons, any other a sentence on who decided it; the buttons
 * merely call back, and the caller does the deciding.
 */
import { html, type TemplateResult } from 'lit';
import { type DataRequest, NO_END } from '#contracts/data-service';
import { exactTime, facts, orDash, statusTag, type Tone } from '#kit';
import { DOMAIN_NAME, SYSTEM_NAME, textOf } from '../shared/labels.ts';

export type Decision = 'approve' | 'reject';

const STATUS: Record<string, [Tone, string]> = {
  pending: ['warn', '审批中'],
  approved: ['ok', '已通过'],
  rejected: ['bad', '已驳回'],
};

/**
 * `Object.hasOwn` keeps inherited names such as `constructor` from being taken for a status. An
 * unknown status is shown as it stands in a plain tone, an empty one as 「未知」.
 */
const statusOf = (status: string): [Tone, string] =>
  Object.hasOwn(STATUS, status) ? STATUS[status]! : ['plain', status || '未知'];

export const statusPill = ({ status }: DataRequest) => statusTag(...statusOf(status));
export const systemText = ({ system }: DataRequest) => textOf(SYSTEM_NAME, system);
export const categoryText = ({ category }: DataRequest) => textOf(DOMAIN_NAME, category);
/**
 * A missing or zero term becomes a dash: 30 gives 「30 天」, 0 gives 「— 天」.
 */
export const daysText = ({ days }: DataRequest) => `${days || '—'} 天`;

/** All that is known of a request, and what can be done with it. */
export function detail(request: DataRequest, decide: (decision: Decision) => void): TemplateResult {
  // `Number.isFinite` converts nothing, so undefined, NaN and even the string `"50"` count as 0,
  // while the number 50 is shown as 50%.
  const progress = Number.isFinite(request.progress) ? request.progress : 0;
  return html`
    ${facts([
      ['申请 ID', request.id],
      ['状态', statusPill(request)],
      ['申请人', request.requester],
      ['申请 KEY', request.requesterKeyId || request.keyId],
      ['目标应用', request.appId],
      ['环境', request.envId],
      ['子系统', systemText(request)],
      ['数据类别', categoryText(request)],
      ['用途', request.purpose],
      ['期限', daysText(request)],
      ['进度', `${progress}%`],
      ['提交时间', exactTime(request.at)],
      ['决策时间', exactTime(request.decidedAt)],
      ['决策人', request.decidedBy],
      ['最后更新', exactTime(request.updatedAt)],
    ])}
    ${request.status === 'pending' ? waiting(request, decide) : decided(request)}
    <details>
      <summary>原始记录（JSON）</summary>
      <pre>${JSON.stringify(request, null, 2)}</pre>
    </details>`;
}

/**
 * Spells out the effect of either choice before a button is pressed. Nothing is written from here.
 */
function waiting(request: DataRequest, decide: (decision: Decision) => void): TemplateResult {
  return html`
    <p class="notice">通过会写入数据服务授权台账（${systemText(request)} / ${categoryText(request)}，只读，期限 ${daysText(request)}）；驳回不写台账，申请单将标记为已驳回。两种操作都写审计。${NO_END}</p>
    <div class="row">
      <button type="button" class="primary" @click=${() => decide('approve')}>通过申请</button>
      <button type="button" class="danger" @click=${() => decide('reject')}>驳回申请</button>
    </div>`;
}

/**
 * Uses the label part of `statusOf`, so an unknown status still reads as its raw text.
 */
const decided = ({ decidedAt, decidedBy, status }: DataRequest) =>
  html`<p class="notice">该申请已于 ${exactTime(decidedAt)} 由 ${orDash(decidedBy)} 处理，状态为「${statusOf(status)[1]}」。</p>`;
