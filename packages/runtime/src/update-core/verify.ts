import type { KeyObject } from 'node:crypto';
import fs from 'node:fs';
import { loadPublicKey, sha256File, sha256Hex, verifyBytes } from '#artifact';

export { sha256File, sha256Hex };

export interface Artifact {
  file: string;
  /** 0 when nobody told it. */
  size?: number;
  sha256: string;
  signatureB64: string;
  /** The release signer's. */
  publicKey: KeyObject | null | undefined;
}

export type VerifyResult = { actualSha256?: string; actualSize?: number } & (
  | { ok: true }
  | { ok: false; reason: 'size' | 'sha256' | 'no_trust_root' | 'signature'; detail?: string }
);

/** The key in a PEM file; null when it is missing or holds none. */
export function loadTrustRoot(pemPath: string): KeyObject | null {
  try {
    return loadPublicKey(pemPath);
  } catch {
    return null;
  }
}

/** Whether a file is the installer that was published. The signature covers the digest as text, not the bytes. */
export async function verifyArtifact(artifact: Artifact): Promise<VerifyResult> {
  const { file, size = 0, sha256, publicKey } = artifact;
  const actualSize = fs.statSync(file, { throwIfNoEntry: false })?.size;
  if (actualSize === undefined) return { ok: false, reason: 'size', detail: '文件不存在' };
  if (size > 0 && actualSize !== size) return { ok: false, reason: 'size', detail: `${actualSize} != ${size}` };
  const actualSha256 = await sha256File(file);
  const actual = { actualSha256, actualSize };
  if (actualSha256 !== sha256.toLowerCase()) return { ok: false, reason: 'sha256', detail: actualSha256, ...actual };
  if (!publicKey) return { ok: false, reason: 'no_trust_root', ...actual };
  const signed = verifyBytes(publicKey, Buffer.from(actualSha256), artifact.signatureB64);
  return signed ? { ok: true, ...actual } : { ok: false, reason: 'signature', ...actual };
}
