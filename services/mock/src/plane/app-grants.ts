/*
 * Shows, grants and revokes an app's access to data, where the grant and the key are separate
 * records. Granting turns the ticked nodes into scopes, stores a grant and then issues a key on
 * the same terms; revoking marks the grant first and then ends the app's usable keys. Bad input
 * and unknown grants come back as refusals, not as exceptions.
 */
import { asRecord, textOf } from '#common';
import type { DataGrant, DataKeyRecord } from '#contracts/dataauth';
import { currentEnvId, issueKey, listGrants, listKeys, publicKeyView, revokeKey, upsertGrant } from '#dataauth';
import { type Answer, refusal, success } from './answer.ts';
import { checkEnd, withScopeText } from './data-keys.ts';
import { nodesToScopes } from './scopes.ts';

const KEY_WARNING = '这把 KEY 只显示这一次；应用侧请写入自己的环境变量/密钥库，不要提交到代码仓库';

/** The grants of an app that were not revoked, in whatever environment. */
export function activeGrants(appId: string): Promise<DataGrant[]> {
  return listGrants({ appId, status: 'active' });
}

export async function showAppGrants(appId: string): Promise<Answer> {
  const grants = (await activeGrants(appId)).map(withScopeText);
  const keys = (await usableKeys(appId)).map((key) => publicKeyView(key));
  return success({ envId: currentEnvId(), appId, grants, keys });
}

/** Grants an app the ticked nodes of the data catalogue, and issues the key that it calls with. */
export async function grantNodes(appId: string, body: unknown, createdBy: string): Promise<Answer> {
  const { nodes, envId: environment, expiresAt: end } = asRecord(body);
  if (!Array.isArray(nodes) || nodes.length === 0) return refusal(400, 'bad_request', '至少要勾一个数据域节点');
  const dataScopes = nodesToScopes(nodes);
  // A list with entries can still yield no scope, so the result is checked before anything is
  // stored.
  if (dataScopes.length === 0) return refusal(400, 'bad_request', '勾选的节点没有有效数据域');
  const fault = checkEnd(end);
  if (fault) return fault;
  const expiresAt = (end || null) as string | null;
  // One object feeds both the grant and the key, so the two are given the same app, environment,
  // scopes and end.
  const terms = { appId, envId: textOf(environment) || currentEnvId(), dataScopes, expiresAt, createdBy };
  const createdAt = new Date().toISOString();
  const grant = await upsertGrant({ grantId: newGrantId(), ...terms, status: 'active', createdAt });
  const { key, keyId } = await issueKey(terms);
  return success({ grant: withScopeText(grant), keyId, key, keyShownOnce: true, warn: KEY_WARNING }, 201);
}

/** Ends a grant, and with it every key of the app: a grant that is gone leaves no key behind. */
export async function revokeGrant(appId: string, grantId: string, by: string): Promise<Answer> {
  // The search covers this app's active grants, so another app's grant id and an already revoked
  // one both give 404.
  const grant = (await activeGrants(appId)).find((one) => one.grantId === grantId);
  if (!grant) return refusal(404, 'not_found', `授权不存在或已吊销：${grantId}`);
  await upsertGrant({ ...grant, status: 'revoked', revokedAt: new Date().toISOString(), revokedBy: by });
  const revokedKeys: string[] = [];
  for (const { keyId } of await usableKeys(appId)) {
    await revokeKey(keyId, { by, reason: `grant_revoked:${grantId}` });
    revokedKeys.push(keyId);
  }
  return success({ grantId, status: 'revoked', revokedKeys, reason: null });
}

/**
 * A key in rotation counts as usable too, so it is shown and revoked along with the active ones.
 */
async function usableKeys(appId: string): Promise<DataKeyRecord[]> {
  return (await listKeys({ appId })).filter(({ status }) => status === 'active' || status === 'rotating');
}

/**
 * The time in base 36 and up to four random digits; `slice(2, 6)` skips the leading `0.`.
 */
function newGrantId(): string {
  return `g_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;
}
