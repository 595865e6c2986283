import { store } from '#kit';
import { $, goToPage } from '../client/index.ts';

/** Shared with the chat page, which sends the notifications. */
const NOTIFY = 'davudov.notify.done';

/** The theme, the way to language and text size, and whether a finished turn is told. */
export function startLooks(): void {
  window.davudovThemeSelect($<HTMLSelectElement>('themeSel'));
  const notify = $<HTMLInputElement>('notifyDone');
  notify.checked = store.get(NOTIFY) !== '0';
  notify.addEventListener('change', () => store.set(NOTIFY, notify.checked ? '1' : '0'));
  $('openDisplay').addEventListener('click', () => goToPage('display'));
}
