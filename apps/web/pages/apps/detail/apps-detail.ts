/*
 * Opens the drawer with an app's details and gathers the exports of the modules behind its tabs.
 * One mutable `detail` record is shared by the tabs and the loaders: they write to it and call its
 * `redraw`, and the drawer builds the current tab from it again. The application form is held
 * here, outside the tabs, so that it survives redraws and changes of tab. The loaders start only
 * once the drawer exists.
 */
import { html } from 'lit';
import { deepFreeze } from '#common/text';
import type { AppListItem } from '#contracts/apps';
import { type Layer, statusTag, tabs } from '#kit';
import { displayName } from '../../cards/app-words.ts';
import { appDrawer } from '../app-drawer.ts';
import { applicationForm } from './application.ts';
import { environmentsTab, loadEnvironments } from './environments.ts';
import { grantedTab } from './granted.ts';
import { loadKey } from './key-data.ts';
import { keysTab } from './keys.ts';
import { overviewTab } from './overview.ts';
import type { Detail, DetailOptions, DetailTab, Named } from './records.ts';
import { loadVersions, versionsTab } from './versions.ts';

export { scopeTextCn } from '../data-scopes.ts';
export { fmtTime } from '../formats.ts';
export { fmtBytes } from './bytes.ts';
export { ENV_RUN_TEXT, ENV_TYPE_TEXT } from './environments.ts';
export { KEY_STATUS_TEXT, keyFingerprint } from './key-data.ts';
export { declaredScopeRows, scopeRowLabel } from './scopes.ts';
export { VERSION_STATUS_TEXT, versionConclusion } from './versions.ts';

export const DETAIL_TABS: readonly { readonly id: DetailTab; readonly label: string }[] = deepFreeze([
  { id: 'overview', label: '概览' },
  { id: 'versions', label: '版本' },
  { id: 'keys', label: 'KEY' },
  { id: 'data', label: '数据授权' },
  { id: 'env', label: '环境' },
]);

/** How far an app has come, seen from its versions. */
export const APP_DETAIL_STATE: Named = deepFreeze({
  draft: { text: '未纳管', tone: 'plain' },
  adopted: { text: '草稿·可发布', tone: 'plain' },
  submitted: { text: '待审核', tone: 'warn' },
  review: { text: '待审核', tone: 'warn' },
  published: { text: '已上架', tone: 'ok' },
  returned: { text: '被驳回', tone: 'bad' },
  offline: { text: '已下架', tone: 'plain' },
  unknown: { text: '状态未知', tone: 'plain' },
});

/** Shows one app's versions, data key and environments. Everything is read at once, whichever tab is looked at. */
export function openAppDetail(app: AppListItem | undefined, options: DetailOptions = {}): void {
  if (!app) return;
  const detail: Detail = { ...detailOf(app, options), redraw: () => shown?.update() };
  // A state without an entry is shown by its own word in a plain tone.
  const state = APP_DETAIL_STATE[detail.state] ?? { text: detail.state, tone: 'plain' };
  let application: ReturnType<typeof applicationForm> | undefined;
  const apply = (open: boolean) => {
    detail.applying = open;
    // The form is built on the first opening and then kept, so cancelling and opening again brings
    // back what was written. Only the last callback, called after a successful request, clears it.
    if (open)
      application ??= applicationForm(
        detail,
        () => apply(false),
        () => (application = undefined),
      );
    // The redraw has to come before the focus, since the form's element is put into the drawer by
    // it.
    detail.redraw();
    if (open) application?.focus('purpose');
  };
  const show = (tab: DetailTab) => {
    detail.tab = tab;
    detail.redraw();
  };
  // Functions rather than finished contents, so that only the tab being looked at is built, and
  // from the present `detail` at each redraw.
  const contents: Record<DetailTab, () => unknown> = {
    overview: () => overviewTab(detail, state),
    versions: () => versionsTab(detail),
    keys: () => keysTab(detail, application?.element, () => apply(true)),
    data: () =>
      grantedTab(detail, () => {
        // The button that was clicked goes away with its tab, so the focus is moved to the tab now
        // selected.
        show('keys');
        shown?.element.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
      }),
    env: () => environmentsTab(detail, () => shown?.close()),
  };
  // Declared apart from its assignment: a callback that runs while the drawer is still being made
  // finds undefined, which `?.` skips. As a single `const` it would throw there.
  let shown: Layer | undefined;
  shown = appDrawer({
    name: '应用详情',
    leave: '关闭详情',
    title: () => displayName(app),
    state: () => statusTag(state.tone, state.text),
    about: () => html`<code>${detail.appId}</code> · ${app.type || 'web'}`,
    content: () => html`${tabs('应用详情', DETAIL_TABS, detail.tab, show)}
      <div role="tabpanel">${contents[detail.tab]()}</div>`,
    back() {
      // Read before `apply(false)` resets it, so that the result tells whether there was a form to
      // close.
      const { applying } = detail;
      if (applying) apply(false);
      return applying;
    },
  });
  // Not awaited: each loader fills its own part of `detail`, with its own loading and error state,
  // so a slow one doesn't hold up the others.
  for (const load of [loadVersions, loadKey, loadEnvironments]) void load(detail);
}

/**
 * The options are spread first, so the fields below win over them. A known market state goes
 * before the guess from `adopted`, and all three parts start out as loading.
 */
function detailOf(app: AppListItem, options: DetailOptions): Omit<Detail, 'redraw'> {
  const { status } = options;
  return {
    ...options,
    app,
    appId: app.appId,
    state: status?.state || (app.adopted ? 'adopted' : 'draft'),
    tab: 'overview',
    versions: { loading: true, error: '' },
    key: { loading: true, error: '' },
    environments: { loading: true, error: '' },
    applying: false,
    notice: '',
  };
}

export default { openAppDetail };
