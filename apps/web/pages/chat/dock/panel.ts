import { store } from '#kit';
import { splitter } from '../../client/index.ts';
import { accountStatus } from '../../data/client/accounts.ts';
import { $ } from '../messages/index.ts';

const OPEN_KEY = 'davudov.panel';
const WIDTH_KEY = 'davudov.sideWidth';
const WIDTH = { usual: 384, least: 320, most: 720 };
/** In the client the window is wider than this page, by the column at its left. */
const FRAME_WIDTH = document.documentElement.classList.contains('embedded') ? 232 : 0;
const narrow = matchMedia(`(max-width: ${1179 - FRAME_WIDTH}px)`);

/** The results dock beside the chat: open or folded, and as wide as its user left it. */
export function initPanel(): void {
  applyPanel();
  narrow.addEventListener('change', applyPanel);
  for (const id of ['panelBtn', 'dockCollapse']) $(id)?.addEventListener('click', togglePanel);
  document.addEventListener('keydown', (event) => {
    const elsewhere = event.defaultPrevented || (event.target as Element).closest('dialog, [popover]');
    if (event.key === 'Escape' && !elsewhere) uncoverChat();
  });
  initWidth();
}

/** On a narrow window the dock lies over the chat, so there it is folded until somebody opens it. */
function isOpen(): boolean {
  const choice = store.get(OPEN_KEY);
  return choice ? choice !== 'off' : !narrow.matches;
}

/** Folds the dock where it lies over the chat. */
export function uncoverChat(): void {
  if (narrow.matches && isOpen()) togglePanel();
}

function togglePanel(): void {
  store.set(OPEN_KEY, isOpen() ? 'off' : 'on');
  applyPanel();
  $(isOpen() ? 'dockCollapse' : 'panelBtn')?.focus(); // the pressed button has gone
}

function applyPanel(): void {
  const open = isOpen();
  document.body.classList.toggle('dock-folded', !open);
  document.body.classList.toggle('dock-over', open && narrow.matches);
  for (const id of ['panelBtn', 'dockCollapse']) {
    const button = $(id);
    if (button) button.ariaExpanded = String(open);
  }
}

async function initWidth(): Promise<void> {
  const border = $('splitter');
  if (!border) return;
  const user = (await accountStatus()).data?.currentUser;
  const key = user ? `${WIDTH_KEY}:${user}` : WIDTH_KEY;
  const most = () => Math.min(WIDTH.most, Math.round(innerWidth * 0.6));
  splitter(border, {
    ...WIDTH,
    width: storedWidth(key) ?? storedWidth(WIDTH_KEY) ?? WIDTH.usual,
    most,
    room: most,
    widthAt: (x) => document.body.getBoundingClientRect().right - x,
    step: -16, // the dock is on the right
    paint: (width) => document.body.style.setProperty('--dock-width', `${width}px`),
    keep: (width) => store.set(key, String(width)),
  });
}

function storedWidth(key: string): number | undefined {
  const width = Number(store.get(key));
  return width >= WIDTH.least ? width : undefined;
}
