/*
 * Adds the market's signature to a version that was stored without one. The record decides whether
 * there is anything to do; then the stored package is signed, the signature goes to its own file,
 * and the record is updated last.
 */
import fs from 'node:fs';
import { describeError, replaceFile } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import type { Settings } from '../../settings.ts';
import { readMeta, serializeMetaWrite, sigPath, storedArtifactPath, updateMeta } from '../../store.ts';
import type { Signing } from './signing.ts';
import { signatureMeta } from './uploads.ts';

interface CoSigned {
  /** The record as it is now; null when there is none. */
  meta: VersionMeta | null;
  /**
   * True only when this very call signed; a version signed earlier gives false with
   * `already_signed`.
   */
  signed: boolean;
  reason: 'ok' | 'meta_not_found' | 'already_signed' | 'no_sign_key' | 'sign_failed';
}

/** Signs a stored version that nobody has signed yet. It never fails: the review's own check judges the signature. */
export function signIfNeeded(
  { settings: { dataRoot }, signing }: { settings: Pick<Settings, 'dataRoot'>; signing: Signing },
  appId: string,
  version: string,
): Promise<CoSigned> {
  // Reading, checking and writing share one turn, so that the decision rests on the record that is
  // then updated.
  return serializeMetaWrite(appId, version, async () => {
    const meta = await readMeta(dataRoot, appId, version);
    const unsigned = (reason: CoSigned['reason']): CoSigned => ({ meta, signed: false, reason });
    if (!meta) return unsigned('meta_not_found');
    // Asked before the key, so a signed version reports `already_signed` even where the market has
    // no key.
    if (meta.trusted === true) return unsigned('already_signed');
    if (!signing.signKey) return unsigned('no_sign_key');
    try {
      const signature = signing.marketSignature(fs.readFileSync(storedArtifactPath(dataRoot, meta)));
      // The file comes before the record. If either write fails, the record isn't marked trusted
      // by this step, and a later call can sign again.
      replaceFile(sigPath(dataRoot, appId, version), signature.signatureB64);
      const signed = await updateMeta(dataRoot, appId, version, signatureMeta(signature));
      const key = signing.signPubFingerprint.slice(0, 8);
      console.log(`[market] 代签 ${appId}@${version}（市场私钥，指纹 ${key}…）`);
      return { meta: signed, signed: true, reason: 'ok' };
    } catch (error) {
      console.error(`[market] 代签失败 ${appId}@${version}: ${describeError(error)}`);
      // Hands back the record as read at the start, not a half-finished update.
      return unsigned('sign_failed');
    }
  });
}
