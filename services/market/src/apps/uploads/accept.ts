/*
 * Takes in a version whose bytes already lie in a file. Reading the contents, checking the data
 * key and settling the signature come before any lock; admission, the version check and the
 * storing then run in one queue per data root, with the version's own write lock inside it. What
 * was learnt on the way is merged into a single record for `putArtifact`, and the pipeline hears
 * of it only once that is stored.
 */
import fs from 'node:fs';
import { serial, textOf } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import type { ReceivedFile } from '#server';
import type { WriteIdentity } from '../../people/identities.ts';
import type { Settings } from '../../settings.ts';
import { putArtifact, serializeMetaWrite } from '../../store.ts';
import { notePipeline, requestScan } from '../pipeline/dispatch.ts';
import type { DataKeyChecks } from '../review/data-keys.ts';
import type { Signing } from '../signing/signing.ts';
import { resolveUploadSignature, signatureMeta } from '../signing/uploads.ts';
import { STATUS_LABEL } from '../store/statuses.ts';
import { type Contents, kindOf, type Upload } from './contents.ts';
import { checkDataKey } from './data-key.ts';
import { readNative } from './native.ts';
import { readPackage, requireComplete } from './package.ts';
import { requireNewVersion } from './versions.ts';

interface Needed {
  settings: Settings;
  signing: Signing;
  keyChecks: DataKeyChecks;
}

interface ArrivedUpload extends Omit<Upload, 'file'> {
  file: ReceivedFile;
  /** Made by whoever packed it; empty for none. */
  signature: string;
  force: boolean;
  writer: WriteIdentity;
  /** Decides anew who may upload: others may have taken the name, or the last free place, while this one came in. */
  admit(): Promise<unknown>;
}

/** Checks a new version and stores it. A refused one leaves no trace. */
export async function acceptUpload(parts: Needed, arrived: ArrivedUpload): Promise<VersionMeta> {
  const { dataRoot } = parts.settings;
  const { appId, version, file, writer } = arrived;
  const upload: Upload = { ...arrived, file: file.file };
  const contents = upload.native ? await readNative(upload, upload.native) : await readPackage(upload);
  const dataKey = await checkDataKey(parts.keyChecks, appId, contents.manifest, upload.kind);
  const signature = signatureMeta(signatureOf(parts, arrived));

  // Removing an unpublished app waits in the same queue, so the app can't vanish between admission
  // and storing. Both take this queue first and the version locks second; the reverse order in one
  // of them could leave the two waiting for each other.
  const stored = await serial(`uploads:${dataRoot}`, async () => {
    await arrived.admit();
    return serializeMetaWrite(appId, version, async () => {
      await requireNewVersion(dataRoot, appId, version, arrived.force);
      // Comes after `requireNewVersion`, so a version that can't be replaced is reported before a
      // missing entry file. Native uploads had their entry checked in `readNative`.
      if (!upload.native) requireComplete(contents);
      const meta = { ...recordOf(arrived, contents, parts.settings.environmentId), ...signature, ...dataKey };
      // `readPackage` gives no `artifactExt`, so version 1.2.0 of a package is named `1.2.0.vapp`,
      // while an installer sent as `.msi` becomes `1.2.0.msi`.
      const name = `${version}${contents.artifactExt ?? '.vapp'}`;
      return putArtifact(dataRoot, { ...meta, ...uploaderOf(writer) }, file, signature.signatureB64, name);
    });
  });
  // Only packages are sent to be scanned; for a native upload the pipeline just gets a note of why
  // it doesn't apply.
  if (upload.native) await notePipeline(dataRoot, stored, notApplicable(stored));
  else await requestScan(parts.settings, stored);
  report(stored);
  return stored;
}

/** The whole package is in memory only here, and only one at a time: nothing is awaited between reading and signing. */
function signatureOf({ signing }: Needed, { file, signature, writer }: ArrivedUpload) {
  const bytes = wholeFile(file);
  try {
    return resolveUploadSignature(signing, bytes, { sent: signature, byDeveloper: writer.actor === 'dev' });
  } finally {
    bytes.buffer.transfer(0); // frees it now: several large uploads would otherwise wait for the collector together
  }
}

function wholeFile({ file, size }: ReceivedFile): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(size);
  const handle = fs.openSync(file, 'r');
  try {
    // One read may bring fewer bytes than there is room for, so the loop goes on from `at`: with a
    // size of 10 and a first read of 6, the next fills from offset 6. A size of 0 skips the loop
    // and gives an empty array.
    for (let at = 0; at < size; ) {
      const read = fs.readSync(handle, bytes, { offset: at });
      // A read of 0 is the end of the file; without this a file cut short would keep the loop
      // running for ever.
      if (read === 0) throw new Error(`${file} is shorter than it was`);
      at += read;
    }
    return bytes;
  } finally {
    fs.closeSync(handle);
  }
}

function recordOf(
  arrived: ArrivedUpload,
  { manifest, type, artifactFormat, artifactExt, entries }: Contents,
  environmentId: string,
): Omit<VersionMeta, 'artifactFile'> {
  const now = new Date().toISOString();
  // Both times are one instant, and `artifactExt` is left out altogether when there is none.
  // `kindOf` throws for an unknown kind, so such an upload fails here at the latest, before
  // anything is stored.
  return {
    appId: arrived.appId,
    version: arrived.version,
    kind: kindOf(arrived),
    type,
    entry: textOf(manifest.entry) || null,
    externalBuild: manifest.externalBuild === true,
    artifactFormat,
    ...(artifactExt && { artifactExt }),
    size: arrived.file.size,
    sha256: arrived.file.sha256,
    uploadedAt: now,
    updatedAt: now,
    status: 'dev',
    statusLabel: STATUS_LABEL.dev,
    reviews: [],
    environmentId,
    downloads: 0,
    manifest,
    entries,
  };
}

const uploaderOf = ({ ownerId, actor }: WriteIdentity) => ({ ownerId, uploadedBy: actor });

const notApplicable = ({ type }: VersionMeta) =>
  ({ state: 'not_applicable', reason: type === 'web' ? 'web_artifact' : 'raw_artifact' }) as const;

function report({ appId, version, kind, type, artifactExt, size, sha256, trusted }: VersionMeta): void {
  const [what, how] = artifactExt ? ['（原生直传）', `type=${type} ext=${artifactExt}`] : ['', `kind=${kind}`];
  const digest = `sha256=${sha256.slice(0, 12)}…`;
  console.log(`[market] 上传开发版${what} ${appId}@${version} ${how} ${size}B ${digest} trusted=${trusted === true}`);
}
