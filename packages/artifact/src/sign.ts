import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  sign,
  verify,
} from 'node:crypto';
import fs from 'node:fs';

export { sha256 as sha256Hex } from '#common';

/** The digest of a file of any size, read piece by piece. */
export async function sha256File(file: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of fs.createReadStream(file, { highWaterMark: 1 << 20 })) hash.update(piece);
  return hash.digest('hex');
}

const SIGNATURE_BYTES = 64;
// A block whose end is missing must not reach into the next one.
const PUBLIC_KEY_BLOCK = /-----BEGIN PUBLIC KEY-----(?:(?!-----BEGIN).)*?-----END PUBLIC KEY-----/gs;

/** All usable keys of a trust root. A key that was replaced stays in it, so that older packages still install. */
export function loadPublicKeys(pemPath: string): KeyObject[] {
  const text = fs.readFileSync(pemPath, 'utf8');
  const keys = (text.match(PUBLIC_KEY_BLOCK) ?? [text]).flatMap((pem) => {
    try {
      return [createPublicKey(pem)];
    } catch {
      return [];
    }
  });
  if (keys.length === 0) throw new Error(`公钥文件里没有可用的 PEM 公钥：${pemPath}`);
  return keys;
}

export function loadPublicKey(pemPath: string): KeyObject {
  return loadPublicKeys(pemPath)[0]!;
}

export function loadPrivateKey(pemPath: string): KeyObject {
  return createPrivateKey(fs.readFileSync(pemPath, 'utf8'));
}

export function generateKeyPair(): { publicPem: string; privatePem: string } {
  const pair = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  return { publicPem: pair.publicKey, privatePem: pair.privateKey };
}

/** The Ed25519 signature of the whole bytes, as base64 text. */
export function signBytes(privateKey: KeyObject, buf: Uint8Array): string {
  return sign(null, buf, privateKey).toString('base64');
}

export function verifyBytes(publicKey: KeyObject, buf: Uint8Array, signatureB64: string | null | undefined): boolean {
  if (!signatureB64) return false;
  try {
    const signature = Buffer.from(signatureB64.trim(), 'base64');
    if (signature.length !== SIGNATURE_BYTES || publicKey.asymmetricKeyType !== 'ed25519') return false;
    return verify(null, buf, publicKey, signature);
  } catch {
    return false;
  }
}

/** Whether any of the keys verifies the signature. */
export function verifyAny(
  keys: KeyObject | KeyObject[] | null | undefined,
  buf: Uint8Array,
  signatureB64: string | null | undefined,
): boolean {
  return [keys ?? []].flat().some((key) => verifyBytes(key, buf, signatureB64));
}
