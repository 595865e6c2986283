import type { EnvRequest } from '#contracts/market-environments';
import { setView } from '../navigation.ts';
import { toast } from '../say.ts';
import { redraw, state } from '../state.ts';

const FLASH_MS = 2600;

/** Leads to the environment that came of a request. */
export function locateEnv({ envId }: EnvRequest): void {
  if (!envId) return;
  if (!state.vms.some((row) => row.envId === envId)) {
    toast('环境还没出现在列表里，稍后刷新再看', 'warn');
    return;
  }
  Object.assign(state, { envFilter: 'all', envQuery: '', flashEnv: envId });
  setView('envs');
  redraw();
  requestAnimationFrame(() => {
    const cards = [...document.querySelectorAll<HTMLElement>('[data-env]')]; // drawn by now
    cards.find(({ dataset }) => dataset.env === envId)?.scrollIntoView({ behavior: 'smooth', block: 'center' });
  });
  setTimeout(() => {
    if (state.flashEnv !== envId) return; // another one flashes by now
    state.flashEnv = '';
    redraw();
  }, FLASH_MS);
}
