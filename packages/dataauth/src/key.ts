import { randomBytes } from 'node:crypto';
import { newId, Refusal, sameSecret, sha256, textOf } from '#common';
import { isValidAppId } from '#contracts/manifest';

export const KEY_PREFIX = 'qzkey';

const ENV_ID = /^[A-Za-z0-9-]{2,40}$/;
const SECRET = /^[0-9a-f]{32}$/;

export interface GeneratedKey {
  keyId: string;
  /** The key itself. It is shown once and stored nowhere. */
  raw: string;
  envId: string;
  appId: string;
}

export function generateKey(envId: string, appId: string): GeneratedKey {
  if (!ENV_ID.test(envId ?? '')) throw new Refusal('bad_env_id', `envId 不合法：${envId ?? ''}`);
  if (!isValidAppId(appId)) throw new Refusal('bad_app_id', `appId 不合法：${appId ?? ''}`);
  const secret = randomBytes(16).toString('hex');
  return { keyId: newKeyId(), raw: `${KEY_PREFIX}_${envId}_${appId}_${secret}`, envId, appId };
}

/** Takes a key apart by its shape alone; null when it is none. */
export function parseKey(raw: unknown): { envId: string; appId: string; secret: string } | null {
  // Neither id may hold an underscore, so the parts are unambiguous.
  const [prefix, envId = '', appId = '', secret = '', ...more] = textOf(raw).split('_');
  const sound = prefix === KEY_PREFIX && ENV_ID.test(envId) && isValidAppId(appId) && SECRET.test(secret);
  return sound && more.length === 0 ? { envId, appId, secret } : null;
}

/** The only form in which a key is stored. */
export function hashKey(raw: string): string {
  return `sha256:${sha256(raw.trim())}`;
}

export function sameHash(a: string, b: string): boolean {
  return sameSecret(a, b);
}

export function maskHash(hash: string): string {
  return `${hash.slice(0, 19)}…`;
}

/** A text for a log, without the keys and tokens that somebody may have put into it by mistake. */
export function withoutKeys(text: string): string {
  return text.replace(/(qzkey_[^_]*_[^_]*_|qztok_)[\w.-]+/g, '$1****');
}

export function newKeyId(): string {
  return newId('k_', 9);
}
