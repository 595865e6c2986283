import { announce } from '../chat-state.ts';
import { loadAppStatus } from './app-list.ts';
import { initAppTab } from './app-tab.ts';
import { initDataTab } from './chat-data.ts';
import type { DockTab } from './dock-state.ts';
import { initTabs } from './dock-tabs.ts';
import { initPanel } from './panel.ts';
import { initSessionFiles, loadArts } from './session-files.ts';

/** The column beside the chat: the app that was built, the data that there is, and the files of the session. */
export function initDock(): void {
  initPanel();
  initTabs(enter);
  initDataTab();
  initSessionFiles();
  initAppTab();
}

function enter(tab: DockTab): void {
  if (tab === 'app') void loadAppStatus();
  else if (tab === 'arts') void loadArts();
  else announce('dock-tab', { tab });
}
