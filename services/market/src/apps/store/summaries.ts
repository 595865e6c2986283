/*
 * Turns the records of one app into the summary and the rows that lists show. summaryOf describes
 * the app by its highest version and takes the published fields from the highest published one,
 * while rowOf fills in what a record lacks. The order of the records is the caller's duty.
 */
import { textOf } from '#common';
import type { ManifestType } from '#contracts/manifest';
import type { AppSummary, VersionMeta, VersionRow } from '#contracts/market-apps';
import { downloadable, statusLabel } from './statuses.ts';

/** An app as lists show it. `metas` are its versions, highest first and at least one. */
export function summaryOf(appId: string, metas: VersionMeta[]): AppSummary {
  // The cast only satisfies the types: with an empty list `latest` would be undefined and the next
  // line would throw.
  const [latest] = metas as [VersionMeta];
  const { name, description, type, author, requestedCapabilities } = latest.manifest ?? {};
  // The first match is the highest published version, thanks to the order. It may be older than
  // `latest`: with 1.2.10 in dev and 1.2.9 published, this gives 1.2.9.
  const published = metas.find(({ status }) => status === 'published');
  return {
    appId,
    name: textOf(name) || appId,
    description: textOf(description),
    type: (textOf(type) || 'web') as ManifestType,
    author: textOf(author),
    latestVersion: latest.version,
    publishedVersion: published?.version ?? null,
    publishedAt: published?.publishedAt || published?.uploadedAt || null,
    publishedSize: published?.size ?? null,
    publishedTrusted: published ? published.trusted === true : null,
    requestedCapabilities: Array.isArray(requestedCapabilities) ? requestedCapabilities : [],
    updatedAt: latest.uploadedAt,
    versionCount: metas.length,
    trusted: metas.every(({ trusted }) => trusted === true),
    versions: metas.map(rowOf),
  };
}

function rowOf(meta: VersionMeta): VersionRow {
  // A record without a status counts as dev, so its row is not actionable.
  const status = meta.status || 'dev';
  return {
    version: meta.version,
    size: meta.size,
    sha256: meta.sha256,
    uploadedAt: meta.uploadedAt,
    updatedAt: meta.updatedAt || meta.uploadedAt,
    publishedAt: meta.publishedAt ?? null,
    status,
    statusLabel: statusLabel(status),
    actionable: downloadable(status),
    kind: meta.kind || 'app',
    trusted: meta.trusted === true,
    downloads: meta.downloads || 0,
    signature: meta.signature || 'none',
    signatureB64: meta.signatureB64 || '',
    reviews: Array.isArray(meta.reviews) ? meta.reviews : [],
    pipeline: meta.pipeline ?? null,
    artifactFormat: meta.artifactFormat || 'vapp',
  };
}
