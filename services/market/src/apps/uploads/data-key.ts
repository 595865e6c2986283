/*
 * Settles what a version's record says of its data key. An app without a key id passes with no
 * fields, unless it asks for scopes and a key is demanded; one with a key id is put to
 * `validateDataKey`. Connectors and templates skip that check and only have their key id noted.
 */
import { Refusal, textOf } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { normalizeScopes } from '../../review.ts';
import type { DataKeyChecks } from '../review/data-keys.ts';

type DataKeyFields = Pick<VersionMeta, 'dataKeyId' | 'dataKey'>;

/** Refuses an app whose data key doesn't open what it asks for, and gives what its record says of the key. */
export async function checkDataKey(
  { validateDataKey, requireDataKey }: DataKeyChecks,
  appId: string,
  manifest: Record<string, unknown>,
  kind: string,
): Promise<DataKeyFields> {
  const keyId = textOf(manifest.dataKeyId);
  // A name that is no kind at all counts as an app here; `kindOf` refuses it before anything is
  // stored.
  const isApp = kind !== 'connector' && kind !== 'template';
  const requestedScopes = normalizeScopes(manifest.requestedScopes);
  if (!keyId) {
    if (isApp && requestedScopes.length > 0 && requireDataKey()) throw keyRequired(appId, requestedScopes);
    return {};
  }
  const check = isApp ? await validateDataKey(appId, keyId, requestedScopes) : null;
  if (check && !check.ok) {
    const { reason, message, checks, coverage } = check;
    throw new Refusal('data_key_invalid', message || '应用 KEY 校验失败', { keyId, reason, checks, coverage });
  }
  // `check` is null for connectors and templates, so their `kind`, `appId` and `scopeText` are
  // recorded as null.
  const dataKey = {
    keyId,
    kind: check?.key?.kind ?? null,
    appId: check?.key?.appId ?? null,
    checkedAt: new Date().toISOString(),
    scopeText: check?.grant?.scopeText ?? null,
  };
  return { dataKeyId: keyId, dataKey };
}

function keyRequired(appId: string, requestedScopes: unknown[]): Refusal {
  const how = '请先在市场后台「应用 KEY」签发，并把 keyId 写进 manifest.dataKeyId';
  const message = `应用声明了数据范围，但清单没有 dataKeyId：${how}`;
  return new Refusal('data_key_required', message, { appId, requestedScopes });
}
