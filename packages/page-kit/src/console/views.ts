import { html, nothing, type TemplateResult } from 'lit';
import { countBadge } from '../blocks/tabs.ts';
import { type Address, readAddress } from './address.ts';
import { type ViewLink, wayTo } from './bar.ts';

export interface View {
  /** The address: `#/<id>`. `*` has every address that no other view has, and stands in no navigation. */
  id: string;
  label: string;
  /** Names with the same group stand together below it. */
  group?: string;
  /** How much waits there. */
  count?: () => number;
  draw: (address: Address) => unknown;
  /** Views that name the same room take turns in it: a frame that they all draw isn't loaded again. */
  room?: string;
  /** Called when somebody comes to the view, the one who has just signed in included: the time to load. */
  enter?: (address: Address) => void;
}

/** The view that the address names, else the first; the address then says so. */
export function placeIn(views: readonly (View | ViewLink)[], rewrite = (hash: string) => hash) {
  const note = (hash: string) => {
    if (hash !== location.hash) history.replaceState(history.state, '', hash);
  };
  note(rewrite(location.hash));
  const all = views.filter((view) => 'draw' in view);
  const [name] = readAddress().path;
  const named = name ? (all.find(({ id }) => id === name) ?? all.find(({ id }) => id === '*')) : undefined;
  const view = named ?? all[0];
  if (!view) return undefined;
  if (!named) note(`#/${view.id}`);
  return { view, address: readAddress() };
}

/** The names of all views, group by group. */
export function navigation(views: readonly (View | ViewLink)[], open: View | undefined): TemplateResult[] {
  const shown = views.filter((view) => !('draw' in view) || view.id !== '*');
  const groups = [...Map.groupBy(shown, ({ group = '' }) => group)];
  return groups.map(
    ([name, members]) => html`
      <div class="group">
        ${name ? html`<h2>${name}</h2>` : nothing}${members.map((view) => entry(view, view === open))}
      </div>`,
  );
}

function entry(view: View | ViewLink, now: boolean): TemplateResult {
  if ('href' in view) return wayTo(view);
  return html`<a href="#/${view.id}" aria-current=${now ? 'page' : 'false'}>${view.label}${countBadge(view.count?.())}</a>`;
}
