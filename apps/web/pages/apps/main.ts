/*
 * Starts the page and keeps it current. The gateway's address comes first, then the drawing and
 * the controls, and last the data. Work elsewhere changes the shared `page` and calls `changed`;
 * the one listener set here then redraws the counts, the filter boxes and both mounted areas.
 */
import '../client/page.ts'; // before anything else: theme, language, brand, run mode
import { html, nothing } from 'lit';
import { mount, whileBusy } from '#kit';
import { $ } from '../client/index.ts';
import { findGateway } from '../data/gateway.ts';
import { type Filter, isShown, show } from './filters.ts';
import { keepUp, loadApps, loadWithUpdates } from './list.ts';
import { accountLine, loadAccount, loadPublisher, loadSession } from './publish/session.ts';
import { retrySession } from './publish/submission.ts';
import { changed, holdWhilePressed, onChange, page } from './state.ts';
import { completeTemplates, loadTemplates, startTemplates } from './templates.ts';
import { zones } from './zones.ts';

const PERIOD_MS = 20_000;
const FILTERS: Record<string, Filter> = { showHistory: 'history', showExamples: 'examples' };

void start();

async function start(): Promise<void> {
  const { base, mode } = await window.davudovEnv.detect();
  // Has to come before the first load, since the requests go to the gateway.
  findGateway(() => base);
  page.inBrowser = mode === 'web';
  const drawings = [mount($('account'), accountBar), mount($('apps'), zones)];
  onChange(() => {
    $('count').textContent = countText();
    $('workspace').textContent = `工作区：${appsFolder()}`;
    // The boxes follow the store, so a filter that other code switches on, as `loadWith` does,
    // shows here too.
    for (const [id, filter] of Object.entries(FILTERS)) $<HTMLInputElement>(id).checked = isShown(filter);
    for (const redraw of drawings) redraw();
  });
  holdWhilePressed();
  changed();
  startTemplates();
  for (const [id, filter] of Object.entries(FILTERS)) {
    $(id).addEventListener('change', ({ target }) => {
      show(filter, (target as HTMLInputElement).checked);
      void loadApps();
    });
  }
  $('reload').addEventListener('click', whileBusy(reload));
  setInterval(() => {
    keepUp();
    completeTemplates();
  }, PERIOD_MS);
  await Promise.all([loadPublisher(), loadTemplates(), loadWithUpdates()]);
}

function reload(): Promise<unknown> {
  // `loadAccount` does not redraw by itself; `loadSession` after it does, and so shows both.
  return Promise.all([loadAccount().then(loadSession), loadTemplates(), loadWithUpdates()]);
}

function countText(): string {
  if (page.fault || !page.loaded) return page.fault || '加载中…';
  const { examples, history } = page.hidden;
  // A count of 0 drops out: 12 apps with 3 examples and no history hidden read 12 个应用（已隐藏 3
  // 个模板示例）.
  const hidden = [examples && `${examples} 个模板示例`, history && `${history} 个历史应用`].filter(Boolean);
  return `${page.apps.length} 个应用${hidden.length ? `（已隐藏 ${hidden.join('、')}）` : ''}`;
}

function accountBar() {
  const { text, tone, retry } = accountLine();
  return html`<span class="tag ${tone}">${text}</span>
    ${retry ? html`<button type="button" class="small" @click=${whileBusy(retrySession)}>${retry}</button>` : nothing}`;
}

/** Written as the machine of the workspace writes it. */
function appsFolder(): string {
  // A leading slash decides the separator: `/work` gives `/work/apps`, `C:\work` gives
  // `C:\work\apps`.
  const { workspace } = page;
  return workspace.startsWith('/') ? `${workspace}/apps` : `${workspace || '—'}\\apps`;
}
