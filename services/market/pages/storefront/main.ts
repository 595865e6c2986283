// The market's public front: what apps there are, what they do, and the way to each.
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { PublicApp } from '#contracts/market-apps';
import { consoleBar, failureText, mount, pageState } from '#kit';
import { loadHealth, loadStore } from '../calls/apps.ts';
import { chipsOf, matching, publishedIn, type Sort, type Store, storeIn } from './apps.ts';
import { card, smallCard } from './cards.ts';
import { openApp } from './detail.ts';

/**
 * The first entry has to match the starting value of `state.sort`: the select isn't told which
 * option is chosen, so the browser shows the first.
 */
const SORTS: [Sort, string][] = [
  ['recent', '最近上架'],
  ['name', '名称'],
  ['downloads', '下载最多'],
];

/**
 * Read once at load: `embed=1` switches the page to its embedded look, and `app` names an app to
 * open at the start.
 */
const address = new URL(location.href);
/**
 * What `render` draws from. Lit doesn't watch this object, so each write needs a `redraw`, either
 * through `change` or by hand.
 */
const state = {
  /** Null until it came. */
  store: null as Store | null,
  fault: '',
  environment: { badge: '环境加载中…', foot: '环境加载中…' },
  search: '',
  category: 'all',
  sort: 'recent' as Sort,
  announcementClosed: false,
};

// Within the client, its own bar and title stand around the page.
document.documentElement.classList.toggle('embedded', address.searchParams.get('embed') === '1');
/**
 * Must come before `boot`, which reaches `redraw` synchronously through `readStore` and `change`.
 */
const redraw = mount(document.body, render);
void boot();

async function boot(): Promise<void> {
  // Not awaited, so a slow health check doesn't hold up the list of apps.
  void readHealth();
  await readStore();
  // The list has to be there first, since the id from the address is checked against it. An
  // unknown id, a missing one or a failed load opens nothing.
  const wanted = address.searchParams.get('app');
  if (state.store?.apps.some(({ appId }) => appId === wanted)) await openApp(wanted!);
}

async function readHealth(): Promise<void> {
  const { data } = await loadHealth();
  // A reply that names no environment is shown as `dev`; without a reply this value goes unused
  // and the failure texts are shown.
  const environment = data?.environmentId || 'dev';
  state.environment = data
    ? { badge: `环境 ${environment}`, foot: `环境 ${environment} · 服务健康` }
    : { badge: '健康检查失败', foot: '服务健康状态未知' };
  redraw();
}

async function readStore(): Promise<void> {
  // Clearing the fault first brings back the loading state when the user tries again; otherwise
  // the old failure would stay until the new reply.
  change({ fault: '' });
  const reply = await loadStore();
  if (reply.ok) state.store = storeIn(reply.data);
  else state.fault = `应用清单加载失败：${failureText(reply, '应用市场没有应答', '应用市场不可达')}`;
  redraw();
}

/**
 * Merges shallowly: a nested value such as `environment` is replaced as a whole.
 */
function change(to: Partial<typeof state>): void {
  Object.assign(state, to);
  redraw();
}

function render(): TemplateResult {
  const { store, environment } = state;
  // Stays undefined until the store has come, so the bar shows a dash rather than a zero that
  // would read as a real count.
  const versions = store?.apps.reduce((sum, app) => sum + publishedIn(app).length, 0);
  return html`
    ${consoleBar({
      title: 'Tarnello 应用市场',
      environment: environment.badge,
      more: html`
        <span><b>${store?.apps.length ?? '—'}</b> 已上架应用</span>
        <span><b>${versions ?? '—'}</b> 已发布版本</span>
        <a href="/market/dev/">开发者入口 →</a>`,
    })}
    <main class="store">
      ${toolbar()}
      ${store ? announcement(store) : nothing}
      ${store ? shelves(store) : state.fault ? pageState({ state: 'failed', text: state.fault, act: readStore }) : pageState({ state: 'loading' })}
    </main>
    <footer class="hint">${environment.foot}</footer>
  `;
}

function toolbar(): TemplateResult {
  // Each keystroke redraws the list from the apps already loaded, without a new request.
  const search = ({ target }: Event) => change({ search: (target as HTMLInputElement).value });
  const sort = ({ target }: Event) => change({ sort: (target as HTMLSelectElement).value as Sort });
  return html`
    <div class="store-tools">
      <input type="search" placeholder="搜索应用名 / appId / 说明…" aria-label="搜索应用" autocomplete="off" spellcheck="false" @input=${search}>
      <select aria-label="排序方式" @change=${sort}>
        ${SORTS.map(([id, label]) => html`<option value=${id}>${label}</option>`)}
      </select>
      <p class="hint">Web 应用点开即用；Windows / Android / HarmonyOS 应用下载安装包。</p>
    </div>`;
}

function announcement({ announcement: { text, enabled } }: Store): TemplateResult | typeof nothing {
  // Closing is remembered in `state` alone, so the announcement is back after a reload.
  if (!enabled || !text || state.announcementClosed) return nothing;
  return html`
    <div class="notice announcement" role="note">
      <p class="grow">${text}</p>
      <button type="button" class="quiet icon small" aria-label="关闭公告" @click=${() => change({ announcementClosed: true })}>✕</button>
    </div>`;
}

function shelves(store: Store): TemplateResult {
  const chips = chipsOf(store);
  // A chosen category that has no chip falls back to `all` for this drawing, so the user isn't
  // left with an empty list and no pressed chip. `state.category` keeps its value.
  const category = chips.some(({ id }) => id === state.category) ? state.category : 'all';
  const found = matching(store.apps, category, state.search, state.sort);
  return html`
    ${renderCategories(chips, category)}
    ${renderFeatured(store)}
    ${
      found.length
        ? html`<ul class="store-grid" aria-label="应用">${repeat(found, idOf, (app) => card(app, open))}</ul>`
        : pageState({
            state: 'empty',
            text:
              state.search.trim() || category !== 'all'
                ? '没有匹配的应用，换个关键词或分类试试。'
                : '这个环境还没有上架任何应用。',
          })
    }`;
}

function renderCategories(chips: ReturnType<typeof chipsOf>, chosen: string): TemplateResult {
  // `aria-pressed` is bound as an ordinary attribute, so it reads `true` or `false`; a boolean
  // binding with `?` would drop it when false.
  return html`
    <div class="chips" role="group" aria-label="应用分类">
      ${repeat(
        chips,
        ({ id }) => id,
        ({ id, name, count }) => html`
          <button type="button" aria-pressed=${id === chosen} @click=${() => change({ category: id })}>${name} <small>${count}</small></button>`,
      )}
    </div>`;
}

function renderFeatured({ apps, featuredAppIds }: Store): TemplateResult | typeof nothing {
  // The strip follows the order of the ids and skips those that have no app in the list. Search
  // and category don't affect it.
  const featured = featuredAppIds
    .map((id) => apps.find(({ appId }) => appId === id))
    .filter((app) => app !== undefined);
  if (!featured.length) return nothing;
  return html`
    <section class="featured" aria-label="推荐应用">
      <h2>推荐应用 <span class="hint">由市场管理员推荐</span></h2>
      <ul>${repeat(featured, idOf, (app) => smallCard(app, open))}</ul>
    </section>`;
}

/**
 * These two constants are set after `mount` and `boot` have been called. That works because they
 * are used only with a loaded store, which comes after an await and thus after the module has run.
 */
const idOf = ({ appId }: PublicApp) => appId;
const open = ({ appId }: PublicApp) => openApp(appId);
