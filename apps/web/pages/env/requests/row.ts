/*
 * Draws one request as a table body of its own: a summary row with its actions and, when open, a
 * second row with the details. Which request is open is kept in `state.expandedReq`, so opening
 * one folds up the one before. The actions lead to `close.ts` for ending a request and to
 * `openCreate` for sending it again or copying it.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import type { EnvRequest, EnvRequestStatus } from '#contracts/market-environments';
import { exactTime, facts } from '#kit';
import { requestStatusTag } from '#kit/environments';
import { locateEnv } from '../environments/locate.ts';
import { shortSize } from '../formats.ts';
import { redraw, state } from '../state.ts';
import { abandonRequest, cancelRequest, isClosing } from './close.ts';
import { openCreate } from './drawer.ts';
import { requestHistory } from './history.ts';

/**
 * Shown under the status tag. An approved request that has an `envId` gets another text in the
 * row, so the entry here serves only for one without.
 */
const HINTS: Record<EnvRequestStatus, string> = {
  pending: '等待环境管理员审批',
  approved: '已通过',
  rejected: '可修改后重提，或废弃关单',
  cancelled: '已撤回，可重新提交',
  abandoned: '已关单，只能复制为新申请',
};

/** A request, and below it everything about it when it is open. */
export function requestRows(request: EnvRequest): TemplateResult {
  const { id, name, appId, appName, envType, status, attempt, envId } = request;
  // Compared with a single id, not a set, so at most one id is open at a time; the empty string
  // closes it.
  const isOpen = id === state.expandedReq;
  const toggle = () => {
    state.expandedReq = isOpen ? '' : id;
    redraw();
  };
  // Times and decisions are put out twice, in `if-wide` columns and in `if-narrow` blocks inside
  // other cells. Both come from the same helpers, so they can't differ.
  return html`
    <tbody>
      <tr>
        <td>
          <button type="button" class="small quiet icon" aria-expanded=${isOpen} title=${isOpen ? '收起详情' : '展开详情'}
            aria-label="${isOpen ? '收起详情' : '展开详情'}：${name}" @click=${toggle}>${isOpen ? '▾' : '▸'}</button>
        </td>
        <td class="long">
          <div>${name || '未命名申请'}</div><code class="hint">${id}</code>
          ${attempt > 1 ? html`<div class="hint">第 ${attempt} 次提交</div>` : nothing}
          <div class="if-narrow">${submission(request)}</div>
        </td>
        <td><div>${appName || appId || '未绑定应用'}</div><div class="hint">${envType || '—'}${appId && ` · ${appId}`}</div></td>
        <td>${shortSize(request)}</td>
        <td>
          ${requestStatusTag(status)}
          <div class="hint">${status === 'approved' && envId ? '环境已创建' : HINTS[status]}</div>
          ${request.decidedAt ? html`<div class="if-narrow">${decision(request)}</div>` : nothing}
        </td>
        <td class="if-wide">${submission(request)}</td>
        <td class="if-wide">${decision(request)}</td>
        <td class="actions">${actions(request)}</td>
      </tr>
      ${isOpen ? html`<tr><td></td><td class="long" colspan="7">${details(request)}</td></tr>` : nothing}
    </tbody>`;
}

/**
 * The update time matters only from the second submission on; at the first, the creation time
 * already says it.
 */
function submission({ createdAt, updatedAt, attempt }: EnvRequest): TemplateResult {
  return html`<div>${exactTime(createdAt)}</div>
    ${attempt > 1 && updatedAt ? html`<div class="hint">更新 ${exactTime(updatedAt)}</div>` : nothing}`;
}

/**
 * `decidedAt` decides whether there is a decision to show; a missing name then falls back to 管理员.
 */
function decision({ decidedAt, decidedBy }: EnvRequest): unknown {
  if (!decidedAt) return '—';
  return html`<div>${decidedBy || '管理员'}</div><div class="hint">${exactTime(decidedAt)}</div>`;
}

function actions(request: EnvRequest): TemplateResult {
  const { status, envId } = request;
  // Rejected and cancelled requests offer edit, abandon and copy; a pending one offers withdraw
  // and copy; an abandoned one only copy.
  const canReturn = status === 'rejected' || status === 'cancelled';
  // Only the buttons with a look, here withdraw and abandon, report being busy, since those are
  // the calls that `isClosing` follows. Without the right to write, each button made here is
  // disabled with the reason as its title; the one that leads to the environment is built apart
  // and stays usable.
  const button = (label: string, act: () => unknown, look = '') => html`
    <button type="button" class="small ${look}" ?disabled=${!state.canWrite} aria-busy=${look !== '' && isClosing(request)}
      title=${ifDefined(state.canWrite ? undefined : '当前账号只读')} @click=${act}>${label}</button>`;
  return html`
    ${status === 'pending' ? button('撤回', () => cancelRequest(request), 'danger') : nothing}
    ${canReturn ? button('编辑重提', () => openCreate({ request })) : nothing}
    ${canReturn ? button('废弃', () => abandonRequest(request), 'danger') : nothing}
    ${
      status === 'approved' && envId
        ? html`<button type="button" class="small" @click=${() => locateEnv(request)}>查看环境</button>`
        : nothing
    }
    ${button('复制', () => openCreate({ request, copy: true }))}`;
}

function details(request: EnvRequest): TemplateResult {
  const { reason, requesterName, requestedBy, attempt, envId, status } = request;
  const { rejectReason, previousRejectReason, closedReason, lastError } = request;
  const bad = (text: string) => html`<span class="fault">${text}</span>`;
  // Optional facts are written as `value && [label, value]`, so an absent one leaves a falsy entry
  // in its place. The previous reason for a rejection shows only when it differs from the current
  // one, and the last creation error only while the request is pending.
  const pairs: (readonly [string, unknown] | false | null | '')[] = [
    ['用途 / 理由', reason],
    ['申请人', requesterName || requestedBy],
    ['提交次数', `${attempt} 次`],
    ['关联环境', envId ? html`<code>${envId}</code>` : status === 'pending' ? '通过后自动创建' : '未创建'],
    rejectReason && ['驳回原因', bad(rejectReason)],
    previousRejectReason && previousRejectReason !== rejectReason && ['上次驳回原因', bad(previousRejectReason)],
    closedReason && ['废弃说明', closedReason],
    status === 'pending' && lastError && ['上次创建失败', bad(lastError)],
    ['时间线', requestHistory(request)],
  ];
  // Drops those falsy entries; an empty string must be tested for too, because `&&` hands on the
  // empty text itself. `undefined` isn't among the cases excluded here.
  return facts(pairs.filter((pair) => pair !== false && pair !== null && pair !== ''));
}
