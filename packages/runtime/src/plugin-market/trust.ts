/*
 * Loads the public key of the market and checks signatures against it. The key is loaded anew for
 * each check, so a changed setting or key file takes effect without a restart, and without a key
 * every check fails.
 */
import type { KeyObject } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { loadPublicKey, verifyBytes } from '#artifact';
import { describeError, replaceFile } from '#common';
import { marketPaths } from './paths.ts';

/** The key that catalogue and packages are signed with: the shipped one unless `PLUGIN_TRUST_PUB` names another. */
export function loadTrustKey(root: string): { key: KeyObject | null; error: string } {
  const { state, trustPub } = marketPaths(root);
  const given = process.env.PLUGIN_TRUST_PUB?.trim() ?? '';
  try {
    // The variable may hold the key itself. It is then written to a file first, because
    // `loadPublicKey` takes a path.
    if (given.includes('-----BEGIN PUBLIC KEY-----')) {
      const file = path.join(state, 'trust.pub.pem');
      replaceFile(file, given);
      return { key: loadPublicKey(file), error: '' };
    }
    // Only a missing default key is reported as missing; a given path that does not exist ends
    // below as `trust_key_invalid`.
    if (!given && !fs.existsSync(trustPub)) return { key: null, error: 'trust_key_missing' };
    return { key: loadPublicKey(given || trustPub), error: '' };
  } catch (error) {
    return { key: null, error: `trust_key_invalid:${describeError(error)}` };
  }
}

export function verifyBuffer(root: string, buf: Uint8Array, signatureB64: string): { ok: boolean; error: string } {
  const { key, error } = loadTrustKey(root);
  if (!key) return { ok: false, error };
  return verifyBytes(key, buf, signatureB64) ? { ok: true, error: '' } : { ok: false, error: 'signature_invalid' };
}
