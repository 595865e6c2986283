import { installPath, isRecord, readJson, textOf, withoutSlash } from '#common';
import { askService } from '#contracts/ask-service';
import type { Unchecked } from '#contracts/call';
import { type BaseKey, baseKey } from '#contracts/data-service';
import { activeServiceProfile } from '#profile';

// Read anew at every use: a profile that the user saves or switches holds from the next request on.
const profile = () => activeServiceProfile().profile;

export const marketBase = () => process.env.MARKET_BASE || withoutSlash(profile().center.base);
export const envBase = () => process.env.ENV_BASE || withoutSlash(profile().env.base) || 'http://127.0.0.1:8095';
export const dataBase = () => process.env.DATA_BASE || withoutSlash(profile().data.base);
export const envToken = () => (process.env.ENV_BASE && process.env.ENV_TOKEN) || profile().env.token;

export function dataKey(): string {
  const named = (process.env.DATA_API_KEY || process.env.DATA_APIKEY)?.trim() || profile().data.apiKey;
  return named || textOf(readJson(installPath('var', 'data-key.json'), {}, isRecord).key) || claimedKey();
}

/** The key that a data service gave out for nothing. It is that service's own, and no other gets to see it. */
let claimed = { base: '', key: '' };

function claimedKey(): string {
  return claimed.base === dataBase() ? claimed.key : '';
}

const CLAIM_LIMIT_MS = 6000;

/** An installation without a data key asks its data service for the read-only one. */
export async function claimDataKey(): Promise<void> {
  const base = dataBase();
  if (dataKey() || !base) return;
  const reply = await askService(withoutSlash(base), baseKey, {}, null, { timeoutMs: CLAIM_LIMIT_MS });
  const given: Unchecked<BaseKey> | undefined = reply.json?.data;
  const key = reply.ok && textOf(given?.key);
  if (!key) return;
  claimed = { base, key };
  console.log('[serve-web] 已领取环境开发 KEY（只读）');
}
