import { request, store } from '#kit';
import { $ } from '../messages/index.ts';
import { MOCK_BASE } from '../turns/chat-api.ts';

const OPEN_KEY = 'davudov.panel';
const WIDTH_KEY = 'davudov.sideWidth';
const WIDTH = { usual: 384, least: 320, most: 720 };
const narrow = matchMedia('(max-width: 1179px)');

/** The results dock beside the chat: open or folded, and as wide as its user left it. */
export function initDock(): void {
  applyPanel();
  narrow.addEventListener('change', applyPanel);
  for (const id of ['panelBtn', 'dockCollapse']) $(id)?.addEventListener('click', togglePanel);
  initWidth();
}

/** On a narrow window the dock lies over the chat, so there it is folded until somebody opens it. */
function isOpen(): boolean {
  const choice = store.get(OPEN_KEY);
  return choice ? choice !== 'off' : !narrow.matches;
}

function togglePanel(): void {
  store.set(OPEN_KEY, isOpen() ? 'off' : 'on');
  applyPanel();
  $(isOpen() ? 'dockCollapse' : 'panelBtn')?.focus(); // the pressed button has gone
}

function applyPanel(): void {
  const open = isOpen();
  document.body.classList.toggle('dock-folded', !open);
  for (const id of ['panelBtn', 'dockCollapse']) {
    const button = $(id);
    if (button) button.ariaExpanded = String(open);
  }
}

async function initWidth(): Promise<void> {
  const reply = await request(`${MOCK_BASE()}/auth/status`);
  const user = reply.data?.currentUser;
  const key = user ? `${WIDTH_KEY}:${user}` : WIDTH_KEY;
  let wanted = storedWidth(key) ?? storedWidth(WIDTH_KEY) ?? WIDTH.usual;
  const paint = () => document.body.style.setProperty('--dock-width', `${clamp(wanted)}px`);
  const setWidth = (width: number) => {
    wanted = clamp(width);
    paint();
  };
  paint();
  window.addEventListener('resize', paint); // the user's own width comes back when there is room again
  const splitter = $('splitter');
  splitter?.addEventListener('pointerdown', (event) => {
    event.preventDefault();
    splitter.setPointerCapture(event.pointerId);
    document.body.classList.add('resizing');
    const move = (at: PointerEvent) => setWidth(document.body.getBoundingClientRect().right - at.clientX);
    splitter.addEventListener('pointermove', move);
    const release = () => {
      splitter.removeEventListener('pointermove', move);
      document.body.classList.remove('resizing');
      store.set(key, String(wanted));
    };
    splitter.addEventListener('lostpointercapture', release, { once: true });
  });
  splitter?.addEventListener('dblclick', () => {
    setWidth(WIDTH.usual);
    store.set(key, String(wanted));
  });
}

function storedWidth(key: string): number | undefined {
  const width = Number(store.get(key));
  return width >= WIDTH.least ? width : undefined;
}

function clamp(width: number): number {
  return Math.round(Math.max(WIDTH.least, Math.min(width, WIDTH.most, innerWidth * 0.6)));
}
