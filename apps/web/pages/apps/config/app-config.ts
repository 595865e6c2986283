/*
 * Opens the configuration drawer of an adopted app and moves between its three views: overview,
 * application and pending request. One mutable config object holds all the state; the views and
 * loaders change it and call redraw, which updates the drawer. The drawer opens before any data is
 * there and shows a loading text until loadData has set the status.
 */
import { html } from 'lit';
import type { AppListItem } from '#contracts/apps';
import { type Layer, pageState, statusTag } from '#kit';
import { displayName } from '../../cards/app-words.ts';
import { appDrawer } from '../app-drawer.ts';
import { plainVersion } from '../formats.ts';
import { applyView } from './application.ts';
import { loadCatalog } from './catalog-picker.ts';
import { keyState } from './key-state.ts';
import { loadData } from './load.ts';
import { configView } from './overview.ts';
import { pendingView } from './pending.ts';
import type { Config, ConfigOptions, ConfigView } from './records.ts';
import { startWish } from './wish.ts';

/**
 * Thirty seconds between two looks at a pending request. A tick does nothing while the page is
 * hidden or another view is shown.
 */
const PERIOD_MS = 30_000;

/**
 * Shows an adopted app's data key against what the app declares, and lets its developer ask for one. Of a key only its
 * id comes here.
 */
export function openAppConfig(app: AppListItem | undefined, options: ConfigOptions = {}): void {
  if (!app?.adopted) return;
  // Assigned only after config exists, as the drawer's callbacks need config. Until then redraw
  // and go find undefined here and their optional calls do nothing.
  let shown: Layer | undefined;
  const config = configOf(app, options, {
    redraw: () => shown?.update(),
    go(view: ConfigView) {
      // Clears the message as well, so whoever wants to say something in the new view must call
      // say after go, not before.
      Object.assign(config, { view, withdrawing: false, message: { text: '', tone: 'plain' } });
      // Each visit to the form starts a new wish, and leaving it throws the ticks away.
      config.wish = view === 'apply' ? startWish(config) : undefined;
      if (view === 'apply') void loadCatalog(config);
      // The redraw has to come before scrolling and focusing, which look for elements of the new
      // view.
      config.redraw();
      shown?.element.querySelector('.content')?.scrollTo(0, 0);
      shown?.element.querySelector<HTMLElement>('.content h3[tabindex], h2')?.focus(); // the pressed button has gone
    },
  });
  // Somebody else decides about a request, perhaps while its developer looks at it.
  const timer = setInterval(() => document.hidden || config.view !== 'pending' || loadData(config), PERIOD_MS);
  shown = appDrawer({
    name: '应用配置',
    leave: '关闭应用配置',
    title: () => '应用配置',
    state: () => (config.status ? stateTag(config) : ''),
    about: () => aboutText(config),
    content: () => content(config),
    back: () => closeInner(config),
    // Without this the timer would outlive the drawer and go on loading for a config nobody sees.
    onClose: () => clearInterval(timer),
  });
  void loadData(config);
}

function configOf(app: AppListItem, options: ConfigOptions, acts: Pick<Config, 'redraw' | 'go'>): Config {
  return {
    ...options,
    ...acts,
    app,
    view: 'config',
    writeBack: { tried: false, notice: '' },
    withdrawing: false,
    message: { text: '', tone: 'plain' },
  };
}

function content(config: Config): unknown {
  const { status, view, wish, message } = config;
  if (!status) return pageState({ state: 'loading', text: '正在读取应用配置…' });
  return html`
    <p class="said notice ${message.tone}" role="status" ?hidden=${!message.text}>${message.text}</p>
    ${view === 'apply' && wish ? applyView(config, wish) : view === 'pending' ? pendingView(config) : configView(config, status)}`;
}

function stateTag({ status, app }: Config): unknown {
  // The assertion on status holds because the drawer's state callback asks for the tag only once a
  // status is there.
  const { tone, chip } = keyState(status!, app);
  return statusTag(tone, chip);
}

function aboutText({ app, status }: Config): string {
  const version = plainVersion(app.adopted?.version || app.manifest?.version);
  const type = app.type === 'arkts' ? 'ArkTS' : app.type || 'web';
  // With type web, version 1.2 and no environment this gives, after the name, web v1.2 · —.
  // Without a version the v is dropped too.
  return [displayName(app), `${type}${version && ` v${version}`}`, status?.envId || '—'].join(' · ');
}

/** What Escape closes before the drawer itself. */
function closeInner(config: Config): boolean {
  const { wish, withdrawing } = config;
  // Closes one thing a call, the picker before the withdrawal. False means that nothing inside was
  // open.
  if (wish?.picker.open) wish.picker.open = false;
  else if (withdrawing) config.withdrawing = false;
  else return false;
  config.redraw();
  return true;
}

export default openAppConfig;
