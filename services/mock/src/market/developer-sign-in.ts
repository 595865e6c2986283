import { type FetchResult, textOf } from '#common';
import { askService } from '#contracts/ask-service';
import { enterAsDeveloper } from '#contracts/market-people';
import { marketToken } from '../accounts/market-session.ts';
import { marketBase, marketSilent } from './base.ts';
import { type DevSession, devCookieOf, readDevSession, storeDevSession } from './developer-session.ts';

const SIGN_IN_LIMIT_MS = 12_000;
export const NO_DEV_COOKIE = '应用中心未下发开发者会话 Cookie（qz_dev）';

export interface DevSessionFailure {
  ok: false;
  /** The HTTP status that tells a page of it. */
  status: number;
  reason: string;
  message: string;
  marketBase?: string;
  /** Where it failed, and what the market itself said when it refused, for callers with reasons of their own. */
  stage: 'signed-out' | 'unreachable' | 'refused' | 'no-cookie';
  refusal?: { error: string; message: string };
}

export type DevSessionResult =
  { ok: true; session: DevSession; reused?: true; created?: boolean; marketBase?: string } | DevSessionFailure;

let running: Promise<DevSessionResult> | null = null;

/** The session that is held, else a new one. Whoever asks while one is being made gets the same. */
export async function ensureDevSession(): Promise<DevSessionResult> {
  const session = readDevSession();
  if (session) return { ok: true, session, reused: true };
  running ??= ssoOnce().finally(() => {
    running = null;
  });
  return running;
}

/** Makes the user, who is signed in to the client, known to the market as a developer. It takes no password. */
export async function ssoOnce(): Promise<DevSessionResult> {
  const token = marketToken();
  if (!token) {
    const message = '请先在左下角登录Tarnello 账号（与应用市场同一账号），再提交发布';
    return { ok: false, stage: 'signed-out', status: 401, reason: 'need_login', message };
  }
  const base = marketBase();
  const headers = { accept: 'application/json', 'x-davudov-token': token };
  const reply = await askService(base, enterAsDeveloper, {}, null, { headers, timeoutMs: SIGN_IN_LIMIT_MS });
  if (marketToken() !== token) return ssoOnce(); // somebody signed out or in meanwhile: this answer is not theirs
  const failed = failureFor(base, reply);
  if (failed) return { ok: false, marketBase: base, ...failed };
  const { dev, expiresAt, created } = reply.data ?? {};
  const cookie = devCookieOf(reply.headers)!;
  const session = storeDevSession({ cookie, dev, expiresAt, marketBase: base, auto: true });
  return { ok: true, session, created: created === true, marketBase: base };
}

type Failure = Omit<DevSessionFailure, 'ok' | 'marketBase'>;

function failureFor(base: string, reply: FetchResult): Failure | null {
  const { status, json } = reply;
  if (reply.error) {
    return { stage: 'unreachable', status: 502, reason: 'market_unreachable', message: marketSilent(base, reply) };
  }
  if (status >= 400 || json?.ok === false) {
    const refusal = { error: textOf(json?.error) || textOf(json?.reason), message: textOf(json?.message) };
    if (status === 401) {
      const message = '客户端账号登录已过期，请重新登录客户端账号';
      return { stage: 'refused', status, reason: 'user_session_expired', message, refusal };
    }
    const message = refusal.message || `换取开发者会话失败（HTTP ${status}）`;
    return { stage: 'refused', status, reason: refusal.error || 'dev_sso_failed', message, refusal };
  }
  if (devCookieOf(reply.headers)) return null;
  return { stage: 'no-cookie', status: 502, reason: 'market_bad_response', message: NO_DEV_COOKIE };
}
