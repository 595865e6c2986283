/*
 * Draws the environment list: filters, search and a card for each match, or a placeholder while
 * there is nothing to show. Filter and search text live in the shared state; show changes them and
 * redraws, and renderCards then picks the rows anew with envMatches. The buttons of a card lead to
 * runAction, the deploy dialog or the logs, and are locked for production and for read-only
 * accounts.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import { repeat } from 'lit/directives/repeat.js';
import { ENV_TYPES } from '#contracts/environments';
import type { MyEnvRow } from '#contracts/market-environments';
import { facts, pageState, statusTag } from '#kit';
import { envStatusTag } from '#kit/environments';
import { adminBase, openAdmin } from '../account.ts';
import { openDeploy } from '../deploy/dialog.ts';
import { sizeText } from '../formats.ts';
import { openLogs } from '../logs.ts';
import { askButton } from '../requests/ask-button.ts';
import { type EnvFilter, envName, isProdEnv, redraw, state } from '../state.ts';
import { type CardAction, isUnderWay, runAction } from './actions.ts';

/** Whether a row passes the filter and the search. */
export function envMatches({ name, appName, appId, envId, appVersion, status }: MyEnvRow): boolean {
  const { envFilter, envQuery } = state;
  // Compares two yes-or-no answers, so everything that is not running belongs to stopped. A row
  // with status unknown fails the running filter and passes the stopped one.
  if (envFilter !== 'all' && (status === 'running') !== (envFilter === 'running')) return false;
  const wanted = envQuery.trim().toLowerCase();
  // An empty search matches every string, so it lets through any row with at least one of these
  // fields. A null field is skipped by the optional call.
  return [name, appName, appId, envId, appVersion].some((text) => text?.toLowerCase().includes(wanted));
}

export function renderCards(): TemplateResult {
  const { vms, listReady, notice } = state;
  // An empty list has three meanings. Once it has been read, there are no environments yet; before
  // that, a notice leaves this area blank, and without one the loading state is shown.
  if (!vms.length) {
    if (listReady) return noneYet();
    return notice.text ? html`` : pageState({ state: 'loading' });
  }
  // An empty result here means that the filters hide every row, so the page offers to clear them
  // instead of inviting a new request.
  const shown = vms.filter(envMatches);
  return html`
    ${renderEnvFilters()}
    ${
      shown.length
        ? html`<div class="env-cards">${repeat(shown, ({ envId }) => envId, card)}</div>`
        : pageState({
            state: 'empty',
            text: '没有匹配的环境',
            more: '换个筛选条件或清空搜索词再试。',
            action: '清空筛选',
            act: clearFilters,
          })
    }`;
}

function noneYet(): TemplateResult {
  return html`
    <div class="empty card">
      <h2>还没有算力环境</h2>
      <p>为你的应用申请一个算力环境：环境管理员通过后，环境会出现在这里，dev / test / staging 可直接部署；对外正式环境仍在环境管理员后台发布。</p>
      ${askButton()}
    </div>`;
}

function renderEnvFilters(): TemplateResult {
  const { vms, envFilter, envQuery } = state;
  // Counted over all rows, not the shown ones, so the numbers on the buttons stay put while the
  // user searches. With 5 rows and 3 running, they read 5, 3 and 2.
  const running = vms.filter(({ status }) => status === 'running').length;
  const filter = (id: EnvFilter, label: string, count: number) => html`
    <button type="button" class="small" aria-pressed=${id === envFilter} @click=${() => show({ envFilter: id })}>
      ${label} ${count}
    </button>`;
  return html`
    <div class="filters">
      ${filter('all', '全部', vms.length)} ${filter('running', '运行中', running)}
      ${filter('stopped', '已停止', vms.length - running)}
      <input type="search" aria-label="搜索环境" placeholder="搜索环境名 / 应用 / 环境 ID" autocomplete="off" spellcheck="false"
        .value=${envQuery} @input=${({ target }: Event) => show({ envQuery: (target as HTMLInputElement).value })}>
    </div>`;
}

/**
 * Takes one field or both and leaves the other as it is, so a new filter keeps the search text.
 */
function show(change: Partial<Pick<typeof state, 'envFilter' | 'envQuery'>>): void {
  Object.assign(state, change);
  redraw();
}

const clearFilters = () => show({ envFilter: 'all', envQuery: '' });

function card(row: MyEnvRow): TemplateResult {
  const { envId, appId, appName, appVersion, envType, status, port, snapshots } = row;
  const name = envName(row);
  // An app whose release is not in the map gives undefined, and the card then has neither a trial
  // mark nor a version warning.
  const release = appId ? state.releases.get(appId) : undefined;
  // An environment without a version is ruled out first, since a null on both sides would
  // otherwise count as a match.
  const isTrial = appVersion !== null && release?.trial.version === appVersion;
  // A missing type and one outside ENV_TYPES both read 未分类.
  const type = envType && ENV_TYPES.includes(envType) ? envType : '未分类';
  return html`
    <article class="card env-card ${isProdEnv(row) ? 'prod' : ''}"
      data-env=${envId} aria-label=${name}>
      <header>
        <h2 class="cut" title=${name}>${name}</h2>
        <div class="tags">
          <span class="tag">${type}</span>${envStatusTag(status)}${isTrial ? statusTag('warn', '体验版') : nothing}
          <code class="hint">${envId}</code>
        </div>
      </header>
      ${isProdEnv(row) ? prodNotes(row, release?.version) : nothing}
      ${facts([
        ['规格', sizeText(row)],
        ['端口', port],
        ['绑定应用', appId ? html`${appName || appId} <code class="hint">${appId}</code>` : '未绑定'],
        ['当前版本', appVersion],
        ['健康状态', healthView(row)],
        ['快照', `${snapshots} 个`],
      ])}
      <div class="actions">${cardActions(row)}</div>
    </article>`;
}

function prodNotes({ appVersion }: MyEnvRow, online: string | null | undefined): TemplateResult {
  // Warns only when both versions are known: online 1.4.2 against 1.4.1 here gives the notice,
  // while a missing one on either side gives none.
  const differs = online && appVersion && online !== appVersion;
  return html`
    <p class="hint">对外正式环境需在环境管理员后台发布</p>
    ${differs ? html`<p class="notice warn">线上版本 v${online}，当前环境跑 v${appVersion}</p>` : nothing}`;
}

/** Owners have no health check of their own: whether it runs stands for it. */
function healthView({ status }: MyEnvRow): unknown {
  // Read-only accounts see this instead of a state, even when the environment is running.
  if (!state.canWrite) return '只读';
  return status === 'running' ? statusTag('ok', '运行中') : '未运行';
}

function cardActions(row: MyEnvRow): TemplateResult {
  const isProd = isProdEnv(row);
  // One value does two jobs: a text locks the buttons and explains it as their title, and
  // undefined leaves them enabled, with ifDefined dropping the title attribute. Production is
  // checked first, so its reason is the one shown when both apply.
  const why = isProd ? 'prod 需在环境管理员后台操作' : state.canWrite ? undefined : '当前账号只读';
  const button = (action: CardAction, label: string, look = '') => html`
    <button type="button" class="small ${look}" ?disabled=${why !== undefined} title=${ifDefined(why)}
      aria-busy=${isUnderWay(action, row)} @click=${() => runAction(action, row)}>${label}</button>`;
  // Start and stop share one place, so a card offers just the one that fits its status. The logs
  // button carries no lock and stays usable for production and read-only accounts.
  return html`
    ${row.status === 'running' ? button('stop', '停止') : button('start', '启动')} ${button('restart', '重启')}
    <button type="button" class="small primary" ?disabled=${why !== undefined} title=${ifDefined(why)}
      @click=${() => openDeploy(row)}>部署</button>
    ${
      isProd && adminBase()
        ? html`<a href=${adminBase()} title="到环境管理员后台发布" @click=${openAdmin}>去后台发布 ↗</a>`
        : nothing
    }
    <button type="button" class="small" @click=${() => openLogs(row)}>日志</button>
    ${button('snapshot', '快照')} ${button('rollback', '回滚')} ${button('delete', '删除', 'danger')}`;
}
