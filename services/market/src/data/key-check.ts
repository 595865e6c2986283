/*
 * Asks the data service whether an app's key is valid and covers the wanted data, and words the
 * result for reviewers. A declaration is first reduced to key id and scopes, then checked, and
 * `dataKeyGate` turns the result into a gate entry. Foreseen failures come back as `ok: false`
 * with a reason, while unexpected errors are thrown. `checks` is set only from a successful reply,
 * which lets callers tell a verdict from a question that got none.
 */
import { asRecord, Refusal, textOf } from '#common';
import { type KeyValidation, validateKey } from '#contracts/data-service';
import type { GateCheck } from '#contracts/market-apps';
import type { DataKeyCheck, DataKeyChecks, KeyDeclaration } from '../apps/review/data-keys.ts';
import { normalizeScopes } from '../review.ts';
import type { DataChannel } from './channel.ts';

export function createDataKeyChecks({ configured, ask }: DataChannel): DataKeyChecks {
  async function validateDataKey(appId: string, keyId: string, requestedScopes: unknown = []): Promise<DataKeyCheck> {
    if (!keyId) return refused('data_key_required', '应用清单缺少 dataKeyId（应用 KEY 只放 keyId，不放明文）');
    if (!configured) {
      const missing = '本实例未配置 MARKET_DATA_BASE / MARKET_DATA_ADMIN_TOKEN，无法校验应用 KEY';
      return refused('data_not_configured', missing);
    }
    const scopes = Array.isArray(requestedScopes) ? requestedScopes : normalizeScopes(requestedScopes);
    // Spreading `false` adds nothing: with no scopes only `appId` is sent, and no coverage is
    // asked for.
    const wanted = { appId, ...(scopes.length > 0 && { dataScopes: JSON.stringify(scopes) }) };
    try {
      const reply = await ask(validateKey, { keyId }, wanted);
      // A successful reply only means that the service answered; the key itself may still be
      // invalid.
      if (reply.ok) return verdict(reply.data);
      if (reply.status === 404) return refused('key_not_found', `数据服务没有这把 KEY：${keyId}`);
      const { reason, message } = asRecord(reply.json);
      return refused(textOf(reason) || 'key_check_failed', textOf(message) || `KEY 校验失败（HTTP ${reply.status}）`);
    } catch (error) {
      if (error instanceof Refusal) return refused(error.reason, error.message);
      throw error;
    }
  }

  const validateMetaDataKey = (meta: KeyDeclaration) =>
    validateDataKey(meta.appId, keyIdOf(meta), normalizeScopes(meta.manifest?.requestedScopes));

  // Read at each call. Only the exact value `0` switches the demand off, and without a configured
  // data service there is none.
  const requireDataKey = () => process.env.MARKET_REQUIRE_DATA_KEY !== '0' && configured;

  return {
    validateDataKey,
    validateMetaDataKey,
    requireDataKey,
    async dataKeyGateForMeta(meta) {
      // A key that is named gets checked even where none is required. Without one, the gate fails
      // only if keys are required and at least one scope is declared.
      if (keyIdOf(meta)) return dataKeyGate(await validateMetaDataKey(meta));
      const ok = !requireDataKey() || normalizeScopes(meta.manifest?.requestedScopes).length === 0;
      return gate(ok, ok ? '应用未声明数据范围（或本实例未强制），不适用' : '应用声明了数据范围，但清单没有 dataKeyId');
    },
  };
}

/** The check as a reviewer reads it. */
export function dataKeyGate({ ok, reason, message, key, coverage }: DataKeyCheck): GateCheck {
  if (ok) return gate(true, `KEY ${key?.keyId}（${key?.kind || 'app'}）有效${coverage ? '，范围覆盖' : ''}`);
  const uncovered = coverage?.uncovered ?? []; // empty where something else is wrong with the key
  const missing = uncovered.length > 0 ? `；未覆盖 ${JSON.stringify(uncovered)}` : '';
  return gate(false, (message || reason || 'KEY 不可用') + missing);
}

const gate = (ok: boolean, detail: string): GateCheck => ({
  id: 'data_key',
  name: '应用 KEY 有效且覆盖数据范围',
  ok,
  detail,
});

const keyIdOf = ({ dataKeyId, manifest }: KeyDeclaration) => textOf(dataKeyId) || textOf(asRecord(manifest).dataKeyId);

const refused = (reason: string, message: string): DataKeyCheck => ({ ok: false, reason, message });

/**
 * Anything but a literal `true` counts as invalid, so a reply without `valid` is turned down as
 * `key_invalid`.
 */
function verdict({ valid, reason, key, coverage, checks, grant }: KeyValidation): DataKeyCheck {
  const ok = valid === true;
  return {
    ok,
    reason: ok ? null : reason || 'key_invalid',
    message: ok ? null : `应用 KEY 不可用：${reason || 'invalid'}`,
    key: key ?? null,
    coverage: coverage ?? null,
    checks: checks ?? null,
    grant: grant ?? null,
  };
}
