/*
 * Draws the dock's row of tabs, each with a badge, and switches the panes that belong to them. A
 * click or an arrow key ends in `setTab`, which writes `dock.tab`, hides the other panes, redraws
 * the row and then tells the callback given to `initTabs`. Badges are kept here and replaced
 * through `setBadge`, whichever tab is shown.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { styleMap } from 'lit/directives/style-map.js';
import type { AppState } from '#contracts/apps';
import { mount } from '#kit';
import { appStateInfo } from '../../cards/app-status.ts';
import { $ } from '../messages/index.ts';
import { type DockTab, dock } from './dock-state.ts';

/** What a tab says of its content. `look`: the colours of an app's state, or those of nothing. */
export interface Badge {
  text: string;
  title: string;
  look?: AppState | 'empty';
}

const TABS: { id: DockTab; label: string }[] = [
  { id: 'app', label: '应用' },
  { id: 'data', label: '数据' },
  { id: 'arts', label: '本会话' },
];

const badges: Record<DockTab, Badge> = {
  app: { text: '无应用', title: '本会话还没有生成应用', look: 'empty' },
  data: { text: '无申请', title: '还没有数据服务申请', look: 'empty' },
  arts: { text: '空', title: '本会话还没有成果', look: 'empty' },
};

/**
 * Both do nothing until `initTabs` replaces them, so a badge or tab that is set earlier is stored
 * without an error.
 */
let redraw = () => {};
let shown = (_tab: DockTab) => {};

/** `entered` hears which tab is shown. */
export function initTabs(entered: (tab: DockTab) => void): void {
  const list = $('dockTabs');
  if (list) redraw = mount(list, () => TABS.map(tabHtml));
  list?.addEventListener('keydown', (event) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    // Other keys give undefined here and keep their usual effect.
    if (!step) return;
    event.preventDefault();
    const now = TABS.findIndex(({ id }) => id === dock.tab);
    // Adding the length keeps the remainder from going negative: ArrowLeft on the first of three
    // tabs gives (0 - 1 + 3) % 3 = 2, the last one.
    const next = TABS[(now + step + TABS.length) % TABS.length]!;
    setTab(next.id, { byUser: true });
    $(`dockTab-${next.id}`)?.focus();
  });
  shown = entered;
}

export function setBadge(tab: DockTab, badge: Badge): void {
  badges[tab] = badge;
  redraw();
}

export function setTab(tab: DockTab, { byUser = false } = {}): void {
  dock.tab = tab;
  if (byUser) dock.pinned = true;
  for (const { id } of TABS) {
    const pane = $(`dockPane-${id}`);
    if (pane) pane.hidden = id !== tab;
  }
  redraw();
  shown(tab);
}

function tabHtml({ id, label }: (typeof TABS)[number]): TemplateResult {
  const isShown = id === dock.tab;
  return html`<button
    type="button"
    role="tab"
    id="dockTab-${id}"
    aria-selected=${isShown}
    aria-controls="dockPane-${id}"
    tabindex=${isShown ? 0 : -1}
    @click=${() => setTab(id, { byUser: true })}
  >${label}${badgeHtml(badges[id])}</button>`;
}

function badgeHtml({ text, title, look }: Badge): TemplateResult {
  // `empty` is no state of an app, so it isn't looked up: it gets its class `st-empty` but no
  // inline colours. A badge without `look` gets neither.
  const state = look && look !== 'empty' ? appStateInfo(look) : undefined;
  const { color, borderColor, background } = state ?? {};
  const colours = state ? styleMap({ color, borderColor, background }) : nothing;
  return html`<span class="dock-badge ${look ? `st-${look}` : ''}" title=${title} style=${colours}>${text}</span>`;
}
