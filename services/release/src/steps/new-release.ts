import type { KeyObject } from 'node:crypto';
import { asRecord, isRecord, parseJson, Refusal, textOf } from '#common';
import type { ClientRelease, ReleaseChange, ReleaseReview } from '#contracts/releases';
import { verifyDigest } from '../sign.ts';
import { baseVersion, isValidVersion } from '../store.ts';

/** What people say about a build. */
export type Details = Pick<
  ClientRelease,
  'notes' | 'changelog' | 'build' | 'requirements' | 'mandatory' | 'minFrom'
> & {
  actor: string;
  signedBy: string;
};

export function readDetails(given: Record<string, unknown>): Details {
  const minFrom = textOf(given.minFrom) || '0.0.0';
  // Clients that can't read it would take the whole answer for damaged, and none would update any more.
  if (!isValidVersion(minFrom)) throw new Refusal('bad_request', `minFrom 不是版本号：${minFrom}`);
  return {
    actor: textOf(given.actor),
    signedBy: textOf(given.signedBy),
    notes: textOf(given.notes),
    changelog: changesIn(given.changelog),
    build: asRecord(given.build),
    requirements: asRecord(given.requirements),
    mandatory: Boolean(given.mandatory),
    minFrom,
  };
}

/** The details that an upload carries in a header: base64 of JSON. Whatever is no record counts as an empty one. */
export function readDetailsHeader(header: string): Details {
  return readDetails(asRecord(parseJson(Buffer.from(header, 'base64').toString('utf8'))));
}

/** One entry for each item of a list, or for each line of a text. */
function changesIn(changelog: unknown): ReleaseChange[] {
  const items = Array.isArray(changelog) ? changelog : textOf(changelog).split('\n').map(textOf).filter(Boolean);
  return items.map((item) => {
    if (typeof item === 'string') return { type: '', text: item };
    if (!isRecord(item)) throw new Refusal('bad_request', '变更记录里有无法识别的条目');
    return { type: textOf(item.type), text: textOf(item.text) };
  });
}

type Signature = Pick<ClientRelease, 'signature' | 'signatureB64' | 'signedBy' | 'trusted'>;

/** Without a key to verify it by, a signature says nothing and is dropped. */
export function checkSignature(
  trustKey: KeyObject | null,
  sha256: string,
  { given, signer, refusal }: { given: string; signer: string; refusal: string },
): Signature {
  if (!trustKey) return { signature: 'none', signatureB64: '', signedBy: '', trusted: false };
  const signatureB64 = given.trim();
  if (!verifyDigest(trustKey, sha256, signatureB64)) throw new Refusal('signature_invalid', refusal);
  return { signature: 'ed25519', signatureB64, signedBy: signer || 'release-key', trusted: true };
}

type Installer = Signature &
  Pick<ClientRelease, 'version' | 'platform' | 'storage' | 'file' | 'originalName' | 'size' | 'sha256'>;

export const NO_REVIEW: ReleaseReview = {
  submittedAt: null,
  submittedBy: null,
  gates: {},
  decision: null,
  reviewer: null,
  comment: null,
  reviewedAt: null,
};

/** The record of a build that has just come in. `event` is the first line of its history. */
export function newRelease(
  { version, platform, ...installer }: Installer,
  { actor: _, signedBy: __, ...details }: Details,
  event: { action: string } & Record<string, unknown>,
): ClientRelease {
  const at = new Date().toISOString();
  return {
    schema: 1,
    version,
    base: baseVersion(version),
    platform,
    status: 'dev',
    ...installer,
    ...details,
    review: NO_REVIEW,
    createdAt: at,
    updatedAt: at,
    publishedAt: null,
    offlineAt: null,
    offlineReason: null,
    downloads: 0,
    history: [{ at, ...event }],
  };
}
