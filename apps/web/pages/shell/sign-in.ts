import { withoutSlash } from '#common/text';
import { store, toast } from '#kit';
import { desktopBridge, t } from '../client/index.ts';
import { signOut } from '../data/accounts.ts';
import { gateway } from '../data/gateway.ts';
import { serviceSettings } from '../data/services.ts';
import { isEmbedded, postToHost } from './embed.ts';
import { shown } from './navigate.ts';
import { isView, type View } from './views.ts';

/** Views that a framed page may ask to come back to after a sign-in. */
const RETURNS: unknown[] = ['apps', 'env', 'mydata', 'market', 'chat'];
const PROBE_MS = 2500;

let signingIn = false;
let signingOut = false;

/** Leads the whole window to the market's account page, which comes back here on the same view. */
export async function goLogin(asked?: unknown): Promise<void> {
  if (signingIn) return;
  signingIn = true;
  const view = isView(String(asked)) && RETURNS.includes(asked) ? (asked as View) : shown.view;
  if (isEmbedded()) postToHost({ type: 'davudov:login', return: view });
  else {
    const base = await marketCenterBase();
    if (base || (await marketAnswers(base))) {
      location.href = loginUrl(base, view);
      return;
    }
    toast(t('还没有设置应用市场的地址。可以在「设置」里填写。'));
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
  const base = await marketCenterBase();
  if (!(await marketAnswers(base))) return;
  location.href = `${base}/market/user/?logout=1&return=${encodeURIComponent(shellViewUrl(shown.view))}`;
}

/** The market's back office signs in by itself: it gets an address and nothing else. */
export async function openMarketConsole(): Promise<void> {
  const services = await serviceSettings();
  if (!services.ok) return toast(t('本地服务未响应'));
  const base = withoutSlash(services.data.center.base);
  if (!base) return toast(t('还没有设置应用市场的地址。可以在「设置」里填写。'));
  const address = new URL(`${base}/market/console/`, location.href).href;
  const bridge = desktopBridge();
  if (!bridge?.openExternal) window.open(address, '_blank', 'noopener,noreferrer');
  else bridge.openExternal(address).catch((error) => console.warn('[shell] 打开应用市场后台失败', error));
}

/** Empty when no market is known: then the page server may still forward to one. */
async function marketCenterBase(): Promise<string> {
  const services = await serviceSettings();
  return services.ok ? withoutSlash(services.data.center?.base ?? '') : '';
}

function loginUrl(base: string, view: View): string {
  const callback = `${gateway()}/auth/market-callback?return=${encodeURIComponent(shellViewUrl(view))}`;
  return `${base}/market/user/?client=tarnello&redirect=${encodeURIComponent(callback)}`;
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
async function marketAnswers(base: string): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(PROBE_MS);
    const reply = await fetch(`${base}/market/user/`, { mode: 'no-cors', cache: 'no-store', signal });
    return reply.type === 'opaque' || reply.ok;
  } catch {
    return false;
  }
}
