/*
 * Turns requests about data keys and grants into answers. Bodies go through readRequest, which
 * picks the known fields, and checkRequest, which must find no fault before anything is stored;
 * the work itself is done by the dataauth module. No state is kept here. Who may call isn't
 * checked here either: callers pass in the name that is recorded as creator or revoker.
 */
import { asRecord, describeError, newId, textOf } from '#common';
import type { DataGrant, DataScope } from '#contracts/dataauth';
import {
  currentEnvId,
  DataKeyError,
  describeScopes,
  devScopes,
  findKeyById,
  grantHistory,
  issueKey,
  listKeys,
  publicKeyView,
  resolveKey,
  revokeKey,
  rotateKey,
  upsertGrant,
} from '#dataauth';
import { type Answer, refusal, success } from './answer.ts';
import { validateScopes } from './scopes.ts';

type Filter = { appId?: string; status?: string };

/** Issues a key for an app. The key itself stands in this answer and nowhere else. */
export async function createKey(body: unknown, createdBy: string): Promise<Answer> {
  // Has to come before issueKey, so that a malformed body is refused with nothing written.
  const fault = checkRequest(body);
  if (fault) return fault;
  try {
    // createdBy comes from the caller's argument; readRequest doesn't pick up such a field from
    // the body.
    const { key, record, grant } = await issueKey({ ...readRequest(body), createdBy });
    const scopeText = describeScopes(grant.dataScopes);
    return success({ ...record, key, keyShownOnce: true, scopeText }, 201);
  } catch (error) {
    // Rules that checkRequest doesn't know end here. Pump_Card, for one, is a non-empty appId and
    // passes the check, but issueKey refuses it.
    return refusal(400, 'issue_failed', describeError(error));
  }
}

/**
 * Records go out through publicKeyView and not as stored, which keeps the key's hash out of the
 * answer.
 */
export async function showKeys({ appId, status }: Filter): Promise<Answer> {
  const keys = (await listKeys({ appId, status })).map((key) => publicKeyView(key));
  return success({ envId: currentEnvId(), count: keys.length, keys });
}

/**
 * A missing reason is stored as null, not as empty text. An empty result from revokeKey means that
 * there is no such key.
 */
export async function endKey(keyId: string, by: string, reason: string): Promise<Answer> {
  const revoked = await revokeKey(keyId, { by, reason: reason || null });
  return revoked ? success(revoked) : unknownKey(keyId);
}

/** Replaces a key; the old one works on for a while. */
export async function replaceKey(keyId: string, by: string, graceHours?: number | null): Promise<Answer> {
  const next = await rotateKey(keyId, { by, graceHours });
  if (next) return success({ ...next.record, key: next.key, keyShownOnce: true, graceUntil: next.graceUntil });
  // rotateKey gives nothing both for a revoked key and for an unknown one. Looking the key up
  // again tells them apart: 409 if it exists, otherwise 404.
  if (await findKeyById(keyId)) return refusal(409, 'key_revoked', `KEY 已吊销，不能轮换：${keyId}`);
  return unknownKey(keyId);
}

/** Every change of every grant, unlike an app's own list, which shows what is in force. */
export async function showGrantHistory({ appId, status }: Filter): Promise<Answer> {
  const grants = (await grantHistory({ appId, status })).map(withScopeText);
  return success({ envId: currentEnvId(), count: grants.length, grants });
}

/** Replaces what an app may touch, for the keys that it has. */
export async function createGrant(body: unknown, createdBy: string): Promise<Answer> {
  const { appId, envId, dataScopes, expiresAt } = readRequest(body);
  // Scopes are checked before the end, and upsertGrant runs only if both pass. A body without
  // dataScopes gets through and is stored with an empty list, whereas an empty list sent as such
  // is refused.
  const fault = checkRequest(body) ?? checkEnd(expiresAt);
  if (fault) return fault;
  const grant = await upsertGrant({
    grantId: newId('g_', 9),
    appId,
    envId,
    dataScopes: dataScopes ?? [],
    expiresAt,
    status: 'active',
    createdAt: new Date().toISOString(),
    createdBy,
  });
  return success(withScopeText(grant));
}

/**
 * A key that is refused is a regular answer with the status and reason of its DataKeyError. Other
 * errors are thrown on, so a failure in here isn't mistaken for a bad key.
 */
export async function verifyKey(key: string): Promise<Answer> {
  try {
    const { appId, keyId, envId, grant } = await resolveKey(key);
    // A key can resolve without a grant; grantId is then null.
    const scopeText = describeScopes(grant?.dataScopes);
    return success({ ok: true, appId, keyId, envId, grantId: grant?.grantId ?? null, scopeText });
  } catch (error) {
    if (error instanceof DataKeyError) return refusal(error.status, error.reason, error.message, error.detail);
    throw error;
  }
}

/** A key for trying things out on this machine. */
export async function createDevKey(appId: string): Promise<Answer> {
  const envId = currentEnvId();
  // The scopes are worked out from the app and the environment, so whoever asks can't choose them.
  const dataScopes = await devScopes(appId, envId);
  const { key, record } = await issueKey({ appId, envId, dataScopes, ttlDays: 7, createdBy: 'devkey' });
  const note = '开发用 KEY：仅回环签发、7 天有效，正式应用请走 /dataauth/keys';
  return success({ ...record, key, keyShownOnce: true, note }, 201);
}

/**
 * Returns a copy with the readable text added and leaves the grant as it was.
 */
export function withScopeText<T extends Pick<DataGrant, 'dataScopes'>>(grant: T): T & { scopeText: string } {
  return { ...grant, scopeText: describeScopes(grant.dataScopes) };
}

/** An end that nobody can read would count as past, and the grant would take away what it should give. */
export function checkEnd(expiresAt: unknown): Answer | null {
  // Empty values pass and mean no end. Otherwise it must be a string that Date.parse can read:
  // "soon" gives NaN and is refused, and so is the number 7, which isn't a string.
  if (!expiresAt || (typeof expiresAt === 'string' && !Number.isNaN(Date.parse(expiresAt)))) return null;
  return refusal(400, 'bad_request', `expiresAt 不是有效的时间：${expiresAt}`);
}

/**
 * Returns the first fault as a 400, or null when there is none. A missing appId is reported before
 * the scopes are looked at.
 */
function checkRequest(body: unknown): Answer | null {
  const { appId, dataScopes } = readRequest(body);
  const fault = appId ? validateScopes(dataScopes) : 'appId 必填';
  return fault ? refusal(400, 'bad_request', fault) : null;
}

/** What the body asks for, unchecked. */
function readRequest(body: unknown) {
  // The casts below only tell the compiler what to expect and check nothing at run time. Empty
  // values of expiresAt and ttlDays become null, so 0 days and no ttlDays come to the same.
  const { appId, envId, dataScopes, expiresAt, ttlDays } = asRecord(body);
  return {
    appId: textOf(appId),
    envId: textOf(envId) || currentEnvId(),
    dataScopes: (dataScopes ?? null) as DataScope[] | null,
    expiresAt: (expiresAt || null) as string | null,
    ttlDays: (ttlDays || null) as number | null,
  };
}

/**
 * Shared by endKey and replaceKey, so that an unknown key reads the same in both.
 */
function unknownKey(keyId: string): Answer {
  return refusal(404, 'not_found', `KEY 不存在：${keyId}`);
}
