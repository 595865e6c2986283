/*
 * Shows, opens and ends the user's developer session at the market. The session itself lives in
 * the store of developer-session, so each function here reads or changes that shared state and
 * keeps none of its own. Showing it may first sign in with the client's token, while signing in
 * with a password replaces whatever session was held.
 */
import { Refusal, textOf, withoutSlash } from '#common';
import type { PublisherSession } from '#contracts/app-work';
import type { DevSessionView } from '#contracts/apps';
import { askService } from '#contracts/ask-service';
import { developerSignIn, leaveAsDeveloper } from '#contracts/market-people';
import { marketToken } from '../accounts/market-session.ts';
import { marketBase, marketSilent } from './base.ts';
import { clearDevSession, devCookieOf, readDevSession, storeDevSession } from './developer-session.ts';
import { ensureDevSession, NO_DEV_COOKIE } from './developer-sign-in.ts';
import { MarketRefusal } from './refusal.ts';

/** The session, which is made now if the client's own sign-in allows it. */
export async function showDevSession(): Promise<DevSessionView> {
  const result = await ensureDevSession();
  if (result.ok) return devSessionView();
  const { reason, message } = result;
  // A failed sign-in is part of the view and isn't thrown. Whether the user is signed in to the
  // client tells a missing sign-in from trouble with the market.
  return { ...devSessionView(), reason, message, userLoggedIn: marketToken() !== '' };
}

export function devSessionView(): DevSessionView {
  const session = readDevSession();
  return {
    loggedIn: session !== null,
    dev: session?.dev ?? null,
    marketBase: session?.marketBase || marketBase(),
    expiresAt: session?.expiresAt ?? null,
    auto: session?.auto ?? false,
  };
}

/** Signs a developer in who has a password of their own. It is neither kept nor logged. */
export async function signInDeveloper(email: string, password: string): Promise<PublisherSession> {
  if (!email || !password) throw new Refusal('bad_credentials', '邮箱和密码必填');
  const base = marketBase();
  const headers = { accept: 'application/json' };
  const reply = await askService(base, developerSignIn, {}, { email, password }, { headers, timeoutMs: 12_000 });
  if (reply.error) throw new MarketRefusal(502, 'market_unreachable', marketSilent(base, reply));
  if (reply.status >= 400) {
    throw new Refusal('dev_login_failed', textOf(reply.json?.message) || `开发者登录失败 HTTP ${reply.status}`);
  }
  const cookie = devCookieOf(reply.headers);
  // An accepted sign-in without the cookie is useless, since later requests are recognised by it
  // alone, so it counts as a bad answer.
  if (!cookie) throw new MarketRefusal(502, 'market_bad_response', NO_DEV_COOKIE);
  const { dev, expiresAt } = reply.data ?? {};
  // Stored without `auto`, so that signing out of the client leaves this session in place.
  const session = storeDevSession({ cookie, dev, expiresAt, marketBase: base });
  return { ok: true, dev: session.dev, marketBase: base, expiresAt: session.expiresAt };
}

/** Forgets the session first, so that a market that is away keeps nobody signed in. */
export async function signOutDeveloper(): Promise<{ ok: true }> {
  const session = readDevSession();
  // The session must be read before this, as its cookie is needed below. An expired one, or one
  // from another market, reads as null: it is removed too, but no market is told.
  clearDevSession();
  if (session) {
    const base = withoutSlash(session.marketBase ?? '') || marketBase();
    const headers = { accept: 'application/json', cookie: session.cookie };
    // The reply isn't looked at, because the session is already gone here.
    await askService(base, leaveAsDeveloper, {}, null, { headers, timeoutMs: 8000 });
  }
  return { ok: true };
}
