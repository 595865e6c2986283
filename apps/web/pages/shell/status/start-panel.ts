import { $ } from '../../client/index.ts';

const PATIENCE_MS = 3000;

let timer = 0;

/** Covers the content frame until the local service has answered for the first time. */
export function bindStartPanel(actions: { retry(): void; settings(): void }): void {
  timer = window.setTimeout(() => showFailed(true), PATIENCE_MS);
  $('startRetry').addEventListener('click', () => {
    showFailed(false);
    actions.retry();
  });
  $('startSettings').addEventListener('click', () => {
    hideStartPanel();
    actions.settings();
  });
}

/** For good: later failures show in the lights alone. */
export function hideStartPanel(): void {
  clearTimeout(timer);
  $('startPanel').hidden = true;
}

export function showFailed(failed: boolean): void {
  $('startWaiting').hidden = failed;
  $('startFailed').hidden = !failed;
}
