/*
 * Starts the catalogue page: it hands over the draw function of each part, loads the data and
 * loads them again every two minutes. Most tabs are wrapped so that they wait for the first
 * figures in the shared state. The address can set the theme, the open tab, the expanded systems
 * and a demo that opens a gap.
 */
import '../client/page.ts';
import { nothing } from 'lit';
import { pageState } from '#kit';
import { $, showPart } from '../client/index.ts';
import { closeDrawer } from './drawers/drawer.ts';
import { startGrant } from './grant/grant.ts';
import { loadAll } from './loading/load.ts';
import { notice } from './notice.ts';
import { change, state, TABS } from './state.ts';
import { openTab, tabRow } from './tab-row.ts';
import { topBar } from './top-bar.ts';
import { connectors } from './views/connectors.ts';
import { matrix, openFirstGap } from './views/matrix.ts';
import { overview } from './views/overview.ts';
import { renderSystems } from './views/systems.ts';
import { timeline } from './views/timeline.ts';

const REFRESH_MS = 120_000;
const address = new URLSearchParams(location.search);

const theme = address.get('theme');
if (theme) document.documentElement.dataset.theme = theme; // for this opening only

showPart('top', topBar);
showPart('tabRow', tabRow);
showPart('notice', notice);
showPart('tab-overview', loaded(overview));
showPart('tab-systems', loaded(renderSystems));
showPart('tab-matrix', loaded(matrix));
showPart('tab-timeline', loaded(timeline));
// Not wrapped like the other tabs, so it is drawn even before there are figures.
showPart('tab-connectors', connectors);

// Escape is left alone when something else has handled it or when it was pressed inside a dialog,
// which closes by its own rules.
document.addEventListener('keydown', ({ key, defaultPrevented, target }) => {
  const isInDialog = (target as Element).closest('dialog');
  if (key === 'Escape' && !defaultPrevented && !isInDialog && !$('drawer').hidden) closeDrawer();
});
// A hidden page skips its turn and waits for the next one.
setInterval(() => document.hidden || void loadAll(), REFRESH_MS);
void start();

async function start(): Promise<void> {
  // Not awaited yet, so that tab and expanded systems take effect while the data are loading. The
  // demo further down does wait for this load.
  const first = loadAll();
  const tab = TABS.find(({ id }) => id === address.get('tab'));
  if (tab) openTab(tab.id);
  for (const code of address.get('expand')?.split(',') ?? []) state.expanded.add(code);
  change();
  startGrant();
  await first;
  if (address.get('demo') === 'cell') openFirstGap();
}

/** Nothing says that there is nothing before an answer has come. */
function loaded(draw: () => unknown): () => unknown {
  return () => {
    if (state.stats) return draw();
    return state.notice ? nothing : pageState({ state: 'loading', text: '正在读取数据目录…' });
  };
}
