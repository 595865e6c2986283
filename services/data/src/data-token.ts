import fs from 'node:fs';
import path from 'node:path';
import { isRecord, newId, numberOf, parseJson, Refusal, replaceFile, sameSecret, withFileLock } from '#common';
import type { DataKeyRecord, KeyKind } from '#contracts/dataauth';
import { dataDir, hasPassed } from '#dataauth';
import { signatureOf } from '#identity';
import { EntranceRefusal } from './entrance.ts';

/**
 * What an app shows in place of its key, for a quarter of an hour at most: `qztok_v1.<payload>.<signature>`. It proves
 * that its key was good when it was issued, so whoever takes it looks at the key once more.
 */
export interface DataTokenClaims {
  v: 1;
  keyId: string;
  appId: string;
  envId: string;
  kind: KeyKind;
  /** Seconds since 1970, like `exp`. */
  iat: number;
  exp: number;
  jti: string;
}

export const TOKEN_PREFIX = 'qztok';
export const TOKEN_VERSION = 1;
export const DEFAULT_TTL_SEC = 900;
export const MAX_TTL_SEC = 900;
export const MIN_TTL_SEC = 30;

const FORM = `${TOKEN_PREFIX}_v${TOKEN_VERSION}`;

export interface TokenRequest {
  keyId: string;
  appId: string;
  envId: string;
  kind?: KeyKind;
  /** At most 900, which is also the usual. */
  ttlSec?: number;
  now?: number;
}

export function issueDataToken({ keyId, appId, envId, kind = 'app', ttlSec, now = Date.now() }: TokenRequest) {
  const expiresIn = Math.min(Math.max(ttlSec || DEFAULT_TTL_SEC, MIN_TTL_SEC), MAX_TTL_SEC);
  const iat = Math.floor(now / 1000);
  const exp = iat + expiresIn;
  const jti = newId('', 9);
  const claims: DataTokenClaims = { v: TOKEN_VERSION, keyId, appId, envId, kind, iat, exp, jti };
  const payload = Buffer.from(JSON.stringify(claims)).toString('base64url');
  const token = [FORM, payload, signatureOf(tokenSecret(), payload, 'base64url')].join('.');
  return { token, tokenId: jti, keyId, appId, envId, kind, issuedAt: isoOf(iat), expiresAt: isoOf(exp), expiresIn };
}

/** Gives a token for a key that can be used now. `wanted` is what the caller sent, with the seconds it asks for. */
export function exchangeKey(record: DataKeyRecord | null, wanted: Record<string, unknown>, envId: string) {
  if (!record) throw new Refusal('key_not_found', 'KEY 不存在');
  const now = Date.now();
  refuseUnusable(record, envId, now);
  const ttlSec = 'ttlSec' in wanted ? numberOf(wanted.ttlSec) : DEFAULT_TTL_SEC;
  if (!(ttlSec >= MIN_TTL_SEC && Number.isFinite(ttlSec))) {
    throw new Refusal('bad_ttl', 'ttlSec 必须是 ≥30 的数字（最大 900）');
  }
  const { label = '' } = record;
  return { ...issueDataToken({ ...record, ttlSec, now }), environmentId: envId, label };
}

function refuseUnusable(record: DataKeyRecord, envId: string, now: number): void {
  const { keyId, status, rotateGraceUntil, expiresAt, envId: keyEnvId } = record;
  const refuse = (reason: string, message: string, more = {}) => {
    throw new Refusal(reason, message, { keyId, ...more });
  };
  if (status === 'revoked') refuse('key_revoked', 'KEY 已被吊销');
  if (status === 'rotating' && hasPassed(rotateGraceUntil ?? '', now)) {
    refuse('key_grace_expired', 'KEY 已轮换且双活窗口已过');
  }
  if (status !== 'active' && status !== 'rotating') refuse('key_unusable', `KEY 状态不可用：${status}`);
  if (expiresAt && hasPassed(expiresAt, now)) refuse('key_expired', 'KEY 已过期');
  if (keyEnvId !== envId) refuse('env_mismatch', `KEY 属于环境 ${keyEnvId}`, { keyEnvId, currentEnvId: envId });
}

/** What a good token says; refuses any other. */
export function verifyDataToken(token: string, now = Date.now()): DataTokenClaims {
  const refuse = (message: string) => new EntranceRefusal('token_invalid', message);
  const text = token.trim();
  if (!text.startsWith(`${TOKEN_PREFIX}_`)) throw refuse('不是有效的数据 token');
  const [form, payload = '', signature, ...more] = text.split('.');
  if (form !== FORM || signature === undefined || more.length > 0) throw refuse('token 形态不合法');
  if (!sameSecret(signature, signatureOf(tokenSecret(), payload, 'base64url'))) throw refuse('token 签名校验失败');
  const claims = parseJson(Buffer.from(payload, 'base64url').toString('utf8'));
  if (claims === undefined) throw refuse('token 内容不可解析');
  if (!isClaims(claims)) throw refuse('token 内容缺字段');
  if (claims.exp * 1000 > now) return claims;
  throw new EntranceRefusal('token_expired', 'token 已过期，请重新换取', { expiresAt: isoOf(claims.exp) });
}

const secrets = new Map<string, string>();

/**
 * What tokens are signed with: `DATA_TOKEN_SECRET`, which several machines may share, else a secret of this data folder.
 * Another one makes every token void that was issued before.
 */
export function tokenSecret(): string {
  const set = process.env.DATA_TOKEN_SECRET?.trim();
  if (set) return set;
  const file = path.join(dataDir(), 'token-secret');
  const secret = secrets.get(file) ?? secretIn(file) ?? withFileLock(file, () => secretIn(file) ?? newSecret(file));
  secrets.set(file, secret);
  return secret;
}

/** Null when there is none, or one that is too short to be a secret. */
function secretIn(file: string): string | null {
  try {
    const secret = fs.readFileSync(file, 'utf8').trim();
    return secret.length >= 32 ? secret : null;
  } catch {
    return null;
  }
}

function newSecret(file: string): string {
  const secret = newId('', 32);
  replaceFile(file, `${secret}\n`, { private: true });
  return secret;
}

function isClaims(value: unknown): value is DataTokenClaims {
  return isRecord(value) && value.v === TOKEN_VERSION && Boolean(value.keyId) && Boolean(value.exp);
}

function isoOf(seconds: number): string {
  return new Date(seconds * 1000).toISOString();
}
