import { setTimeout as wait } from 'node:timers/promises';
import { type FetchResult, serial, textOf } from '#common';
import type { BaseKeyResult } from '#contracts/accounts';
import { askService } from '#contracts/ask-service';
import { type BaseKey, marketBaseKey } from '#contracts/data-service';
import { activeServiceProfile, keepDataKey, servicesConfig } from '#profile';
import * as variables from '../variables.ts';
import { marketToken, marketUnreachable } from './market-session.ts';
import { publishDataKey } from './process-values.ts';

const FETCH_LIMIT_MS = 12_000;
const POLL_PAUSE_MS = 15_000;
/** Pages give up on the status after five seconds, and would show the user as signed out. */
const STATUS_PATIENCE_MS = 3000;

let lastFetchAt = 0;

/** One change of the stored service profiles at a time. A change may wait for the network between reading and writing. */
export function changeProfiles<T>(change: () => Promise<T> | T): Promise<T> {
  return serial('service-profiles', change);
}

/**
 * Fetches the project's read-only data key with the market session and keeps it in the active profile. Without `force`
 * a key that this process has already is enough.
 */
export async function ensureBaseKey(force = false): Promise<BaseKeyResult> {
  const token = marketToken();
  if (!token) return { ok: false, reason: 'login_required', message: '请先登录Tarnello 账号' };
  if (!force && variables.dataKey('DATA_APIKEY')) return { ok: true, cached: true };
  const asked = destination();
  const { base } = servicesConfig().center;
  const headers = { 'x-davudov-token': token, accept: 'application/json' };
  const reply = await askService(base, marketBaseKey, {}, null, { headers, timeoutMs: FETCH_LIMIT_MS });
  if (reply.error) {
    return { ok: false, status: 0, reason: 'center_unreachable', message: marketUnreachable(base, reply.detail) };
  }
  const { data } = reply;
  const key = textOf(data?.key);
  if (!data || !key) return refusal(reply);
  return changeProfiles(() => {
    // The answer may take seconds. A key of one project must not end up with another's server.
    if (destination() !== asked) {
      return { ok: false, status: 409, reason: 'profile_changed', message: '领取期间登录或工程档案已变更，请重新领取' };
    }
    return keepKey(key, data);
  });
}

/** For a status that pages ask for every few seconds: fetches a missing key, but not at every question. */
export async function fetchMissingKey(): Promise<void> {
  if (!marketToken() || servicesConfig().data.apiKey || Date.now() - lastFetchAt <= POLL_PAUSE_MS) return;
  lastFetchAt = Date.now();
  await Promise.race([ensureBaseKey(), wait(STATUS_PATIENCE_MS, undefined, { ref: false })]);
}

let renewedAt = Number.NEGATIVE_INFINITY;

/**
 * The present key in place of `apiKey`, which the data service at `base` takes no longer; empty when there is none. The
 * market is asked for it only if it gave the old one, and not at every question while it has no other.
 */
export function renewDataKey({ base, apiKey }: { base: string; apiKey: string }): Promise<string> {
  return serial('renewed-data-key', async () => {
    const { profile } = activeServiceProfile();
    const isMarkets = profile.data.keyFromMarket !== false && profile.data.apiKey === apiKey;
    if (isMarkets && servicesConfig().data.apiKey === apiKey && performance.now() - renewedAt > POLL_PAUSE_MS) {
      renewedAt = performance.now();
      await ensureBaseKey(true);
    }
    const { data } = servicesConfig();
    return data.base === base && data.apiKey !== apiKey ? data.apiKey : '';
  });
}

/** Who asks, and the project that the key is for. */
function destination(): string {
  const { profile, center, data } = servicesConfig();
  return JSON.stringify([marketToken(), profile, center.base, data.base]);
}

function refusal({ status, json }: Pick<FetchResult, 'status' | 'json'>): BaseKeyResult {
  return {
    ok: false,
    status,
    reason: textOf(json?.error) || textOf(json?.reason) || 'base_key_failed',
    message: textOf(json?.message) || `HTTP ${status}`,
  };
}

function keepKey(key: string, answer: BaseKey): BaseKeyResult {
  const { data } = servicesConfig();
  publishDataKey(key, data.base);
  const answered = textOf(answer.environmentId);
  try {
    keepDataKey(key, answered);
  } catch {
    // The key serves this process; the next start fetches it again.
  }
  lastFetchAt = Date.now();
  return {
    ok: true,
    keyId: textOf(answer.keyId) || null,
    environmentId: answered || null,
    dataBase: data.base,
    kind: textOf(answer.kind) || 'dev',
  };
}
