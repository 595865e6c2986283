import { describeError, isRecord, textOf, withoutSlash } from '#common';
import { askService } from '#contracts/ask-service';
import { endSession, exchangeCode } from '#contracts/market-people';
import { readMarketSessionDoc, servicesConfig, writeMarketSessionDoc } from '#profile';
import { dropAutoSession } from '../market/developer-session.ts';
import * as variables from '../variables.ts';
import { ensureBaseKey } from './data-key.ts';
import { marketSession, marketTokenFor, marketUnreachable, marketUser } from './market-session.ts';
import { withdrawDataKey } from './process-values.ts';

const EXCHANGE_LIMIT_MS = 12_000;

export type MarketSignIn =
  | { ok: true; name: string }
  /** `kept`: another account is signed in, and stays so. */
  | { ok: false; message: string; kept?: true };

/** The market that exchanges sign-in codes. */
export function marketBase(): string {
  return withoutSlash(variables.marketBase() || servicesConfig().center.base);
}

/**
 * Turns the one-time code that the market's account page gave into a stored session, and fetches the data key. `byPage`:
 * a page may have led here, with the code of an account of its own. It never takes the place of another one.
 */
export async function signInWithCode(code: string, { byPage = false } = {}): Promise<MarketSignIn> {
  if (!code) return { ok: false, message: '缺少 code' };
  const base = marketBase();
  const center = servicesConfig().center.base || base;
  const reply = await askService(base, exchangeCode, {}, { code }, { timeoutMs: EXCHANGE_LIMIT_MS });
  if (reply.error) return { ok: false, message: marketUnreachable(base, reply.detail) };
  if (!reply.ok || !isRecord(reply.data.user))
    return { ok: false, message: textOf(reply.json?.message) || `HTTP ${reply.status}` };
  const { user, token } = reply.data;
  const other = byPage && otherAccount(user, center);
  if (other) return { ok: false, message: `现在登录的是 ${other}；要换账号，请先退出登录。`, kept: true };
  if (nameOf(readMarketSessionDoc()?.user) !== nameOf(user)) dropAutoSession(); // it would submit apps as somebody else
  try {
    writeMarketSessionDoc({ user, token: textOf(token), at: Date.now(), center });
  } catch (error) {
    return { ok: false, message: describeError(error) || '登录失败' };
  }
  await ensureBaseKey(true); // without a key the user is signed in all the same
  return { ok: true, name: textOf(user.name) || textOf(user.email) || 'Tarnello 用户' };
}

/** The name of whoever else is signed in at this market; empty when nobody is. */
function otherAccount(user: Record<string, unknown>, market: string): string {
  const session = marketSession();
  const isHere = session && (session.center ?? market) === market;
  return isHere && nameOf(session.user) !== nameOf(user) ? marketUser()!.username : '';
}

function nameOf(user: Record<string, unknown> | undefined): string {
  return textOf(user?.email) || textOf(user?.name);
}

/** Ends the session at the market as well, which would else sign the next user in as this one. Nobody waits for that. */
export function signOutOfMarket(): void {
  const base = marketBase();
  const token = base && marketTokenFor(base);
  if (token) {
    void askService(base, endSession, {}, null, { headers: { 'x-davudov-token': token }, timeoutMs: 3000 });
  }
  dropAutoSession();
  writeMarketSessionDoc(null);
  withdrawDataKey();
}

const SHELL_PAGE = /^https?:\/\/(127\.0\.0\.1|localhost)(:\d+)?\/shell\.html(\?[^#]*)?$/;

/** The client's frame page on this machine, to which a sign-in may return; empty for every other address. */
export function safeShellReturn(address: unknown): string {
  const text = textOf(address);
  const url = SHELL_PAGE.test(text) ? URL.parse(text) : null;
  const same =
    url &&
    ['127.0.0.1', 'localhost'].includes(url.hostname) &&
    url.pathname === '/shell.html' &&
    !url.username &&
    !url.password;
  return same ? url.href : '';
}

/**
 * Where the user signs in; afterwards the market's page sends the browser to `callback` with a code. Empty while no
 * market is set up.
 */
export function accountPage(callback: string): string {
  const base = marketBase();
  return base && `${base}/market/user/?client=tarnello&redirect=${encodeURIComponent(callback)}`;
}
