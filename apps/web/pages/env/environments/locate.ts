/*
 * Finds the environment of a request in the loaded list and points to its card, or says that it is
 * not there yet.
 */
import type { EnvRequest } from '#contracts/market-environments';
import { pointOut } from '../../client/index.ts';
import { setView } from '../navigation.ts';
import { toast } from '../say.ts';
import { redraw, state } from '../state.ts';

/** Leads to the environment that came of a request. */
export function locateEnv({ envId }: EnvRequest): void {
  if (!envId) return;
  if (!state.vms.some((row) => row.envId === envId)) {
    toast('环境还没出现在列表里，稍后刷新再看', 'warn');
    return;
  }
  // Either filter could hide the card, and then there would be nothing to point to.
  Object.assign(state, { envFilter: 'all', envQuery: '' });
  setView('envs');
  redraw();
  requestAnimationFrame(() => {
    pointOut(`[data-env="${CSS.escape(envId)}"]`); // drawn by now
  });
}
