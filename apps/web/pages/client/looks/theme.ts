import { onMessage, store, tellChildren, tellFrames } from '#kit';
import { desktopBridge } from '../bridge.ts';

/** The themes differ in the window's top bar alone; `bar` are the colours that the desktop host gives its buttons there. */
const THEMES = [
  { id: 'brand', label: '品牌浅色', bar: { color: '#007D73', symbolColor: '#FFFFFF' } },
  { id: 'brand-dark', label: '品牌深色（仅顶栏）', bar: { color: '#0A2422', symbolColor: '#E6F7F6' } },
  { id: 'classic', label: '经典深色（仅顶栏）', bar: { color: '#0E121A', symbolColor: '#E6E9EF' } },
] as const;

type ThemeId = (typeof THEMES)[number]['id'];

export interface DavudovTheme {
  THEMES: { id: ThemeId; label: string }[];
  current(): ThemeId;
  /** Applies, stores and passes on a theme; one that there is not becomes `brand`. Gives the one applied. */
  apply(id: string): ThemeId;
}

const KEY = 'davudov.theme';

export function startTheme(): DavudovTheme {
  show(current());
  window.addEventListener('storage', ({ key, newValue }) => {
    if (key === KEY && (newValue === null || isTheme(newValue))) show(newValue ?? 'brand');
  });
  onMessage('davudov:theme', ({ theme }) => {
    if (isTheme(theme)) show(theme);
  });
  return { THEMES: THEMES.map(({ id, label }) => ({ id, label })), current, apply };
}

function isTheme(id: unknown): id is ThemeId {
  return THEMES.some((theme) => theme.id === id);
}

function current(): ThemeId {
  const stored = store.get(KEY);
  return isTheme(stored) ? stored : 'brand';
}

function apply(id: string): ThemeId {
  const theme = show(id);
  store.set(KEY, theme);
  tellFrames({ type: 'davudov:theme', theme });
  return theme;
}

/** Takes over the theme of the system around this page, which needs no word of it. False for one that there is not. */
export function applyHostTheme(id: unknown): boolean {
  if (!isTheme(id)) return false;
  store.set(KEY, show(id));
  tellChildren({ type: 'davudov:theme', theme: id });
  return true;
}

/** Changes this document only: what a message brought is never passed on, so that frames don't echo each other. */
function show(id: string): ThemeId {
  const { id: theme, bar } = THEMES.find((known) => known.id === id) ?? THEMES[0];
  document.documentElement.dataset.theme = theme;
  void paintBar({ ...bar });
  window.dispatchEvent(new CustomEvent('davudov:theme', { detail: { theme } }));
  return theme;
}

/** Without a desktop host, or when it refuses, the window keeps its bar. */
async function paintBar(colors: { color: string; symbolColor: string }): Promise<void> {
  try {
    await desktopBridge()?.setTitleBar?.(colors);
  } catch {}
}

/** Fills a drop-down with the themes and lets it choose among them. */
export function wireThemeSelect(select: HTMLSelectElement | null): void {
  if (!select) return;
  select.replaceChildren(...THEMES.map(({ id, label }) => new Option(label, id)));
  select.value = current();
  select.addEventListener('change', () => apply(select.value));
}
