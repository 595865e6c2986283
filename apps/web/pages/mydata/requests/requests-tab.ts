/*
 * Draws the requests held in the shared state: a line with their count, a card for each row, or
 * the reason why there are none. It only reads the state, so code that changes it must also have
 * the page redrawn.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { dayAndTime, orDash, pageState, statusTag } from '#kit';
import { requestTag } from '../../cards/data-requests.ts';
import { NO_DATA_SERVICE, notSetUp } from '../../cards/not-set-up.ts';
import { toForm } from '../links.ts';
import type { RequestRow } from '../records.ts';
import { state } from '../state.ts';
import { allRequestRows } from './rows.ts';

export function requestsTab(): TemplateResult {
  const rows = allRequestRows();
  // Rows win over an error: with 3 rows and a `userError` the line still counts 3.
  const count = rows.length ? `共 ${rows.length} 条` : state.userError ? '暂时无法确认' : '暂无申请';
  // Rows without an id take their position as key, because two empty keys would clash in `repeat`.
  return html`
    <p class="row above">
      <b role="status">${state.loadingRequests ? '正在读取…' : count}</b>
      <span class="hint">按提交时间倒序；驳回原因由审批人填写。</span>
    </p>
    ${rows.length ? repeat(rows, ({ id }, at) => id || at, requestCard) : html`<section class="card">${insteadOfRequests()}</section>`}
    <p class="row below">${toForm()}</p>
  `;
}

function requestCard({ id, assetsText, status, at, source, decidedBy, decidedAt, purpose, reason }: RequestRow) {
  // A row without an id is never marked as new, whatever `newReqId` holds.
  const isNew = id !== '' && id === state.newReqId;
  return html`
    <article class="card request ${isNew ? 'new' : ''}" data-request=${id}>
      <header class="row">
        <h2 class="grow">${assetsText}</h2>
        ${isNew ? statusTag('ok', '刚刚提交') : nothing}${requestTag(status)}
      </header>
      <p class="hint">提交：${dayAndTime(at)} · 来源：${source} · 处理人：${orDash(decidedBy)} · 处理时间：${dayAndTime(decidedAt)}</p>
      <p>用途：${orDash(purpose)}</p>
      ${status === 'rejected' && reason ? html`<p class="fault">驳回原因：${reason}</p>` : nothing}
    </article>`;
}

function insteadOfRequests(): TemplateResult {
  // Loading comes first, so an error left by an earlier read doesn't show during a new one.
  if (state.loadingRequests) return pageState({ state: 'loading', text: '正在读取申请记录…' });
  if (state.missing.data) return notSetUp(NO_DATA_SERVICE);
  const next = '去「申请」勾选数据资产并提交，审批进度和驳回原因会显示在这里。';
  const { userError, account } = state;
  // Until the gateway has said who is signed in, an error counts as a failure and not as being
  // signed out.
  const isSignedOut = account.known && !account.loggedIn;
  const what = userError
    ? pageState({ state: isSignedOut ? 'empty' : 'failed', text: '暂时无法确认', more: html`${userError}<br>${next}` })
    : pageState({ state: 'empty', text: '还没有提交过申请', more: next });
  return html`${what}<p class="actions">${toForm()}</p>`;
}
