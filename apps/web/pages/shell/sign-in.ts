import { store, toast } from '#kit';
import { NO_MARKET } from '../cards/not-set-up.ts';
import { $, openOutside, t } from '../client/index.ts';
import { marketSignInUrl, signOut } from '../data/client/accounts.ts';
import { marketRoot, serviceSettings } from '../data/client/services.ts';
import { isEmbedded, postToHost } from './embed.ts';
import { shown } from './navigate.ts';
import { isView, type View } from './views.ts';

/** Views that a framed page may ask to come back to after a sign-in. */
const RETURNS: unknown[] = ['apps', 'env', 'mydata', 'market', 'chat'];
/** How long the account page may take to answer: whoever wants to sign in waits longer than who has just left. */
const PROBE_MS = { in: 8000, out: 2500 };
/** After that a new click counts: the browser may have given up, or brought this page back as it was. */
const LEAVING_MS = 3000;

let signingIn = false;
let signingOut = false;

/**
 * Leads the whole window to the market's account page, which comes back here on the same view. Nobody is led to a page
 * that isn't there: a desktop window has no way back from it.
 */
export async function goLogin(asked?: unknown): Promise<void> {
  if (signingIn) return;
  signingIn = true;
  const view = isView(String(asked)) && RETURNS.includes(asked) ? (asked as View) : shown.view;
  if (isEmbedded()) postToHost({ type: 'davudov:login', return: view });
  else {
    $('frameLoading').hidden = false;
    const services = await serviceSettings();
    const base = baseOf(services);
    const answers = await marketAnswers(base, PROBE_MS.in);
    $('frameLoading').hidden = true;
    if (answers) {
      location.href = marketSignInUrl(base, shellViewUrl(view));
      setTimeout(() => (signingIn = false), LEAVING_MS);
      return;
    }
    if (!services.ok) toast(t('本地服务未响应'));
    else toast(t(base ? '应用市场现在连不上，稍后再试。' : NO_MARKET));
  }
  signingIn = false;
}

/** Leaves the user in the client, signed out; `done` shows it before the market's own session is ended as well. */
export async function logoutToAccountless(done: () => Promise<void>): Promise<void> {
  if (signingOut) return;
  signingOut = true;
  await signOut(); // the client signs out even when the gateway doesn't answer
  store.remove('davudov.token');
  store.remove('davudov.username');
  await done();
  signingOut = false;
  const base = baseOf(await serviceSettings());
  if (!(await marketAnswers(base, PROBE_MS.out))) return;
  location.href = `${base}/market/user/?logout=1&return=${encodeURIComponent(shellViewUrl(shown.view))}`;
}

/** The market's back office signs in by itself: it gets an address and nothing else. */
export async function openMarketConsole(): Promise<void> {
  const services = await serviceSettings();
  if (!services.ok) return toast(t('本地服务未响应'));
  const base = baseOf(services);
  if (!base) return toast(t(NO_MARKET));
  openOutside(new URL(`${base}/market/console/`, location.href).href);
}

/** Empty when no market is known: then the page server may still forward to one. */
function baseOf(services: Awaited<ReturnType<typeof serviceSettings>>): string {
  return services.ok ? marketRoot(services.data.center?.base) : '';
}

/** This page on a view, for the way back. */
function shellViewUrl(view: View): string {
  const address = new URL(location.href);
  address.searchParams.delete('t');
  address.searchParams.set('view', view);
  address.hash = '';
  return address.href;
}

/** Whether the account page is there; of another origin's answer nothing can be read but that it came. */
async function marketAnswers(base: string, patienceMs: number): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(patienceMs);
    const reply = await fetch(`${base}/market/user/`, { mode: 'no-cors', cache: 'no-store', signal });
    return reply.type === 'opaque' || reply.ok;
  } catch {
    return false;
  }
}
