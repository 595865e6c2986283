import path from 'node:path';
import { type DocumentStore, documentStore, isRecord, newestFirst } from '#common';
import type { DataScope, KeyKind } from '#contracts/dataauth';
import { findVaultKey, openVaultKey, type Sealed, seal, unseal } from './data/vault-key.ts';

/** A data key that the market has issued for an app. Times are ISO texts. */
interface AppKeyRecord extends Sealed {
  keyId: string;
  appId: string;
  kind?: KeyKind;
  label: string;
  /** What may be shown of the key. */
  mask: string;
  /** The data service decides; this is what it last said. A key that has expired stays `active`. */
  status: 'active' | 'revoked';
  createdAt: string;
  createdBy: string;
  expiresAt: string | null;
  revokedAt: string | null;
  revokeReason: string | null;
  dataScopes: DataScope[];
  apiScopes: string[] | null;
  capabilityScopes: string[] | null;
  revokedBy?: string;
}

/** What leaves the vault, but for a key that is asked for by name. */
export type AppKeyView = Omit<AppKeyRecord, keyof Sealed | 'kind' | 'revokedBy'> & { kind: KeyKind; vaulted: true };

export interface NewAppKey {
  keyId: string;
  appId: string;
  /** The key itself. */
  raw: string;
  /** A `system` key serves any app. */
  kind?: KeyKind;
  label?: string;
  dataScopes?: DataScope[];
  apiScopes?: string[] | null;
  capabilityScopes?: string[] | null;
  createdBy?: string;
  expiresAt?: string | null;
}

/** Keeps a key, in place of an earlier one of the same id. */
export function saveKey(dataRoot: string, key: NewAppKey): Promise<AppKeyView> {
  return vault(dataRoot).change((document) => {
    const record: AppKeyRecord = {
      keyId: key.keyId,
      appId: key.appId,
      kind: key.kind ?? 'app',
      label: key.label ?? '',
      mask: maskKey(key.raw),
      ...seal(openVaultKey(dataRoot), key.raw),
      status: 'active',
      createdAt: new Date().toISOString(),
      createdBy: key.createdBy ?? 'market',
      expiresAt: key.expiresAt ?? null,
      revokedAt: null,
      revokeReason: null,
      dataScopes: key.dataScopes ?? [],
      apiScopes: key.apiScopes ?? null,
      capabilityScopes: key.capabilityScopes ?? null,
    };
    document.keys = [...document.keys.filter(({ keyId }) => keyId !== key.keyId), record];
    return viewOf(record);
  });
}

/** The newest first. */
export function listKeys(
  dataRoot: string,
  { appId, status, kind }: { appId?: string; status?: string; kind?: string } = {},
): AppKeyView[] {
  return vault(dataRoot)
    .read()
    .keys.map(viewOf)
    .filter(
      (key) => (!appId || key.appId === appId) && (!status || key.status === status) && (!kind || key.kind === kind),
    )
    .sort(newestFirst(({ createdAt }) => createdAt));
}

export function getKey(dataRoot: string, keyId: string): AppKeyView | null {
  const record = recordOf(vault(dataRoot).read(), keyId);
  return record ? viewOf(record) : null;
}

/** The key itself; null for one that isn't here or was revoked. Throws when it can't be opened any more. */
export function revealKey(dataRoot: string, keyId: string): string | null {
  const record = recordOf(vault(dataRoot).read(), keyId);
  if (!record || record.status === 'revoked') return null;
  const vaultKey = findVaultKey(dataRoot);
  if (!vaultKey) throw new Error('the key of the vault is gone');
  return unseal(vaultKey, record);
}

export function markRevoked(
  dataRoot: string,
  keyId: string,
  { by = 'market', reason = null, at = null }: { by?: string; reason?: string | null; at?: string | null } = {},
): Promise<AppKeyView | null> {
  return vault(dataRoot).change((document) => {
    const record = recordOf(document, keyId);
    if (!record) return null;
    if (record.status !== 'revoked') {
      const revokedAt = at ?? new Date().toISOString();
      Object.assign(record, { status: 'revoked', revokedAt, revokeReason: reason, revokedBy: by });
    }
    return viewOf(record);
  });
}

/** The newest key with which an app can work now. */
export function activeKeyForApp(dataRoot: string, appId: string): AppKeyView | null {
  return listKeys(dataRoot, { appId, status: 'active' }).find((key) => key.kind !== 'dev' && !hasExpired(key)) ?? null;
}

export function hasExpired({ expiresAt }: { expiresAt: string | null }): boolean {
  return Boolean(expiresAt) && Date.parse(expiresAt!) <= Date.now();
}

interface Vault {
  keys: AppKeyRecord[];
}

function vault(dataRoot: string): DocumentStore<Vault> {
  return documentStore(path.join(dataRoot, 'appkeys.json'), vaultIn, {
    private: true,
    damaged: 'set-aside',
    onDamage: () => console.error('[market] 应用 KEY 库 appkeys.json 已损坏：按空库读取，下次写入前另存原文件'),
  });
}

function vaultIn(found: unknown = { keys: [] }): Vault | null {
  return isRecord(found) && Array.isArray(found.keys) && found.keys.every(isRecord)
    ? (found as unknown as Vault)
    : null;
}

const recordOf = (document: Vault, id: string) => document.keys.find(({ keyId }) => keyId === id);

function viewOf(record: AppKeyRecord): AppKeyView {
  const list = <T>(value: T[] | null) => (Array.isArray(value) ? value : null);
  return {
    keyId: record.keyId,
    appId: record.appId,
    kind: record.kind || 'app',
    label: record.label || '',
    mask: record.mask || '',
    status: record.status || 'active',
    createdAt: record.createdAt,
    createdBy: record.createdBy,
    expiresAt: record.expiresAt || null,
    revokedAt: record.revokedAt || null,
    revokeReason: record.revokeReason || null,
    dataScopes: list(record.dataScopes) ?? [],
    apiScopes: list(record.apiScopes),
    capabilityScopes: list(record.capabilityScopes),
    vaulted: true,
  };
}

/** Its environment and app show, and enough of the end to tell two keys apart. */
function maskKey(raw: string): string {
  return raw.length > 18 ? `${raw.slice(0, 14)}…${raw.slice(-4)}` : '****';
}
