/*
 * Lets the user find a page, session or action by typing and run it with the keyboard or the
 * pointer. `query` and `index` hold what is typed and which result is marked; each change of them
 * redraws the layer. `content` then builds the entries anew, filters them and hands the flat list
 * to the key handler, so the keys act on just what is on screen.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type Layer, layer } from '#kit';
import { PAGE_ORDER, t } from '../../client/index.ts';
import { go, openSession, startNewChat } from '../navigate.ts';
import { list } from '../sessions/list-state.ts';
import { VIEWS, type View } from '../views.ts';
import { openShortcuts } from './shortcuts-dialog.ts';

interface Entry {
  label: string;
  keys?: string;
  /** What the query is looked for in; the label when not given. */
  match?: string;
  run(): void;
}

/**
 * Stays set after closing, so `open` is what tells whether the palette is showing.
 */
let palette: Layer | undefined;
let query = '';
let index = 0;

export function togglePalette(): void {
  if (palette?.open) palette.close();
  else openPalette();
}

/** Finds pages, sessions and actions by typing. */
export function openPalette(): void {
  if (palette?.open) return;
  // Each opening starts afresh, since both values outlive the layer.
  query = '';
  index = 0;
  palette = layer({ label: t('命令面板'), class: 'palette', content });
}

export function closePalette(): void {
  palette?.close();
}

function paletteEntries(): { group: string; entries: Entry[] }[] {
  const page = (view: View): Entry => {
    const label = t(VIEWS[view].title);
    // A view that is not in `PAGE_ORDER` gives -1 + 1 = 0 and so shows no keys; the first one in
    // it gives `Ctrl+1`. The view's name is part of `match`, so typing `settings` finds that page
    // in whatever language its label is.
    const place = PAGE_ORDER.indexOf(view) + 1;
    return { label, keys: place ? `Ctrl+${place}` : '', match: `${label} ${view}`, run: () => go(view) };
  };
  const session = ({ id, title }: { id: string; title: string }): Entry => ({
    label: title || t('（空会话）'),
    run: () => openSession(id),
  });
  const actions: Entry[] = [
    { label: t('新会话'), keys: 'Ctrl+N', run: startNewChat },
    { label: t('打开模型与密钥'), keys: 'Ctrl+7', run: () => go('model') },
    { label: t('打开设置'), keys: 'Ctrl+6', run: () => go('settings') },
    { label: t('语言字号调整'), run: () => go('display') },
    { label: t('切换主题'), run: cycleTheme },
    { label: t('快捷键说明'), keys: '?', run: openShortcuts },
  ];
  // An empty query is contained in every text, so all entries are listed before anything is typed.
  const wanted = query.trim().toLowerCase();
  // Rows without an id are left out, as there is nothing to open them by. A group in which nothing
  // matches goes together with its heading.
  return [
    { group: '页面', entries: (['apps', ...PAGE_ORDER] as View[]).map(page) },
    { group: '会话', entries: list.rows.filter(({ id }) => id).map(session) },
    { group: '操作', entries: actions },
  ]
    .map(({ group, entries }) => ({
      group,
      entries: entries.filter(({ label, match }) => (match ?? label).toLowerCase().includes(wanted)),
    }))
    .filter(({ entries }) => entries.length);
}

function cycleTheme(): void {
  const { THEMES, current, apply } = window.davudovTheme;
  // After the last theme comes the first: with three, (2 + 1) % 3 = 0. An unknown current theme
  // gives -1 and so also leads to the first.
  const next = THEMES[(THEMES.findIndex(({ id }) => id === current()) + 1) % THEMES.length];
  if (next) apply(next.id);
}

function content(): TemplateResult {
  const groups = paletteEntries();
  // One numbering runs through all groups: with two pages and three sessions found, the sessions
  // are 2 to 4. `all.indexOf(entry)` below relies on these being the same objects as in `groups`.
  const all = groups.flatMap(({ entries }) => entries);
  // Keeps the mark inside a list that has shrunk: index 7 with five results becomes 4, and with
  // none it becomes 0.
  index = Math.max(0, Math.min(index, all.length - 1));
  return html`
    <input
      role="combobox"
      aria-expanded="true"
      aria-controls="paletteList"
      aria-activedescendant=${all.length ? `palette-${index}` : nothing}
      aria-label=${t('搜索页面、会话或操作…')}
      placeholder=${t('搜索页面、会话或操作…')}
      autocomplete="off"
      spellcheck="false"
      @input=${(event: InputEvent) => {
        query = (event.target as HTMLInputElement).value;
        setPaletteIndex(0);
      }}
      @keydown=${(event: KeyboardEvent) => steer(event, all)}
    >
    <div id="paletteList" role="listbox" aria-label=${t('命令结果')}>
      ${groups.map(
        ({ group, entries }) => html`<p class="group">${t(group)}</p>
          ${entries.map((entry) => option(entry, all.indexOf(entry)))}`,
      )}
    </div>
    ${all.length ? nothing : html`<p class="empty">${t('没有匹配的页面、会话或操作')}</p>`}
  `;
}

/**
 * The pointer marks an option without scrolling, as the option is in sight already. Comparing with
 * `index` first avoids a redraw at every small move.
 */
function option(entry: Entry, place: number): TemplateResult {
  return html`<div
    id=${`palette-${place}`}
    class="option"
    role="option"
    aria-selected=${place === index}
    @pointermove=${() => place !== index && setPaletteIndex(place, false)}
    @click=${() => run(entry)}
  >
    <span class="cut grow">${entry.label}</span><kbd>${entry.keys ?? ''}</kbd>
  </div>`;
}

function steer(event: KeyboardEvent, all: Entry[]): void {
  // While an input method is composing, Enter and the arrows belong to it and must not run or move
  // anything here.
  if (event.isComposing) return;
  const { length } = all;
  // Adding `length` keeps the number from going below zero: of five, up from 0 is 4, and up from 3
  // is 7 % 5 = 2. Down from 4 is 5 % 5 = 0.
  const next = { ArrowDown: index + 1, ArrowUp: index - 1 + length, Home: 0, End: length - 1 }[event.key];
  if (next !== undefined && length) setPaletteIndex(next % length);
  else if (event.key === 'Enter') run(all[index]);
  else return;
  // Reached only for keys used here. Without it the arrows, Home and End would also move the
  // cursor in the input.
  event.preventDefault();
}

function setPaletteIndex(place: number, scroll = true): void {
  index = place;
  // Has to come before the lookup below, which finds the option by the `aria-selected` that this
  // draws.
  palette?.update();
  if (scroll) palette?.element.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
}

function run(entry: Entry | undefined): void {
  // Enter with no results gives no entry.
  if (!entry) return;
  // Closed first, so that a dialog opened by the entry does not meet the palette still open.
  closePalette();
  entry.run();
}
