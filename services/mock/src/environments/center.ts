import { type TransferResult, textOf, transfer } from '#common';
import { ENVIRONMENT_WORK_MS, isEnvironmentWork } from '#contracts/environment-work';
import { ENV_ACTIONS } from '#contracts/market-environments';
import { servicesConfig } from '#profile';
import { marketToken } from '../accounts/market-session.ts';
import { clearDevSession } from '../market/developer-session.ts';
import { type DevSessionFailure, ensureDevSession } from '../market/developer-sign-in.ts';

/** What a page gets: the market's own words, or why there are none. */
export interface CenterReply {
  status: number;
  body: unknown;
}

const UPSTREAM_TIMEOUT_MS = 15_000;

export const ALLOWED_ACTIONS: readonly string[] = ENV_ACTIONS;

/** What the market answers with a status of 500 or more although the fault lies with the environment service. */
const ENV_SIDE_ERRORS = new Set([
  'env_unreachable',
  'env_not_configured',
  'app_backend_not_deployed',
  'app_backend_unreachable',
  'start_failed',
  'deploy_failed',
  'rollback_failed',
  'driver_unavailable',
  ...ALLOWED_ACTIONS.map((action) => `env_${action}_failed`),
]);

/**
 * Asks the market about the user's environments, which knows whose they are. Whatever has a body is a change. A session
 * that the market no longer accepts is replaced once.
 */
export async function askCenter(address: string, body?: unknown): Promise<CenterReply> {
  if (!servicesConfig().center.base) return UNREACHABLE;
  const ask = (identity: Record<string, string>) => send(address, body, identity);
  for (const isLast of [false, true]) {
    const found = await ensureDevSession();
    if (!found.ok) return withoutSession(found, ask);
    const reply = await ask({ cookie: found.session.cookie });
    if (reply.status !== 401) return judged(reply);
    clearDevSession('empty');
    if (isLast) break;
  }
  return refused(401, 'login_required', '登录状态已失效');
}

function send(address: string, body: unknown, identity: Record<string, string>): Promise<TransferResult> {
  const isLong = isEnvironmentWork(body === undefined ? 'GET' : 'POST', address.split('?')[0]!);
  return transfer(servicesConfig().center.base + address, {
    headers: {
      accept: 'application/json',
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...identity,
    },
    body: JSON.stringify(body),
    silenceMs: isLong ? ENVIRONMENT_WORK_MS.client : UPSTREAM_TIMEOUT_MS,
  });
}

function judged(reply: TransferResult): CenterReply {
  const { status, json: body } = reply;
  const isEnvSide = [body?.error, body?.reason].some((reason) => ENV_SIDE_ERRORS.has(reason));
  if (reply.error || (status >= 500 && !isEnvSide)) return UNREACHABLE;
  return body ? { status, body } : BAD_RESPONSE;
}

/** Somebody who is no developer may have rights to environments all the same; the account's own session shows them. */
async function withoutSession(
  failure: DevSessionFailure,
  ask: (identity: Record<string, string>) => Promise<TransferResult>,
): Promise<CenterReply> {
  const { stage, status, refusal } = failure;
  if (stage === 'signed-out') return refused(401, 'login_required');
  if (stage !== 'refused' || status >= 500) return UNREACHABLE;
  if (status < 400) return BAD_RESPONSE;
  if (status === 403) {
    const reply = await ask({ 'x-davudov-token': marketToken() });
    if (reply.status !== 401) return judged(reply);
  }
  return refused(status, refusal?.error, refusal?.message);
}

export function refused(status: number, reason = '', message = ''): CenterReply {
  const code = textOf(reason) || 'login_required';
  const words = message || '请先用开发者账号登录（与应用市场同一账号）';
  return { status, body: { ok: false, error: code, reason: code, message: words } };
}

const UNREACHABLE = refused(502, 'market_unreachable', '应用中心暂时不可达，请稍后重试');
const BAD_RESPONSE = refused(502, 'market_bad_response', '应用中心返回了无法识别的内容');
