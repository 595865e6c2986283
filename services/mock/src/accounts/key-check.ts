import { fetchJson, textOf } from '#common';
import type { DataKeyCheck } from '#contracts/accounts';

const CHECK_LIMIT_MS = 8000;

/** Asks the data service whether it accepts a key. */
export async function checkDataKey(base: string, apiKey: string): Promise<DataKeyCheck> {
  if (!base || !apiKey) return { ok: false, status: 0, reason: 'missing', message: '' };
  const { status, json, error, detail } = await fetchJson(`${base}/data/v1/grants/me`, {
    headers: { 'x-data-api-key': apiKey, accept: 'application/json' },
    timeoutMs: CHECK_LIMIT_MS,
  });
  if (error) return { ok: null, status: 0, reason: 'unreachable', message: detail };
  if (status === 200) {
    const appId = textOf(json?.data?.appId) || textOf(json?.appId) || null;
    return { ok: true, status, appId, environmentId: textOf(json?.data?.environmentId) || null };
  }
  return { ok: false, status, reason: textOf(json?.reason) || 'data_key_invalid', message: textOf(json?.message) };
}
