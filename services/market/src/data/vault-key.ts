import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { replaceFile } from '#common';

/** A text as it lies on the disk: it can be read only with the key of the vault. All parts are base64. */
export interface Sealed {
  keyCipher: string;
  keyIv: string;
  keyTag: string;
}

const CIPHER = 'aes-256-gcm';

export function seal(vaultKey: Buffer, text: string): Sealed {
  const iv = randomBytes(12);
  const cipher = createCipheriv(CIPHER, vaultKey, iv);
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return {
    keyCipher: sealed.toString('base64'),
    keyIv: iv.toString('base64'),
    keyTag: cipher.getAuthTag().toString('base64'),
  };
}

/** Throws when it was sealed with another key, or has been changed. */
export function unseal(vaultKey: Buffer, { keyCipher, keyIv, keyTag }: Sealed): string {
  const tag = Buffer.from(keyTag, 'base64');
  const decipher = createDecipheriv(CIPHER, vaultKey, Buffer.from(keyIv, 'base64'), { authTagLength: 16 });
  decipher.setAuthTag(tag);
  return Buffer.concat([decipher.update(Buffer.from(keyCipher, 'base64')), decipher.final()]).toString();
}

/**
 * The key of the vault: made of the operator's `MARKET_KEY_SECRET`, else the one in a file of the market's own. Null
 * while there is none. A damaged file is an error and stays as it is, for a new key would open nothing that was stored.
 */
export function findVaultKey(dataRoot: string): Buffer | null {
  const secret = process.env.MARKET_KEY_SECRET?.trim();
  if (secret) return createHash('sha256').update(secret).digest();
  const file = secretFile(dataRoot);
  if (!fs.existsSync(file)) return null;
  const text = fs.readFileSync(file, 'utf8').trim();
  if (!/^[\da-f]{64}$/i.test(text)) throw new Error(`${file} 已损坏，请从备份恢复`);
  return Buffer.from(text, 'hex');
}

/** The same, made when there is none yet. */
export function openVaultKey(dataRoot: string): Buffer {
  const known = findVaultKey(dataRoot);
  if (known) return known;
  const made = randomBytes(32);
  replaceFile(secretFile(dataRoot), `${made.toString('hex')}\n`, { private: true });
  return made;
}

const secretFile = (dataRoot: string) => path.join(dataRoot, 'appkey-secret');
