import { tabStore, tellShell } from '#kit';
import { redrawParts } from '../client/index.ts';
import { type MyDataTab, state, TABS } from './state.ts';

const ONCE = 'davudov.mydata.tab';

export function selectTab(name: string | null, focus = false): void {
  const tab: MyDataTab = TABS.find(({ id }) => id === name)?.id ?? 'assets';
  state.tab = tab;
  for (const { id } of TABS) document.getElementById(`panel-${id}`)!.hidden = id !== tab;
  redrawParts();
  if (focus)
    document
      .querySelector<HTMLElement>(`#tabs [role=tab]:nth-child(${TABS.findIndex(({ id }) => id === tab) + 1})`)
      ?.focus();
}

/** Another page may have named one for this opening: inside the frame the address can't. */
export function initialTab(): string | null {
  const kept = tabStore.get(ONCE);
  tabStore.remove(ONCE);
  return new URLSearchParams(location.search).get('tab') ?? kept;
}

/** The frame comes back to this view. Standing alone, the apps' page has the way to the sign-in. */
export function requestLogin(): void {
  if (window.parent !== window) tellShell({ type: 'davudov:login' });
  else location.href = 'apps.html';
}
