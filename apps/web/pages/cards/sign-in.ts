import { tellShell } from '#kit';
import { marketSignInUrl } from '../data/accounts.ts';

/**
 * Leads to the market's account page, and from there back to this view. The frame page does so for the whole window; a
 * page that stands alone goes by itself, to the market at that address or to the one behind its own server.
 */
export function signIn(view: 'apps' | 'env', market = ''): void {
  if (window.parent !== window) tellShell({ type: 'davudov:login', return: view });
  else location.href = marketSignInUrl(market, new URL(`shell.html?view=${view}`, location.href).href);
}
