import { describeError, newestFirst, Refusal, textOf } from '#common';
import type { AppKeyRecord } from '#contracts/app-keys';
import * as calls from '#contracts/data-service';
import type { DataScope, KeyKind, PublicKeyView } from '#contracts/dataauth';
import { type AppKeyView, listKeys, markRevoked, saveKey } from '../appkeys.ts';
import { type DataChannel, refusedByData } from './channel.ts';
import { openVaultKey } from './vault-key.ts';

/** The data service issues and revokes keys; the market keeps those that it asked for. */
export interface AppKeyIssuing {
  issueAppKey(terms: KeyTerms): Promise<IssuedAppKey>;
  /** Revokes a key where it counts first. Refused when neither side knows it. */
  revokeAppKey(keyId: string, revocation: { by: string; reason: string | null }): Promise<void>;
  /** The market's keys, and those that the data service has beside them. */
  listAppKeys(filter: KeyFilter): Promise<{ keys: AppKeyRecord[]; incomplete: boolean }>;
}

export interface KeyTerms {
  appId: string;
  kind?: KeyKind;
  label?: string;
  dataScopes: DataScope[];
  expiresAt?: unknown;
  ttlDays?: unknown;
  apiScopes?: string[] | null;
  capabilityScopes?: string[] | null;
  createdBy?: string;
}

interface IssuedAppKey {
  keyId: string;
  /** The key itself: for whoever may see it, this once. */
  raw: string;
  saved: AppKeyView;
  scopeText: string | null;
}

type KeyFilter = Partial<Record<'appId' | 'status' | 'kind', string>>;

export function createAppKeyIssuing(dataRoot: string, channel: DataChannel): AppKeyIssuing {
  const revokeAtData = (keyId: string, reason: string) => channel.ask(calls.revokeKey, { keyId }, { reason });

  async function issueAppKey(terms: KeyTerms): Promise<IssuedAppKey> {
    channel.requireConfigured();
    const { appId, kind = 'app', label = '', dataScopes, createdBy } = terms;
    const { expiresAt = null, ttlDays = null, apiScopes = null, capabilityScopes = null } = terms;
    if (!Array.isArray(dataScopes) || dataScopes.length === 0)
      throw new Refusal('dataScopes_required', 'dataScopes 必须是非空数组（数据范围是授权最小单位）');
    requireVault(dataRoot);
    const wanted = { appId, kind, label, dataScopes, expiresAt, ttlDays, apiScopes, capabilityScopes };
    const reply = await channel.ask(calls.issueKey, {}, wanted as calls.KeyTerms);
    if (!reply.ok || !textOf(reply.data.key)) throw refusedByData(reply, 'data_issue_failed', '数据服务未签发 KEY');
    const { keyId, key: raw, scopeText, record } = reply.data;
    const issued = { keyId: textOf(keyId), raw, scopeText: textOf(scopeText) || null };
    const end = record?.expiresAt || null;
    const kept = { ...issued, appId, kind, label, dataScopes, apiScopes, capabilityScopes, createdBy, expiresAt: end };
    return { ...issued, saved: await saveKey(dataRoot, kept).catch((error) => giveBack(issued.keyId, error)) };
  }

  /** A key that nobody keeps must not go on living. */
  async function giveBack(keyId: string, fault: unknown): Promise<never> {
    const revoked = await revokeAtData(keyId, 'market_vault_save_failed').then(
      ({ ok }) => ok,
      () => false,
    );
    console.error(`[market] 应用 KEY ${keyId} 未能写入 KEY 库，${revoked ? '已吊销' : '吊销也失败'}`);
    const outcome = revoked ? '已吊销该 KEY' : `该 KEY（${keyId}）未能吊销，请到数据服务吊销`;
    const message = `签发成功但写入市场 KEY 库失败，${outcome}：${describeError(fault)}`;
    throw new Refusal('vault_save_failed', message);
  }

  return {
    issueAppKey,
    async revokeAppKey(keyId, { by, reason }) {
      const reply = channel.configured ? await revokeAtData(keyId, reason || 'market_revoke') : null;
      // only the service's own word counts: behind a wrong address a page may answer, and the key would live on
      const isUnknown = reply?.status === 404 && reply.json?.reason === 'key_not_found';
      if (reply && !reply.ok && !isUnknown) throw refusedByData(reply, 'revoke_failed', '数据服务吊销失败');
      const record = await markRevoked(dataRoot, keyId, { by, reason }).catch((error) => {
        if (!reply?.ok) throw error;
        console.error(`[market] KEY ${keyId} 已在数据服务吊销，但 KEY 库未能更新：${describeError(error)}`);
        return null;
      });
      if (!reply?.ok && !record) throw new Refusal('key_not_found', 'KEY 不存在');
    },
    async listAppKeys({ status, ...filter }) {
      const found = await keysAtData(channel, filter);
      const known = new Map(listKeys(dataRoot, filter).map((key) => [key.keyId, key]));
      for (const { keyId, status, revokedAt } of found ?? []) {
        const isNews = status === 'revoked' && known.get(keyId)?.status === 'active';
        if (isNews) await noteRevoked(dataRoot, keyId, revokedAt);
      }
      const own = listKeys(dataRoot, { ...filter, status });
      const others = (found ?? []).filter((key) => !known.has(key.keyId) && (!status || key.status === status));
      const shown = others.map((key) => ({ ...key, mask: '', vaulted: false, source: 'data-service' }));
      const keys: AppKeyRecord[] = [...own, ...shown].sort(newestFirst(({ createdAt }) => String(createdAt ?? '')));
      return { keys, incomplete: found === null };
    },
  };
}

/** For a key that was revoked at the data service itself. False when the market doesn't keep it, or can't note it. */
export async function noteRevoked(dataRoot: string, keyId: string, at?: string | null): Promise<boolean> {
  try {
    return (await markRevoked(dataRoot, keyId, { by: 'data-service', at })) !== null;
  } catch (error) {
    console.error(`[market] KEY ${keyId} 已在数据服务吊销，但 KEY 库未能更新：${describeError(error)}`);
    return false;
  }
}

/** Asked before anything is issued: a new key replaces what the app was granted so far. */
function requireVault(dataRoot: string): void {
  try {
    openVaultKey(dataRoot);
  } catch (error) {
    console.error(`[market] 应用 KEY 库无法使用：${describeError(error)}`);
    throw new Refusal('vault_save_failed', '市场 KEY 库的密钥 appkey-secret 无法使用，未签发 KEY；请从备份恢复该文件');
  }
}

/** Null when it doesn't tell: the market's own keys can be managed without it. */
async function keysAtData(channel: DataChannel, filter: KeyFilter): Promise<PublicKeyView[] | null> {
  if (!channel.configured) return [];
  try {
    const { data } = await channel.ask(calls.listKeys, {}, filter);
    return data && Array.isArray(data.keys) ? data.keys : null;
  } catch (error) {
    if (error instanceof Refusal) return null;
    throw error;
  }
}
