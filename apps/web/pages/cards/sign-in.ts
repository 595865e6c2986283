import { tellShell, toast } from '#kit';
import { marketSignInUrl } from '../data/client/accounts.ts';
import { NO_MARKET } from './not-set-up.ts';

/**
 * Leads to the account page of the market at that address, and from there back to this view. The frame page does so for
 * the whole window; a page that stands alone goes by itself.
 */
export function signIn(view: 'apps' | 'env', market: string): void {
  if (window.parent !== window) tellShell({ type: 'davudov:login', return: view });
  else if (market) location.href = marketSignInUrl(market, new URL(`shell.html?view=${view}`, location.href).href);
  else toast(NO_MARKET);
}
