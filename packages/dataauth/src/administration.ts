import { asRecord, describeError, newId, Refusal, textOf } from '#common';
import type { DataGrant, DataKeyRecord, DataScope, IssuedKey, PublicKeyView, RotatedKey } from '#contracts/dataauth';
import { nodesToScopes, validateScopes } from './requested-scopes.ts';
import { findKeyById, issueKey, listGrants, listKeys, revokeKey, rotateKey, upsertGrant } from './store.ts';
import { currentEnvId } from './verify.ts';

/** Issues a key for an app, on the terms that an administrator sent. */
export async function createKey(terms: unknown, createdBy: string): Promise<IssuedKey> {
  const request = { ...readTerms(terms), ttlDays: (asRecord(terms).ttlDays || null) as number | null, createdBy };
  try {
    return await issueKey(request);
  } catch (error) {
    throw new Refusal('issue_failed', describeError(error));
  }
}

export async function endKey(keyId: string, by: string, reason: string): Promise<PublicKeyView> {
  const revoked = await revokeKey(keyId, { by, reason: reason || null });
  return revoked ?? unknownKey(keyId);
}

/** Replaces a key; the old one works on for a while. */
export async function replaceKey(keyId: string, by: string, graceHours?: number | null): Promise<RotatedKey> {
  const next = await rotateKey(keyId, { by, graceHours });
  if (next) return next;
  if (await findKeyById(keyId)) throw new Refusal('key_revoked', `KEY 已吊销，不能轮换：${keyId}`);
  return unknownKey(keyId);
}

/** Replaces what an app may touch, for the keys that it has. */
export async function createGrant(terms: unknown, createdBy: string): Promise<DataGrant> {
  const request = readTerms(terms);
  checkEnd(request.expiresAt);
  const dataScopes = request.dataScopes ?? [];
  return upsertGrant({ grantId: newId('g_', 9), ...request, dataScopes, ...begun(createdBy) });
}

/** The grants of an app that were not revoked, in whatever environment. */
export function activeGrants(appId: string): Promise<DataGrant[]> {
  return listGrants({ appId, status: 'active' });
}

/** The keys with which an app can call. */
export async function usableKeys(appId: string): Promise<DataKeyRecord[]> {
  return (await listKeys({ appId })).filter(({ status }) => status === 'active' || status === 'rotating');
}

/** Grants an app the ticked nodes of the data catalogue, and issues the key that it calls with. */
export async function grantNodes(
  appId: string,
  terms: unknown,
  createdBy: string,
): Promise<{ grant: DataGrant; key: string; keyId: string }> {
  const { nodes, envId, expiresAt } = asRecord(terms);
  if (!Array.isArray(nodes) || nodes.length === 0) throw new Refusal('bad_request', '至少要勾一个数据域节点');
  const dataScopes = nodesToScopes(nodes);
  if (dataScopes.length === 0) throw new Refusal('bad_request', '勾选的节点没有有效数据域');
  const request = { appId, envId: textOf(envId) || currentEnvId(), dataScopes, expiresAt: checkEnd(expiresAt) };
  const grantId = `g_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;
  const grant = await upsertGrant({ grantId, ...request, ...begun(createdBy) });
  const { key, keyId } = await issueKey({ ...request, createdBy });
  return { grant, key, keyId };
}

/** Ends a grant, and with it every key of the app: a grant that is gone leaves no key behind. Gives their ids. */
export async function revokeGrant(appId: string, grantId: string, by: string): Promise<string[]> {
  const grant = (await activeGrants(appId)).find((one) => one.grantId === grantId);
  if (!grant) throw new Refusal('not_found', `授权不存在或已吊销：${grantId}`);
  await upsertGrant({ ...grant, status: 'revoked', revokedAt: new Date().toISOString(), revokedBy: by });
  const keyIds = (await usableKeys(appId)).map(({ keyId }) => keyId);
  for (const keyId of keyIds) await revokeKey(keyId, { by, reason: `grant_revoked:${grantId}` });
  return keyIds;
}

interface Terms {
  appId: string;
  envId: string;
  dataScopes: DataScope[] | null;
  expiresAt: string | null;
}

function readTerms(terms: unknown): Terms {
  const { appId, envId, dataScopes, expiresAt } = asRecord(terms);
  const fault = textOf(appId) ? validateScopes(dataScopes) : 'appId 必填';
  if (fault) throw new Refusal('bad_request', fault);
  return {
    appId: textOf(appId),
    envId: textOf(envId) || currentEnvId(),
    dataScopes: (dataScopes ?? null) as DataScope[] | null,
    expiresAt: (expiresAt || null) as string | null,
  };
}

/** An end that nobody can read would count as past, and the grant would take away what it should give. */
function checkEnd(expiresAt: unknown): string | null {
  if (!expiresAt) return null;
  if (typeof expiresAt === 'string' && !Number.isNaN(Date.parse(expiresAt))) return expiresAt;
  throw new Refusal('bad_request', `expiresAt 不是有效的时间：${expiresAt}`);
}

function begun(createdBy: string): Pick<DataGrant, 'status' | 'createdAt' | 'createdBy'> {
  return { status: 'active', createdAt: new Date().toISOString(), createdBy };
}

function unknownKey(keyId: string): never {
  throw new Refusal('not_found', `KEY 不存在：${keyId}`);
}
