/*
 * Draws the side column's groups of views as buttons that call `go`. It keeps no state: the mark
 * comes from `shown.view` at the time of drawing, so the column must be painted again after a
 * navigation.
 */
import { html, type TemplateResult } from 'lit';
import { type IconName, icon } from '#kit';
import { PAGE_ORDER, t } from '../client/index.ts';
import { go, shown } from './navigate.ts';
import { VIEWS, type View } from './views.ts';

const GROUPS: { name: string; places: [View, IconName][] }[] = [
  { name: '工作', places: [['chat', 'chat']] },
  {
    name: '资源',
    places: [
      ['apps', 'apps'],
      ['mydata', 'data'],
      ['env', 'compute'],
      ['market', 'market'],
    ],
  },
];

/** The side column's navigation, with the place marked that the user is in. */
export function navigation(): TemplateResult[] {
  return GROUPS.map(({ name, places }) => html`<p class="group">${t(name)}</p>${places.map(place)}`);
}

function place([view, drawing]: [View, IconName]): TemplateResult {
  const { title } = VIEWS[view];
  // A view missing from `PAGE_ORDER` gives -1 + 1 = 0 and gets no shortcut in its title; one at
  // index 2 shows Ctrl+3.
  const key = PAGE_ORDER.indexOf(view) + 1;
  // The catalog has no button of its own here, so `mydata` carries the mark for it.
  const current = view === shown.view || (view === 'mydata' && shown.view === 'catalog');
  return html`<button
    type="button"
    class="place quiet"
    data-view=${view}
    title=${t(key ? `${title}（Ctrl+${key}）` : title)}
    aria-current=${current ? 'page' : 'false'}
    @click=${() => go(view)}
  >
    ${icon(drawing)}<span class="cut">${t(title)}</span>
  </button>`;
}
