/*
 * Shows an app's data access requests in three tables: approved, waiting, and rejected or
 * withdrawn. One request to the market fills all three, and the tab is drawn around their
 * elements. A decision on a waiting request is given the same `load`, so that its row can move to
 * the table where it then belongs.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AppKeyRequest } from '#contracts/app-keys';
import { type Column, dataTable, dayAndTime, orDash } from '#kit';
import { listKeyRequests } from '../../../calls/keys.ts';
import { requestExpiry } from '../../../shared/data-access.ts';
import { requestStatusPill } from '../../../shared/pills.ts';
import { keyRequestDecisions } from '../../data-approvals/columns.ts';
import { scopeCell } from '../../keys/scopes.ts';
import { card, loaded } from '../../parts.ts';
import type { OpenApp, Tab } from './tab.ts';

/** Requests of earlier may lack a length. */
const daysOf = ({ days }: AppKeyRequest) => days || 365;

const REQUESTER: Column<AppKeyRequest> = {
  title: '申请人',
  class: 'slim',
  cell: ({ requester, id }) => html`${orDash(requester)}<div class="hint"><code>${id}</code></div>`,
};
const SCOPE: Column<AppKeyRequest> = { title: '范围', class: 'long', cell: scopeCell };

/** What developers have asked for on behalf of an app, and what came of it. */
export function renderAppDataTab({ appId }: OpenApp): Tab {
  // The tables are made once with the tab and filled at each load, so a redraw puts the same
  // elements in place again.
  const approved = requests('已通过的数据授权', '还没有已通过的数据授权', [
    REQUESTER,
    SCOPE,
    {
      title: '期限',
      cell: (request) => html`${daysOf(request)} 天<div class="hint">至 ${requestExpiry(request)}</div>`,
    },
    { title: '申请时间', cell: ({ createdAt }) => dayAndTime(createdAt) },
    { title: 'KEY', class: 'code', cell: ({ keyId }) => orDash(keyId) },
  ]);
  // The cells refer to `found`, which is declared below. That works because a cell is drawn only
  // once there are rows, and those come from `found` itself.
  const pending = requests('待审批', '没有待审批的数据授权申请', [
    REQUESTER,
    SCOPE,
    { title: '用途 · 期限', class: 'long', cell: purposeCell },
    { title: '操作', class: 'actions', cell: (request) => keyRequestDecisions(request, found.load) },
  ]);
  // Needs no text for an empty table, as its card is left out when there are no rows.
  const closed = requests('已驳回 / 已撤回', '', [
    REQUESTER,
    SCOPE,
    {
      title: '状态 · 原因',
      class: 'long',
      cell: ({ status, reason }) =>
        html`${requestStatusPill(status)}${reason ? html`<div class="hint">${reason}</div>` : nothing}`,
    },
    { title: '时间', cell: ({ decidedAt, createdAt }) => dayAndTime(decidedAt || createdAt) },
  ]);
  const found = loaded('加载数据授权…', async (signal) => {
    const reply = await listKeyRequests(signal, { appId });
    // The answer to an abandoned question must not overwrite newer rows, and a failed one leaves
    // the tables as they were.
    if (reply.ok && !signal.aborted) {
      // Picks the requests in one of the given states: `having('rejected', 'withdrawn')` gives the
      // closed ones. A request in a state that none of the three calls names appears in no table.
      const having = (...states: AppKeyRequest['status'][]) =>
        reply.data.requests.filter(({ status }) => states.includes(status));
      approved.show(having('approved'));
      pending.show(having('pending'));
      closed.show(having('rejected', 'withdrawn'));
    }
    // Returned whatever came of it, so that `loaded` learns of a failure too.
    return reply;
  });
  return {
    load: found.load,
    // The callback ignores the reply, because the rows are in the tables already; the counts are
    // read from there as well and so match what is listed.
    draw: () =>
      found.shown(
        () => html`
          ${card({
            title: '已通过的数据授权',
            hint: `${approved.rows.length} 条 · 批准后由数据服务签发应用 KEY`,
            content: approved.element,
          })}
          ${card({
            title: '待审批',
            hint: `${pending.rows.length} 条`,
            content: html`
              ${pending.element}
              <p class="hint">通过前会在页内确认写入台账的范围；驳回必须填写原因（会展示给开发者）。</p>`,
          })}
          ${
            closed.rows.length
              ? card({ title: '已驳回 / 已撤回', hint: `${closed.rows.length} 条`, content: closed.element })
              : nothing
          }`,
      ),
  };
}

/**
 * Rows are told apart by the id of the request, as one app can have several from the same person.
 */
const requests = (label: string, empty: string, columns: Column<AppKeyRequest>[]) =>
  dataTable<AppKeyRequest>({ label, empty, columns, key: ({ id }) => id });

function purposeCell(request: AppKeyRequest): TemplateResult {
  const { purpose, writePurpose, createdAt } = request;
  // The reason for writing appears only if one was given. The length goes through `daysOf`, so a
  // request without one reads 365 days here as in the approved table.
  return html`
    ${orDash(purpose)}
    ${writePurpose ? html`<div>写权限：${writePurpose}</div>` : nothing}
    <div class="hint">期限 ${daysOf(request)} 天 · ${dayAndTime(createdAt)}</div>`;
}
