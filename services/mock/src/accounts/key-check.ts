/*
 * Tries a key with one request and gives three outcomes in `ok`: true when the service accepts it,
 * false when it refuses or something is missing, null when no answer came. Callers can thus tell
 * an outage from a bad key.
 */
import { textOf } from '#common';
import type { DataKeyCheck } from '#contracts/accounts';
import { askService } from '#contracts/ask-service';
import { ownGrant } from '#contracts/data-service';

const CHECK_LIMIT_MS = 8000;

/** Asks the data service whether it accepts a key. */
export async function checkDataKey(base: string, apiKey: string): Promise<DataKeyCheck> {
  if (!base || !apiKey) return { ok: false, status: 0, reason: 'missing', message: '' };
  const headers = { 'x-data-api-key': apiKey, accept: 'application/json' };
  const reply = await askService(base, ownGrant, {}, null, { headers, timeoutMs: CHECK_LIMIT_MS });
  const { status, json, error, detail, data } = reply;
  if (error) return { ok: null, status: 0, reason: 'unreachable', message: detail };
  // Acceptance rests on the status alone; absent ids become null.
  if (status === 200) {
    return { ok: true, status, appId: data?.appId || null, environmentId: data?.environmentId || null };
  }
  return { ok: false, status, reason: textOf(json?.reason) || 'data_key_invalid', message: textOf(json?.message) };
}
