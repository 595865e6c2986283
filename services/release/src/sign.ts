import type { KeyObject } from 'node:crypto';
import { signBytes, verifyBytes } from '#artifact';

/**
 * An installer is signed by its digest: Ed25519 over the 64 lower-case hexadecimal digits of its SHA-256. So neither who
 * signs nor who verifies reads hundreds of megabytes a second time. Clients verify the same signature.
 */
export { generateKeyPair, loadPrivateKey, loadPublicKey, sha256File, sha256Hex } from '#artifact';

export function signDigest(privateKey: KeyObject, sha256: string): string {
  return signBytes(privateKey, Buffer.from(sha256));
}

export function verifyDigest(publicKey: KeyObject, sha256: string, signatureB64: string | null | undefined): boolean {
  return verifyBytes(publicKey, Buffer.from(sha256), signatureB64);
}
