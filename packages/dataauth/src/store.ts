/*
 * Issues, revokes and rotates data keys, and reads keys and grants back from the ledger. A change
 * to a key builds its whole new state and appends it; lookups by id or hash read what `keys()`
 * holds. A grant belongs to an app and environment, not to a key, so issuing with scopes writes
 * that shared grant first and then the key that falls under it. A record holds only the key's
 * hash; the raw key leaves once, in the result of issuing or rotating. Lookups also hand out
 * revoked and expired keys, which `resolveRecord` refuses.
 */
import { cutPoints, isAbsent, newestFirst, newId, numberOf, Refusal, textOf } from '#common';
import {
  type DataGrant,
  type DataKeyRecord,
  type DataScope,
  type IssuedKey,
  KEY_KINDS,
  type KeyKind,
  type PublicKeyView,
  type RotatedKey,
} from '#contracts/dataauth';
import { generateKey, hashKey } from './key.ts';
import { appendKeys, changeGrant, grantLines, grantOf, keys, listedGrants } from './ledger.ts';
import { earlierEnd, grantInForce, hasPassed } from './validity.ts';

export { changeGrant, dataDir, invalidate, resetStore } from './ledger.ts';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
/**
 * Counted before blank entries are dropped, so 33 blanks are refused as well.
 */
const MAX_API_SCOPES = 32;

export interface IssueRequest {
  appId: string;
  envId: string;
  /** Given, even empty: becomes the app's grant in the environment. Else the key falls under the grant that stands. */
  dataScopes?: DataScope[] | null;
  expiresAt?: string | null;
  /** Counts when there is no `expiresAt`. */
  ttlDays?: number | null;
  createdBy?: string;
  kind?: unknown;
  label?: unknown;
  /**
   * Absent leaves the field off the record, while an empty array is stored as an empty list.
   */
  apiScopes?: unknown;
  capabilityScopes?: unknown;
}

/** Issues a key. Whatever is wrong with the request fails before anything is written. */
export async function issueKey(request: IssueRequest): Promise<IssuedKey> {
  const { appId, envId, dataScopes, createdBy = 'system', capabilityScopes } = request;
  const kind = normalizeKind(request.kind);
  if (!kind) throw new Refusal('bad_kind', 'kind 只能是 dev | app | system');
  const apiScopes = checkApiScopes(request.apiScopes);
  // One instant serves both `createdAt` and the end worked out from `ttlDays`, so the two lie
  // exactly that many days apart.
  const now = new Date();
  const createdAt = now.toISOString();
  const expiresAt = endOfValidity(request, now.getTime());
  // Writing scopes replaces the shared grant, so an end in the past would cut off the app's other
  // keys too. Where no grant is in force there is nothing to cut off, and such an end goes
  // through.
  if (Array.isArray(dataScopes) && expiresAt && hasPassed(expiresAt) && grantInForce(await findGrant(appId, envId))) {
    const message = `期限 ${expiresAt} 已经过去：签发会立即停掉应用 ${appId} 现有的数据授权，要停用请吊销它的 KEY`;
    throw new Refusal('bad_expiry', message);
  }
  const { keyId, raw } = generateKey(envId, appId);
  const blank = { appId, envId, dataScopes: [], expiresAt, status: 'active', createdAt, createdBy };
  const grant = Array.isArray(dataScopes)
    ? await upsertGrant({ grantId: newId('g_', 9), ...blank, dataScopes })
    : ((await findGrant(appId, envId)) ?? { grantId: null, ...blank });
  // The key takes the earlier of the two ends: under a standing grant until 1 March, a key asked
  // for until 1 April ends on 1 March. With no end on one side, the other counts.
  const record: DataKeyRecord = {
    keyId,
    keyHash: hashKey(raw),
    appId,
    envId,
    kind,
    label: cutPoints(textOf(request.label), 60),
    status: 'active',
    createdAt,
    createdBy,
    expiresAt: earlierEnd(grant.expiresAt ?? null, expiresAt),
    revokedAt: null,
    rotateGraceUntil: null,
    replacesKeyId: null,
    ...(apiScopes && { apiScopes }),
    ...(Array.isArray(capabilityScopes) && { capabilityScopes }),
  };
  // Comes after the grant is written, so a failure there leaves no key behind.
  appendKeys(record);
  return { key: raw, keyId, record: publicKeyView(record), grant };
}

/** Ends a key at once. Null when there is no such key. */
export async function revokeKey(
  keyId: string,
  { by = 'admin', reason = null }: { by?: string; reason?: string | null } = {},
): Promise<PublicKeyView | null> {
  const record = await findKeyById(keyId);
  if (!record) return null;
  const revokedAt = new Date().toISOString();
  // The whole record is copied because the appended one stands for the key from now on. Revoking a
  // key again overwrites the time, the name and the reason.
  const revoked: DataKeyRecord = { ...record, status: 'revoked', revokedAt, revokedBy: by, revokeReason: reason };
  appendKeys(revoked);
  return publicKeyView(revoked);
}

/**
 * Replaces a key by a new one with the same rights and end; the old one goes on working for the grace time.
 * Null when there is no such key or it was revoked: a revoked key never comes back.
 */
export async function rotateKey(
  keyId: string,
  options: { by?: string; graceHours?: number | null } = {},
): Promise<RotatedKey | null> {
  const old = await findKeyById(keyId);
  if (!old || old.status === 'revoked') return null;
  // Null or undefined takes the default from `graceHours()`. A value that is no finite number
  // counts as 0 below, so the old key's grace ends at the moment of rotation; 24 gives 86,400,000
  // ms.
  const hours = Number(options.graceHours ?? graceHours());
  const now = Date.now();
  const rotatedAt = new Date(now).toISOString();
  const graceUntil = new Date(now + (Number.isFinite(hours) ? hours : 0) * HOUR_MS).toISOString();
  const next = generateKey(old.envId, old.appId);
  // Copies kind, label, scopes and end from the old key. The resets matter when that key was
  // itself still in its grace time: its grace end and its link to a successor must not pass to the
  // new one.
  const record: DataKeyRecord = {
    ...old,
    keyId: next.keyId,
    keyHash: hashKey(next.raw),
    createdAt: rotatedAt,
    createdBy: options.by ?? 'admin',
    status: 'active',
    revokedAt: null,
    rotateGraceUntil: null,
    replacesKeyId: keyId,
    replacedByKeyId: undefined,
    rotatedAt: undefined,
  };
  // The old key becomes `rotating`, which `resolveRecord` accepts until `rotateGraceUntil`. The
  // two records name each other, through `replacedByKeyId` and `replacesKeyId`.
  appendKeys(
    { ...old, status: 'rotating', rotateGraceUntil: graceUntil, replacedByKeyId: next.keyId, rotatedAt },
    record,
  );
  return { key: next.raw, keyId: next.keyId, graceUntil, record: publicKeyView(record) };
}

export async function findKeyByHash(keyHash: string): Promise<DataKeyRecord | null> {
  return keys().byHash.get(keyHash) ?? null;
}

export async function findKeyById(keyId: string): Promise<DataKeyRecord | null> {
  return keys().byId.get(keyId) ?? null;
}

/** The latest state of each key, newest first. */
export async function listKeys(
  filter: { appId?: string | null; status?: string | null; kind?: string | null } = {},
): Promise<DataKeyRecord[]> {
  // A record without a kind counts as `app`, as in `publicKeyView`. Sorting is stable, so keys
  // that compare as equal keep the reversed order of the map.
  return [...keys().byId.values()]
    .filter((key) => !filter.appId || key.appId === filter.appId)
    .filter((key) => !filter.status || key.status === filter.status)
    .filter((key) => !filter.kind || (key.kind ?? 'app') === filter.kind)
    .reverse()
    .sort(newestFirst(({ createdAt }) => createdAt));
}

/** The app's grant in an environment, whatever its status. */
export async function findGrant(appId: string, envId: string): Promise<DataGrant | null> {
  return grantOf(appId, envId);
}

/** Writes a grant as it is given. It replaces the app's grant in that environment. */
export async function upsertGrant(grant: DataGrant): Promise<DataGrant> {
  return changeGrant(grant.appId, grant.envId, () => grant);
}

interface GrantFilter {
  appId?: string | null;
  status?: string | null;
}

/** The latest state of each grant; the one written last stands last. */
export async function listGrants(filter: GrantFilter = {}): Promise<DataGrant[]> {
  return listedGrants().filter(fits(filter));
}

/** Every change to a grant, oldest first. */
export async function grantHistory(filter: GrantFilter = {}): Promise<DataGrant[]> {
  // The status is the one each line was written with, so a grant revoked since still shows its
  // active lines under `active`.
  return grantLines().filter(fits(filter));
}

function fits({ appId, status }: GrantFilter): (grant: DataGrant) => boolean {
  return (grant) => (!appId || grant.appId === appId) && (!status || grant.status === status);
}

/**
 * Nothing given means `app`, and `base` is taken as another word for `dev`: `BASE` becomes `base`,
 * then `dev`. A kind that isn't in `KEY_KINDS` gives null, which `issueKey` refuses.
 */
export function normalizeKind(kind: unknown): KeyKind | null {
  const text = textOf(kind).toLowerCase() || 'app';
  return KEY_KINDS.find((known) => known === (text === 'base' ? 'dev' : text)) ?? null;
}

/** How long a replaced key goes on working unless the caller says otherwise. */
export function graceHours(): number {
  // The text `0` is kept and means no grace at all; an empty, negative or unreadable setting falls
  // back to 24.
  const hours = Number(process.env.DATA_KEY_GRACE_HOURS || 24);
  return Number.isFinite(hours) && hours >= 0 ? hours : 24;
}

/**
 * Fields are picked one by one, so `keyHash` and the revocation's author and reason stay inside,
 * and a new field of the record stays hidden until it is added here.
 */
export function publicKeyView(record: DataKeyRecord): PublicKeyView;
export function publicKeyView(record: DataKeyRecord | null): PublicKeyView | null;
export function publicKeyView(record: DataKeyRecord | null): PublicKeyView | null {
  return (
    record && {
      keyId: record.keyId,
      appId: record.appId,
      envId: record.envId,
      kind: record.kind ?? 'app',
      label: record.label ?? '',
      status: record.status,
      createdAt: record.createdAt,
      createdBy: record.createdBy,
      expiresAt: record.expiresAt,
      revokedAt: record.revokedAt ?? null,
      rotateGraceUntil: record.rotateGraceUntil ?? null,
      replacesKeyId: record.replacesKeyId ?? null,
      apiScopes: record.apiScopes ?? null,
      capabilityScopes: record.capabilityScopes ?? null,
    }
  );
}

function checkApiScopes(given: unknown): string[] | null {
  if (isAbsent(given)) return null;
  if (!Array.isArray(given) || given.length > MAX_API_SCOPES)
    throw new Refusal('bad_scope', 'apiScopes 必须是最多 32 条的数组');
  const scopes = given.map(textOf).filter(Boolean);
  const wrong = scopes.find((scope) => scope.length > 64 || !(scope.startsWith('/') || scope === '*'));
  if (wrong) throw new Refusal('bad_scope', `apiScopes 非法（需以 / 开头或 *）: ${wrong}`);
  return scopes;
}

function endOfValidity({ expiresAt, ttlDays }: IssueRequest, now: number): string | null {
  if (expiresAt) {
    // The text is kept as it was given, not brought into ISO form, so ends must be compared
    // through `Date.parse` and not as strings.
    if (typeof expiresAt === 'string' && !Number.isNaN(Date.parse(expiresAt))) return expiresAt;
    throw new Refusal('bad_expiry', `expiresAt 不是有效的时间：${expiresAt}`);
  }
  if (!ttlDays) return null;
  const end = new Date(now + numberOf(ttlDays) * DAY_MS);
  // A number that is NaN or beyond the range of dates gives an invalid `Date`, on which
  // `toISOString` would throw a plain `RangeError`; this turns it into a refusal.
  if (Number.isNaN(end.getTime())) throw new Refusal('bad_expiry', `ttlDays 不是有效的天数：${ttlDays}`);
  return end.toISOString();
}
