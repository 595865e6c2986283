/*
 * Opens the drawer about one app and switches between its tabs. All tabs are made once and share
 * one `app` object, while `now` says which of them is loaded and drawn. Picking a tab notes it in
 * the address, loads it and redraws the drawer, and opening the drawer goes the same way.
 */
import { html } from 'lit';
import { noteInAddress, pageState, readAddress, tabs } from '#kit';
import { linkedDrawer, redrawDrawer } from '../linked-drawer.ts';
import { renderAppAuditTab } from './tabs/audit.ts';
import { renderAppDataTab } from './tabs/data-grants.ts';
import { renderAppEnvTab } from './tabs/environments.ts';
import { renderAppKeysTab } from './tabs/keys.ts';
import { overviewTab } from './tabs/overview.ts';
import { reviewTab } from './tabs/reviews.ts';
import type { OpenApp, Tab } from './tabs/tab.ts';
import { versionTab } from './tabs/versions.ts';

const TABS = {
  overview: { label: '概览', tab: overviewTab },
  versions: { label: '版本', tab: versionTab },
  reviews: { label: '审核', tab: reviewTab },
  keys: { label: 'KEY', tab: renderAppKeysTab },
  data: { label: '数据授权', tab: renderAppDataTab },
  env: { label: '环境', tab: renderAppEnvTab },
  audit: { label: '审计', tab: renderAppAuditTab },
};

type TabId = keyof typeof TABS;

const NAMES = Object.entries(TABS).map(([id, { label }]) => ({ id: id as TabId, label }));

/**
 * The id may come from the address, so anything that isn't a tab's own name falls back to the
 * overview, inherited names such as `toString` included.
 */
const tabNamed = (id: string): TabId => (Object.hasOwn(TABS, id) ? (id as TabId) : 'overview');

export interface AppDrawer {
  readonly appId: string;
  readonly open: boolean;
  load(): Promise<void>;
}

interface Wanted {
  tab: string;
  review: string;
  changed: OpenApp['changed'];
}

/** Everything about one app. A tab keeps what was typed in it while others are looked at. */
export function openAppDetailDrawer(appId: string, { tab, review, changed }: Wanted): AppDrawer {
  let now = tabNamed(tab);
  const app: OpenApp = {
    appId,
    name: '',
    review,
    changed,
    // A getter, because `shown` is only made further down. A tab may ask for it while loading or
    // drawing, but not while it is being made: reading `shown` that early would throw.
    get open() {
      return shown.open;
    },
  };
  const made = Object.entries(TABS).map(([id, { tab }]) => [id, tab(app)]);
  const all: Record<TabId, Tab> = Object.fromEntries(made);
  // Reads `now` at each call, so a `load` handed out earlier acts on the tab that is open by then.
  const load = () => all[now].load();
  const pick = (id: TabId) => {
    now = id;
    noteInAddress({ open: appId, tab: id, review: app.review });
    void load();
    redrawDrawer();
  };
  const body = () => {
    // A tab that throws while drawing shows a failure in its own panel. The row of tabs above
    // stays, so the others can still be reached.
    try {
      return all[now].draw();
    } catch (fault) {
      reportError(fault);
      return pageState({ state: 'failed', text: `渲染失败：${(fault as Error).message}`, act: load });
    }
  };
  const shown = linkedDrawer('open', appId, {
    wide: true,
    title: () => app.name || '应用详情',
    subtitle: appId,
    content: () => html`
      ${tabs('应用详情页签', NAMES, now, pick)}
      <div role="tabpanel" class="app-detail" aria-label=${TABS[now].label} aria-live="polite">${body()}</div>`,
    onClose() {
      // Tidies up only if the list of apps is still there and no app is open in the address. If
      // another app has taken over, `tab` and `review` are that one's and must stay.
      const { path, query } = readAddress();
      if (path[0] === 'apps' && !query.has('open')) noteInAddress({ tab: null, review: null });
    },
  });
  // Comes after `shown` exists, since loading and drawing may ask whether the drawer is open.
  pick(now);
  return {
    appId,
    load,
    get open() {
      return shown.open;
    },
  };
}
