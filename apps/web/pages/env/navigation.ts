import { type EnvView, redraw, state } from './state.ts';

const VIEWS: readonly string[] = ['envs', 'requests', 'usage'] satisfies EnvView[];

export function viewFromHash(hash: string): EnvView {
  const view = hash.slice(1).toLowerCase();
  return VIEWS.includes(view) ? (view as EnvView) : 'envs';
}

/** Shows a part of the page, and notes it in the address. */
export function setView(view: EnvView): void {
  if (view === state.view) return;
  state.view = view;
  const { pathname, search } = location;
  history.pushState(null, '', view === 'envs' ? pathname + search : `#${view}`);
  redraw();
}

/** Follows the address, now and when somebody goes back. */
export function followAddress(): void {
  const follow = () => {
    state.view = viewFromHash(location.hash);
    redraw();
  };
  addEventListener('hashchange', follow);
  follow();
}
