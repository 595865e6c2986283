import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { openZipFile } from '#artifact';
import type { VersionMeta } from '#contracts/market-apps';
import { type Content, fileContent, sendContent } from '#server';
import { bumpDownloads, serializeMetaWrite, storedArtifactPath } from '../../store.ts';
import type { NativeDeliverable } from './native.ts';

/** The package of a version under the name by which people know it. */
export function packageDelivery(dataRoot: string, meta: VersionMeta): NativeDeliverable {
  const { appId, version, artifactFormat, artifactExt } = meta;
  const ownExtension = artifactFormat === 'raw' && artifactExt?.toLowerCase();
  const extension = artifactFormat === 'webzip' ? '.zip' : ownExtension || '.vapp';
  const filename = `${appId}-${version}${extension}`;
  return { file: storedArtifactPath(dataRoot, meta), filename, contentType: 'application/octet-stream' };
}

/** Sends it as a file to keep and counts that. False when it is gone; nothing is written then. */
export async function sendDownload(
  { req, res }: { req: IncomingMessage; res: ServerResponse },
  dataRoot: string,
  { appId, version }: VersionMeta,
  { file, entry, filename, contentType }: NativeDeliverable,
  headers: OutgoingHttpHeaders,
): Promise<boolean> {
  const found = await (entry ? entryContent(file, entry) : fileContent(file));
  if (!found) return false;
  const counted: Content = {
    ...found,
    stream(range) {
      if (range.start === 0) count(dataRoot, appId, version); // the rest of a download that broke off is no second one
      return found.stream(range);
    },
  };
  try {
    await sendContent(req, res, counted, {
      'content-type': contentType,
      'content-disposition': `attachment; filename="${filename}"`,
      'cache-control': 'no-store',
      ...headers,
    });
    return true;
  } finally {
    await found.close();
  }
}

/** Nobody waits for it, and a download counts for its reader also when it isn't counted here. */
function count(dataRoot: string, appId: string, version: string): void {
  serializeMetaWrite(appId, version, () => bumpDownloads(dataRoot, appId, version)).catch(() => {});
}

async function entryContent(file: string, name: string): ReturnType<typeof fileContent> {
  const whole = await fileContent(file);
  if (!whole) return null;
  await whole.close();
  const zip = await openZipFile(file);
  try {
    return { ...(await zip.entry(name)), etag: whole.etag, close: zip.close };
  } catch {
    await zip.close();
    return null;
  }
}
