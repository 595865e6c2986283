import { Refusal } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { verifyAny } from '../../sign.ts';
import type { CoSignature, Signing } from './signing.ts';

/** The signature of a version: its uploader's, the market's own, or none. */
type UploadSignature =
  CoSignature | { trusted: true; signedBy: 'uploader'; signatureB64: string } | { trusted: false; signatureB64: '' };

/**
 * Decides what signature an upload is stored with. `sent` is what came along, made over the very bytes that came. Only
 * developers may leave signing to the market at the time of publishing.
 */
export function resolveUploadSignature(
  signing: Signing,
  bytes: Uint8Array,
  { sent, byDeveloper }: { sent: string; byDeveloper: boolean },
): UploadSignature {
  if (sent) {
    if (verifyAny(signing.trustPubKeys, bytes, sent))
      return { trusted: true, signedBy: 'uploader', signatureB64: sent };
    const how = '请用本环境私钥对上传的原始字节签名，并放在 X-Market-Signature';
    throw new Refusal('signature_invalid', `签名校验失败：${how}`);
  }
  if (signing.signKey) return signing.marketSignature(bytes);
  if (signing.trustPubKeys.length > 0 && !byDeveloper) {
    const who = '开发者账号上传可不带，发布时由市场代签';
    throw new Refusal('signature_invalid', `管理员上传必须带 X-Market-Signature；${who}`);
  }
  return { trusted: false, signatureB64: '' };
}

type SignatureFields = Pick<
  VersionMeta,
  'signature' | 'signatureB64' | 'trusted' | 'signedBy' | 'signedAt' | 'signatureFingerprint'
>;

/** What the record of a version says of its signature. Only the market's own names who made it. */
export function signatureMeta(outcome: UploadSignature): SignatureFields {
  const { trusted, signatureB64 } = outcome;
  const fields = { signature: trusted ? 'ed25519' : 'none', signatureB64, trusted } as const;
  if (!trusted || outcome.signedBy !== 'market') return fields;
  const { signedBy, signedAt, signatureFingerprint } = outcome;
  return { ...fields, signedBy, signedAt, signatureFingerprint };
}
