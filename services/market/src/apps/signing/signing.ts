import { createPublicKey, type KeyObject } from 'node:crypto';
import { describeError, sha256 } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import type { Settings } from '../../settings.ts';
import { loadPrivateKey, loadPublicKeys, signBytes } from '../../sign.ts';

/** The keys that clients trust, and the market's own, with which it signs packages that come without a signature. */
export interface Signing {
  /** A package is accepted when any of them verifies it, so that an old and a new key count while keys change. */
  trustPubKeys: KeyObject[];
  trustPubKey: KeyObject | null;
  /** Null: the market signs nothing. */
  signKey: KeyObject | null;
  signPubFingerprint: string;
  signPubPem: string;
  /** Why a key was named but isn't used. */
  signDisabledReason: '' | 'sign_key_not_in_trust_pub' | 'trust_pub_missing';
  /** What the record of a version says once the market has signed its package. Only while there is a `signKey`. */
  marketSignature(bytes: Uint8Array): CoSignature;
}

export type CoSignature = Required<
  Pick<VersionMeta, 'signatureB64' | 'trusted' | 'signedBy' | 'signedAt' | 'signatureFingerprint'>
>;

/**
 * Reads the keys at the start, and says what follows from them. It throws on a file that can't be used. A key that no
 * client trusts signs nothing: its packages would be refused everywhere.
 */
export function loadSigning(settings: Pick<Settings, 'trustPub' | 'signKey' | 'token' | 'allowUnsigned'>): Signing {
  const trustPubKeys = settings.trustPub ? loadTrustRoot(settings.trustPub) : [];
  const own = settings.signKey ? loadSignKey(settings.signKey) : null;
  const trusted = own !== null && trustPubKeys.some((key) => fingerprintOf(key) === own.fingerprint);
  if (own) reportKey(own.fingerprint, trusted, trustPubKeys.length);
  if (!settings.token) console.warn('[market] 未设置 MARKET_TOKEN —— 上传/下架接口将返回 503（fail-closed）');
  if (trustPubKeys.length === 0 && !settings.allowUnsigned)
    console.warn('[market] 未配置验签公钥且未开 MARKET_ALLOW_UNSIGNED —— 上传将被拒绝');
  const used = trusted ? own : null;
  const unusedReason = trustPubKeys.length > 0 ? 'sign_key_not_in_trust_pub' : 'trust_pub_missing';
  return {
    trustPubKeys,
    trustPubKey: trustPubKeys[0] ?? null,
    signKey: used?.key ?? null,
    signPubFingerprint: used?.fingerprint ?? '',
    signPubPem: used?.publicPem ?? '',
    signDisabledReason: own && !used ? unusedReason : '',
    marketSignature(bytes) {
      if (!used) throw new Error('the market has no key to sign with');
      return {
        signatureB64: signBytes(used.key, bytes),
        trusted: true,
        signedBy: 'market',
        signedAt: new Date().toISOString(),
        signatureFingerprint: used.fingerprint,
      };
    },
  };
}

/** SHA-256 of a public key; empty for none. */
function fingerprintOf(key: KeyObject | null): string {
  try {
    return key ? sha256(key.export({ type: 'spki', format: 'der' })) : '';
  } catch {
    return '';
  }
}

function loadTrustRoot(file: string): KeyObject[] {
  try {
    return loadPublicKeys(file);
  } catch (error) {
    throw new Error(`无法读取 MARKET_TRUST_PUB（${file}）：${describeError(error)}`);
  }
}

function loadSignKey(file: string): { key: KeyObject; fingerprint: string; publicPem: string } {
  let key: KeyObject;
  try {
    key = loadPrivateKey(file);
  } catch (error) {
    throw new Error(`无法读取 MARKET_SIGN_KEY（${file}）：${describeError(error)}`);
  }
  const unusable = (reason: string) => new Error(`MARKET_SIGN_KEY 不是可用的 Ed25519 私钥（${file}）：${reason}`);
  if (key.asymmetricKeyType !== 'ed25519') throw unusable(`${key.asymmetricKeyType}`);
  const publicKey = createPublicKey(key);
  const publicPem = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  return { key, fingerprint: fingerprintOf(publicKey), publicPem };
}

function reportKey(fingerprint: string, trusted: boolean, trustRoots: number): void {
  if (trusted) {
    console.log(`[market] 代签已启用 · Ed25519 指纹 ${fingerprint.slice(0, 16)}… · 信任根 ${trustRoots} 把`);
    return;
  }
  const detail = trustRoots > 0 ? `信任根 ${trustRoots} 把` : '未配置信任根';
  const why = `MARKET_SIGN_KEY 的公钥不在 MARKET_TRUST_PUB 信任根里（${detail}）`;
  console.error(`[market] 代签已禁用：${why}—— 宁可不签，也不签出客户端不认的包`);
}
