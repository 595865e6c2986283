import { signIn } from '../cards/sign-in.ts';
import { openOutside } from '../client/index.ts';
import { askMarketDirectly } from '../data/apps/environments.ts';
import { accountStatus } from '../data/client/accounts.ts';
import { marketRoot } from '../data/client/services.ts';
import { findGateway } from '../data/gateway.ts';
import { load } from './load.ts';
import { redraw, state } from './state.ts';

const ACCOUNT_MS = 5000;

/** Where the page runs, and for whom. Until that is known it counts as the desktop client's, with nobody signed in. */
const place = { isBrowser: false, marketRoot: '', user: '' };

/** Finds out the ways to gateway and market, and who is signed in. */
export async function findPlace(): Promise<void> {
  const { mode, base, services } = await window.davudovEnv.detect();
  place.isBrowser = mode === 'web';
  // In a browser the market's pages lie on this page's own origin, whatever the server calls its way there.
  if (place.isBrowser) askMarketDirectly();
  else place.marketRoot = marketRoot(services?.center?.base);
  state.marketMissing = services !== null && !place.isBrowser && !place.marketRoot;
  findGateway(() => base);
  redraw();
  if (!place.isBrowser) await readAccount();
}

async function readAccount(): Promise<void> {
  const reply = await accountStatus({ timeoutMs: ACCOUNT_MS });
  place.user = reply.data?.currentUser?.trim() ?? '';
  redraw();
}

/** Whether somebody is signed in, as it takes to ask for an environment. Whoever isn't is led to the sign-in. */
export async function requireAccount(): Promise<boolean> {
  if (place.isBrowser || place.user) return true;
  await readAccount();
  if (place.user)
    await load({ silent: true }); // what is known so far was said to nobody
  else goEnvLogin();
  return place.user !== '';
}

export function goEnvLogin(): void {
  if (place.isBrowser) window.open('/market/user/', '_blank', 'noopener');
  else signIn('env', place.marketRoot);
}

/** Somebody who isn't signed in yet may begin, and is then led to the sign-in. */
export function mayAsk(): boolean {
  return state.canWrite !== false || !(place.isBrowser || place.user);
}

/** The back office for all environments; empty while no market is known. */
export function adminBase(): string {
  return place.isBrowser || place.marketRoot ? `${place.marketRoot}/env/admin/` : '';
}

export function openAdmin(event: Event): void {
  event.preventDefault();
  openOutside(new URL(adminBase(), location.href).href);
}
