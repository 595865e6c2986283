/*
 * Starts the page: it draws, lets the address pick the view, loads once `findPlace()` is through,
 * and then refreshes silently every 30 seconds and on each return to the tab.
 */
import '../client/page.ts';
import { mount } from '#kit';
import { $ } from '../client/index.ts';
import { findPlace } from './account.ts';
import { stopDeployPolling } from './deploy/dialog.ts';
import { load } from './load.ts';
import { followAddress } from './navigation.ts';
import { renderAll } from './page.ts';
import { drawWith } from './state.ts';

const REFRESH_MS = 30_000;

// Comes before `followAddress()`, which asks for a redraw at once.
drawWith(mount($('env'), renderAll));
followAddress();
void findPlace().then(() => load());

// What somebody reads in a dialog stays as it is.
const refresh = setInterval(() => {
  if (!document.hidden && !document.querySelector('dialog[open]')) void load({ silent: true });
}, REFRESH_MS);
document.addEventListener('visibilitychange', () => {
  if (document.hidden) stopDeployPolling();
  else void load({ silent: true });
});
addEventListener('pagehide', () => {
  clearInterval(refresh);
  stopDeployPolling();
});
