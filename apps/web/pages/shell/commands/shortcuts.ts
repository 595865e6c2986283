import { commandOf } from '../../client/index.ts';
import { go, shown, startNewChat } from '../navigate.ts';
import { askDelete, askTitle } from '../sessions/dialogs.ts';
import { closePalette, togglePalette } from './palette.ts';
import { openShortcuts } from './shortcuts-dialog.ts';

export function bindShortcuts(): void {
  document.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    if (runCommandKey(event) || runPlainKey(event)) event.preventDefault();
  });
}

/** Lets the keys with Ctrl or Cmd also work while a page in the content frame has the focus. */
export function hearCommandKeys(page: Document): void {
  page.addEventListener('keydown', (event) => {
    if (!event.defaultPrevented && !event.isComposing && runCommandKey(event)) event.preventDefault();
  });
}

/** Keys with Ctrl or Cmd work everywhere, also while the palette is open. */
function runCommandKey(event: KeyboardEvent): boolean {
  const command = commandOf(event);
  if (!command) return false;
  if (command.type === 'davudov:palette') togglePalette();
  else {
    closePalette();
    if (command.type === 'davudov:goto') go(command.view);
    else startNewChat();
  }
  return true;
}

/** Keys that are letters or editing keys elsewhere: not while something is written or a dialog asks. */
function runPlainKey({ key, target }: KeyboardEvent): boolean {
  if ((target as Element).closest('input, textarea, select, [contenteditable], dialog')) return false;
  if (key === '?') openShortcuts();
  else if (key === 'F2' && shown.session) askTitle(shown.session);
  else if (key === 'Delete' && shown.session) askDelete(shown.session);
  else return false;
  return true;
}
