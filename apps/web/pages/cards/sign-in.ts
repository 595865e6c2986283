import { tellShell } from '#kit';
import { marketSignInUrl } from '../data/accounts.ts';

/** Said wherever somebody needs the market and none is set up. */
export const NO_MARKET = '还没有设置应用市场的地址。到「设置 → 工程与服务」填写「应用中心」。';

/**
 * Leads to the market's account page, and from there back to this view. The frame page does so for the whole window; a
 * page that stands alone goes by itself, to the market at that address or to the one behind its own server.
 */
export function signIn(view: 'apps' | 'env', market = ''): void {
  if (window.parent !== window) tellShell({ type: 'davudov:login', return: view });
  else location.href = marketSignInUrl(market, new URL(`shell.html?view=${view}`, location.href).href);
}
