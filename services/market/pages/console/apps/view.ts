/*
 * Builds the page with the table of apps, its filters and the drawer for a single app. The filter
 * ties them together: entering the page reads it from the address, the tools change it and write
 * it back there, and each load sends it along. The owner is also matched here against the rows
 * that have come. A row click or the address opens the drawer, and what changes inside it reloads
 * the table and the counts in the navigation.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AdminAppRow } from '#contracts/market-admin';
import { type DataTable, dataTable, noteInAddress, orDash, pageState, readAddress, type View } from '#kit';
import { listApps } from '../../calls/admin.ts';
import { whyNot } from '../../calls/market.ts';
import { latestStatusCell, pill, typeBadge } from '../../shared/pills.ts';
import { readCatalog } from '../catalog/catalog.ts';
import { lookAround, page } from '../known.ts';
import { dayOverTime, head } from '../parts.ts';
import { offlineVersion } from '../reviews/releases.ts';
import { openUploadModal } from '../uploads/dialog.ts';
import { type AppDrawer, openAppDetailDrawer } from './drawer.ts';
import { type AppFilter, appFilterQuery, filterIn, filterTools, ownerName } from './filters.ts';

/** Every app of the market. */
export function pageApps(): View {
  // Replaced on entering the page and altered in place by the tools, so the functions below read
  // the variable each time and keep no copy.
  let filter = filterIn(new URLSearchParams());
  /** Null until they came. */
  let all: readonly AdminAppRow[] | null = null;
  // The drawer opened last. It stays here after closing, which is why its `open` is checked as
  // well.
  let shown: AppDrawer | undefined;
  const tools = filterTools((part) => {
    if (readAddress().path[0] !== 'apps') return; // left before the search was typed to its end
    Object.assign(filter, part);
    // Blanks at the ends are cut for the address and the request only. The filter keeps the text
    // as typed, so a space between two words is not taken away during typing.
    noteInAddress({ ...filter, q: filter.q.trim() });
    // Comes before the load, since a narrower filter may leave fewer pages than the one in view.
    table.toFirstPage();
    void table.load();
  });
  const open = (appId: string, tab = '', review = '') => {
    // May run only after the drawer has been returned, because it reads `opened`, which is not set
    // before.
    const changed = async () => {
      // False while this drawer is still the latest, as its tabs reload themselves. A drawer
      // opened afterwards would not learn of the change, so that one is loaded from here.
      const isLater = shown !== opened && shown?.open; // a release goes on while its drawer is closed and opened again
      // what waits for a review is counted in the navigation too
      await Promise.all([table.load(), lookAround(), isLater && shown!.load()]);
    };
    const opened = openAppDetailDrawer(appId, { tab, review, changed });
    shown = opened;
  };
  const isShown = (app: AdminAppRow) => !filter.owner || ownerName(app) === filter.owner;
  const table: DataTable<AdminAppRow> = dataTable({
    label: '应用',
    key: ({ appId }) => appId,
    async load(signal) {
      const [list] = await Promise.all([
        listApps(signal, { ...filter, q: filter.q.trim() }),
        readCatalog(signal), // without it the categories of earlier stay
      ]);
      // A text in place of rows tells the table why the load failed.
      if (!list.ok) return whyNot(list);
      // The rows are kept here as well, for the count in the heading and the choices in the tools.
      // An aborted load must not replace those of a newer one.
      if (!signal.aborted) all = list.data.apps;
      // The heading with its count lies outside the table, so the page has to be drawn again for
      // it.
      page.redraw();
      return list.data.apps;
    },
    loading: '加载应用…',
    filter: isShown,
    // Until the first load is through, the tools get an empty list of apps.
    tools: () => tools(filter, all ?? []),
    open: { label: ({ name, appId }) => `查看 ${name || appId} 应用详情`, run: ({ appId }) => open(appId) },
    // Sorting cannot empty a list, so it is blanked before asking whether any filter is set. An
    // empty reply with nothing but a sort order therefore means that there are no apps at all.
    empty: () => (appFilterQuery({ ...filter, sort: '' }) ? noMatch() : noApps()),
    unmatched: noMatch,
    columns: [
      { title: '应用', class: 'rest', cell: nameCell },
      { title: '开发者', cell: ownerCell },
      { title: '当前版本', cell: versionCell },
      { title: '状态', cell: latestStatusCell },
      { title: '分类', cell: ({ category }) => category?.name || '其他' },
      { title: '更新时间', cell: ({ updatedAt }) => dayOverTime(updatedAt) },
      { title: '操作', class: 'actions', cell: (app) => actions(app, filter, table.load) },
    ],
  });
  const count = () => {
    if (!all) return '…';
    const visible = all.filter(isShown).length;
    // With an owner chosen, 3 matching rows out of 40 read as `3 / 40`; without one it is just 40.
    return filter.owner ? `${visible} / ${all.length}` : visible;
  };
  return {
    id: 'apps',
    label: '应用管理',
    enter({ query }) {
      // Has to be set before the load below, which reads it.
      filter = filterIn(query);
      void table.load();
      // The links in the rows put `open`, `tab` and `review` into the address, and here they take
      // effect. Without `open`, no drawer is opened or reloaded.
      const appId = query.get('open');
      if (!appId) return;
      // It has waited below the log-in, and may have been refused meanwhile.
      if (shown?.open && shown.appId === appId) void shown.load();
      else open(appId, query.get('tab') ?? '', query.get('review') ?? '');
    },
    draw: () => html`
      ${head(
        '应用管理',
        `共 ${count()} 个应用 · 行点击打开右侧抽屉`,
        table.load,
        html`<button type="button" class="primary" @click=${() => openUploadModal()}>上传版本</button>`,
      )}
      ${table.element}`,
  };
}

const noMatch = () => pageState({ state: 'empty', text: '当前筛选没有匹配的应用', more: '清除筛选条件后重试' });
const noApps = () =>
  pageState({
    state: 'empty',
    text: '还没有应用',
    more: '点「上传版本」用新 appId 上传即新建，或让开发者在 /market/dev/ 发布。',
  });

const nameCell = ({ appId, name, featured, type, typeLabel, description }: AdminAppRow): TemplateResult => html`
  <div class="row">
    <b class="cut" title=${name}>${name || appId}</b> <code class="hint cut">${appId}</code>
    ${featured ? pill('recommend', '推荐') : nothing} ${typeBadge(type, typeLabel)}
  </div>
  <div class="hint cut" title=${description}>${orDash(description)}</div>`;

/**
 * An owner whose name is just the e-mail address gets one line instead of the same text twice.
 */
const ownerCell = ({ owner }: AdminAppRow) =>
  owner
    ? html`<div class="cut" title=${owner.email}>${owner.name}</div>
        ${owner.name === owner.email ? nothing : html`<div class="hint cut">${owner.email}</div>`}`
    : html`<span class="muted">平台代传</span>`;

const versionCell = ({ publishedVersion, latestVersion }: AdminAppRow): TemplateResult => html`
  ${publishedVersion ? `v${publishedVersion}` : '未上架'}
  <div class="hint">最新 ${latestVersion ? `v${latestVersion}` : '—'}</div>`;

function actions(app: AdminAppRow, filter: AppFilter, load: () => Promise<void>): TemplateResult {
  const { appId, latestStatus, latestVersion, publishedVersion } = app;
  // A named review version goes first. Otherwise the latest one counts if it is in review: 1.3.0
  // in review gives 1.3.0, while 1.3.0 already published gives an empty text and so no link.
  const review = app.reviewVersion || (latestStatus === 'review' ? latestVersion : '');
  // The current filter goes into the link too, so that the list behind the drawer stays as it was
  // narrowed.
  const link = (label: string, more: Record<string, string>) =>
    html`<a class="button small" href="#/apps${appFilterQuery(filter, { open: appId, ...more })}">${label}</a>`;
  const offline = async () => {
    // The assertion holds because the button that runs this is drawn only where there is a
    // published version.
    if (await offlineVersion(appId, publishedVersion!)) await load();
  };
  return html`
    ${link('详情', { tab: 'overview' })} ${review ? link('去审核', { tab: 'versions', review }) : nothing}
    ${publishedVersion ? html`<button type="button" class="small" @click=${offline}>下架</button>` : nothing}
    <a class="button small" href="/market/?app=${encodeURIComponent(appId)}" target="_blank" rel="noreferrer">门面</a>`;
}
