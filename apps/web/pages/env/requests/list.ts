/*
 * Draws the list of requests with its status filters, search field and table. The filter and the
 * search text live in `state`; `show` changes them and redraws, and `renderRequests` then works
 * out the visible rows anew. When no row is left, `instead` tells apart loading, failure, no match
 * and no requests at all.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { EnvRequest } from '#contracts/market-environments';
import { pageState, whileBusy } from '#kit';
import { load } from '../load.ts';
import { isWaiting, type RequestFilter, redraw, state } from '../state.ts';
import { askButton } from './ask-button.ts';
import { requestRows } from './row.ts';

/**
 * `null` lets every status through, including one that no other filter names. `closed` gathers
 * three statuses, so its count is their sum.
 */
const FILTERS: Record<RequestFilter, { label: string; statuses: string[] | null }> = {
  all: { label: '全部', statuses: null },
  pending: { label: '待审批', statuses: ['pending'] },
  approved: { label: '已通过', statuses: ['approved'] },
  closed: { label: '未通过', statuses: ['rejected', 'cancelled', 'abandoned'] },
};

/**
 * `?? true` applies only when `statuses` is null; a plain `false` from `includes` stays and drops
 * the request.
 */
const passing = (filter: RequestFilter) =>
  state.requests.filter(({ status }) => FILTERS[filter].statuses?.includes(status) ?? true);

/** The requests for environments, and what can be done with each. */
export function renderRequests(): TemplateResult {
  const { requests, reqNotice, reqFilter, reqQuery } = state;
  // The search narrows only the rows. The numbers on the filter buttons come from `passing` alone,
  // so they don't move while somebody types.
  const shown = passing(reqFilter).filter(matches);
  const filter = (id: RequestFilter) => html`
    <button type="button" class="small" aria-pressed=${id === reqFilter} @click=${() => show({ reqFilter: id })}>
      ${FILTERS[id].label} ${passing(id).length}
    </button>`;
  return html`
    <header><h2>申请记录</h2><p class="hint">${summary()}</p></header>
    <div class="filters">
      ${(Object.keys(FILTERS) as RequestFilter[]).map(filter)}
      <input type="search" aria-label="搜索申请" placeholder="搜索环境名 / 应用 / 申请号" autocomplete="off" spellcheck="false"
        .value=${reqQuery} @input=${({ target }: Event) => show({ reqQuery: (target as HTMLInputElement).value })}>
      <button type="button" class="small" @click=${whileBusy(() => load())}>刷新</button>
    </div>
    ${reqNotice ? html`<p class="notice bad" role="alert">${reqNotice}</p>` : nothing}
    ${shown.length ? table(shown) : instead(requests.length > 0)}
    <p class="hint">规则：编辑重提会回到「待审批」并保留历史（管理员看到的是第 N 次提交）；已通过的申请不能改单——环境已创建，需要调整请新建申请；废弃后为终态，只能复制为新申请。</p>`;
}

function summary(): string {
  // With 2 pending, none approved and 1 rejected this gives 「2 张待审批 · 1 张未通过」; groups at zero are
  // dropped. The filter chosen and the search have no influence.
  const parts = (['pending', 'approved', 'closed'] as const)
    .map((id) => ({ count: passing(id).length, label: FILTERS[id].label }))
    .filter(({ count }) => count > 0)
    .map(({ count, label }) => `${count} 张${label}`);
  const again = '被驳回的申请可修改后重提，不需要重新填一遍。';
  return parts.length ? `${parts.join(' · ')}。${again}` : `审批通过后环境会出现在「我的环境」里；${again}`;
}

function matches({ name, appName, appId, id, reason }: EnvRequest): boolean {
  // An empty search is contained in any text, so it keeps every request with an id. Fields that
  // are absent simply don't match.
  const wanted = state.reqQuery.trim().toLowerCase();
  return [name, appName, appId, id, reason].some((text) => text?.toLowerCase().includes(wanted));
}

/**
 * Takes only the two fields that the controls of this list own; changing `state` without the
 * redraw would leave the old rows standing.
 */
function show(change: Partial<Pick<typeof state, 'reqFilter' | 'reqQuery'>>): void {
  Object.assign(state, change);
  redraw();
}

/**
 * Keyed by id, so a row's elements stay with its request when the filter or the order changes. The
 * table has eight columns, and the details in `requestRows` span them as 1 + 7, so another column
 * means a change there too.
 */
function table(shown: EnvRequest[]): TemplateResult {
  const titles = ['申请（环境名）', '应用 / 类型', '规格', '状态'];
  return html`
    <div class="data-table requests">
      <div class="frame"><table aria-label="申请记录">
        <thead><tr><th><span class="unseen">详情</span></th>${titles.map((title) => html`<th>${title}</th>`)}
          <th class="if-wide">提交时间</th><th class="if-wide">审批人 / 时间</th><th class="actions">操作</th></tr></thead>
        ${repeat(shown, ({ id }) => id, requestRows)}
      </table></div>
    </div>`;
}

function instead(hasSome: boolean): TemplateResult {
  // The order matters: an empty list says nothing before it was read. Only when reading is over
  // and has worked can it mean that nothing matches or that nothing was ever asked for.
  if (isWaiting()) return pageState({ state: 'loading' });
  if (!state.requestsReady) return pageState({ state: 'failed', text: '申请记录暂不可用', act: () => load() });
  if (hasSome) return pageState({ state: 'empty', text: '没有匹配的申请', more: '换个状态筛选或清空搜索词再试。' });
  return html`
    <div class="empty card">
      <h3>还没有申请记录</h3>
      <p>为应用申请算力后，申请单会出现在这里：能看到待审批、已通过、已驳回与审批人。</p>
      ${askButton()}
    </div>`;
}
