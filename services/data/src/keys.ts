/*
 * Issues keys on an administrator's unchecked terms, and tells whether a key can be used and what
 * its app may touch. Issuing throws a `Refusal` at the first wrong field it finds and calls
 * `issueKey` only after its own checks, so nothing is stored for terms that fail here. Validation
 * works the other way: it returns a key's faults as data and throws only when the key is unknown
 * or the query's scopes can't be read. Keys and grants are kept by `#dataauth`, and what a key's
 * app may touch is read from the grant of its app and environment.
 */
import { asList, asRecord, cutPoints, isAbsent, parseJson, Refusal, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { BaseKey, KeyTerms, KeyValidation, NewKey } from '#contracts/data-service';
import type { DataGrant, DataKeyRecord, DataScope } from '#contracts/dataauth';
import {
  describeScopes,
  findGrant,
  findKeyByHash,
  findKeyById,
  grantInForce,
  hashKey,
  hasPassed,
  issueKey,
  normalizeKind,
  publicKeyView,
  scopeCoverage,
} from '#dataauth';

/**
 * `scopesFrom` hands out this very array and no copy, so whoever receives it must not change it.
 */
const EVERYTHING: DataScope[] = [{ system: '*', deviceType: '*', dataDomains: ['*'], access: 'read' }];
const MAX_CAPABILITY_SCOPES = 64;
/**
 * Stars, dots and colons are allowed but slashes are not, so `device.*` passes and `a/b` is
 * refused.
 */
const CAPABILITY_SCOPE = /^[A-Za-z0-9._:*-]{1,64}$/;

/** Issues a key on the terms that an administrator sent. Its data scopes replace whatever the app was granted before. */
export async function issueOnTerms(terms: unknown, envId: string, createdBy: string): Promise<NewKey> {
  const { kind: named, expiresAt, ttlDays, apiScopes, ...body }: Unchecked<KeyTerms> = asRecord(terms);
  const appId = textOf(body.appId);
  if (!appId) throw new Refusal('appId_required', '需要 appId');
  const kind = normalizeKind(named);
  if (!kind) throw new Refusal('bad_kind', 'kind 只能是 dev | app | system');
  const label = cutPoints(textOf(body.label), 60);
  const dataScopes = scopesFrom(body.dataScopes, kind === 'dev');
  // Only the shape of the list is checked here. An entry such as `data/v1`, without its leading
  // slash, goes on to `issueKey`.
  if (!isAbsent(apiScopes) && !Array.isArray(apiScopes)) {
    throw new Refusal('bad_api_scopes', 'apiScopes 必须是数组（字符串请先 split）');
  }
  const capabilityScopes = capabilityScopesFrom(body.capabilityScopes);
  // The casts on the two expiry fields check nothing, so a `ttlDays` of `a month` reaches
  // `issueKey` as it was sent. Refusing it is left to that call.
  const { key, keyId, record } = await issueKey({
    appId,
    envId,
    kind,
    label,
    dataScopes,
    expiresAt: (expiresAt ?? null) as string | null,
    ttlDays: (ttlDays ?? null) as number | null,
    apiScopes,
    capabilityScopes,
    createdBy,
  });
  const scopeText = describeScopes(dataScopes);
  return { appId, keyId, key, environmentId: envId, kind, label, scopeText, record };
}

/**
 * An absent value and an empty list count alike: a dev key then gets `EVERYTHING` and the other
 * kinds are refused. Anything else that is no array, such as the text `all`, is refused for a dev
 * key too, so a mistake in the request never widens into the default.
 */
function scopesFrom(given: unknown, isDev: boolean): DataScope[] {
  const none = isAbsent(given) || (Array.isArray(given) && given.length === 0);
  if (none && isDev) return EVERYTHING;
  if (!none && Array.isArray(given)) {
    if (given.every(isReadable)) return given;
    throw new Refusal(
      'bad_data_scopes',
      'dataScopes 每项的 system、deviceType、access 是文本，dataDomains 是文本的数组',
    );
  }
  const message = 'dataScopes 必须是非空数组（授权的最小单位是数据范围，不给就签不出 KEY）';
  throw new Refusal('dataScopes_required', message);
}

/** The ledger keeps what is granted for good, and every list of grants puts it into words. */
function isReadable(scope: unknown): boolean {
  const { system, deviceType, access, dataDomains } = asRecord(scope);
  // Absent fields pass, and so do absent entries among the domains. Only a value that is there and
  // isn't text, such as a number, makes the scope unreadable.
  return [system, deviceType, access, ...asList(dataDomains)].every(
    (value) => isAbsent(value) || typeof value === 'string',
  );
}

function capabilityScopesFrom(given: unknown): string[] | null {
  // Absent and empty differ here: null sets no limit, while an empty list is kept as a list that
  // allows nothing.
  if (isAbsent(given)) return null;
  if (!Array.isArray(given) || given.length > MAX_CAPABILITY_SCOPES) {
    throw new Refusal('bad_capability_scopes', 'capabilityScopes 必须是最多 64 条的数组');
  }
  const wrong = given.find((scope) => !CAPABILITY_SCOPE.test(String(scope)));
  if (wrong !== undefined) throw new Refusal('bad_capability_scopes', `capabilityScopes 非法：${wrong}`);
  // Entries are tested as text and kept as text, so a number 7 comes out as `7`.
  return given.map(String);
}

/** Whether a key can be used now, and whether its app may touch the data that `query` names. */
export async function validateKey(
  keyId: string,
  query: { appId?: string; envId?: string; dataScopes?: string },
  environmentId: string,
): Promise<KeyValidation> {
  const record = await findKeyById(keyId);
  if (!record) {
    throw new Refusal('key_not_found', `没有这把 KEY：${keyId}`, { valid: false, reason: 'key_not_found' });
  }
  // The grant is found by what the key's record says, not by the app or environment in the query.
  // Those two only feed the checks.
  const grant = await findGrant(record.appId, record.envId);
  const granted = grantInForce(grant)?.dataScopes ?? [];
  const requested = scopesAsked(query.dataScopes);
  // Without `dataScopes` in the query this stays null, and coverage then has no part in the
  // verdict.
  const coverage = requested && scopeCoverage(granted, requested);
  // `||` and not `??`, so that an empty `envId` in the query also falls back to this service's
  // environment.
  const checks = checksOf(record, query.appId, query.envId || environmentId);
  // The key's own faults come before coverage. A revoked key asked about an uncovered scope gives
  // `key_revoked`, though the coverage is still in the reply.
  const reason = faultOf(checks) ?? (coverage?.ok === false ? 'scope_not_covered' : null);
  return {
    valid: reason === null,
    reason,
    checks,
    key: publicKeyView(record),
    grant: grant && grantView(grant, granted),
    requested,
    coverage,
  };
}

function scopesAsked(text: string | undefined): DataScope[] | null {
  if (text === undefined) return null;
  const scopes = parseJson(text);
  if (!Array.isArray(scopes)) throw new Refusal('bad_data_scopes', 'dataScopes 必须是 JSON 数组');
  return scopes;
}

/**
 * A rotating key counts as active until its grace has passed. `appBound` is null for a system key,
 * where the question doesn't arise, and true when the query names no app.
 */
function checksOf(record: DataKeyRecord, appId: string | undefined, envId: string): KeyValidation['checks'] {
  const { status, expiresAt, rotateGraceUntil } = record;
  return {
    exists: true,
    status,
    active: status === 'active' || (status === 'rotating' && !hasPassed(rotateGraceUntil ?? '')),
    revoked: status === 'revoked',
    expired: Boolean(expiresAt) && hasPassed(expiresAt!),
    envMatch: record.envId === envId,
    appBound: record.kind === 'system' ? null : !appId || record.appId === appId,
  };
}

/**
 * The first fault wins, in this order: status, expiry, environment, app. An inactive key that
 * wasn't revoked gives its bare status, so one whose grace is over is reported as `rotating`.
 */
function faultOf(checks: KeyValidation['checks']): string | null {
  if (!checks.active) return checks.revoked ? 'key_revoked' : checks.status;
  if (checks.expired) return 'key_expired';
  if (!checks.envMatch) return 'env_mismatch';
  return checks.appBound === false ? 'app_mismatch' : null;
}

/** What a grant opens now: one that was revoked or has ended opens nothing. */
function grantView(grant: DataGrant, dataScopes: DataScope[]): KeyValidation['grant'] {
  // Status and end are the stored ones, while the scopes are those passed in, so a revoked grant
  // appears with its status beside an empty list.
  const { grantId, appId, envId, status, expiresAt = null } = grant;
  return { grantId, appId, envId, status, expiresAt, dataScopes, scopeText: describeScopes(dataScopes) };
}

/** The key that every client of this environment begins with. */
export async function baseKey(key: string, environmentId: string): Promise<BaseKey> {
  if (!key) throw new Refusal('base_key_disabled', '本环境未配置开发 KEY');
  const record = await findKeyByHash(hashKey(key));
  const grant = record && grantInForce(await findGrant(record.appId, record.envId));
  // A key without a record, or an app without a grant in force, leaves this undefined and is
  // reported as `read`. An access of `*` includes writing.
  const writes = grant?.dataScopes.some(({ access }) => access === 'write' || access === '*');
  return {
    environmentId,
    kind: 'dev',
    access: writes ? 'write' : 'read',
    key,
    ...(record && { keyId: record.keyId, label: record.label ?? '' }),
  };
}
