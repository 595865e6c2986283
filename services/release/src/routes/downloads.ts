/*
 * Hands a release's installer to GET and HEAD requests, either with a redirect to the public
 * object storage or by sending the file from the data folder. The release has to be on record
 * first; whoever is no administrator then has to pass admitDownload, and only after that is the
 * place of the bytes chosen. What administrators fetch is not counted.
 */
import fs from 'node:fs';
import { Refusal } from '#common';
import type { ClientRelease } from '#contracts/releases';
import { type RouteContext, type RouteSpec, requestedRange, route, sendFile } from '#server';
import { admitDownload, countDownload } from '../offer/downloads.ts';
import { artifactKeyOf } from '../offer/updates.ts';
import type { Parts } from '../parts.ts';
import { artifactFile, readRelease } from '../store.ts';

export function downloadRoutes({ settings, access }: Parts): RouteSpec[] {
  const { data, publicBase } = settings;

  async function download({ req, res, params }: RouteContext): Promise<void> {
    const { version = '', file } = params;
    const release = await readRelease(data, version);
    if (!release || (file !== undefined && file !== release.file)) {
      throw new Refusal('not_found', `${version} 不存在`);
    }
    const isAdmin = access.isAdmin(req);
    if (!isAdmin) await admitDownload(data, release);
    // With publicBase set, an r2 release redirects everybody, while a published one kept elsewhere
    // redirects the public but gives an administrator the local file.
    const isInBucket = release.storage === 'r2' || (release.status === 'published' && !isAdmin);
    // A HEAD fetches no bytes and a resumed download was counted before: a range from byte 0
    // counts, one from byte 500 does not.
    const counts = !isAdmin && req.method === 'GET' && asksForBeginning(req.headers.range, release.size);
    if (publicBase && isInBucket) {
      const key = artifactKeyOf(release).split('/').map(encodeURIComponent).join('/');
      res.writeHead(302, { location: `${publicBase}/artifacts/${key}`, 'cache-control': 'no-store' }).end();
      if (counts) await countDownload(data, version);
      return;
    }
    const installer = artifactFile(data, version, release.file);
    if (!fs.existsSync(installer)) {
      throw new Refusal('artifact_missing', '台账有记录但制品文件缺失（请检查数据目录）');
    }
    // The count runs while the file is being sent, so the client doesn't wait for it; the await
    // below still lets its failure surface.
    const counted = counts ? countDownload(data, version) : undefined;
    await sendFile(req, res, installer, headersOf(release));
    await counted;
  }

  return [
    route('GET|HEAD', '/release/dl/:version', { raw: true }, download),
    // What clients ask for: their download address with a release's `downloadKey`.
    route('GET|HEAD', '/release/dl/:version/:file', { raw: true }, download),
  ];
}

/** Whoever goes on with a download that broke off has been counted. */
function asksForBeginning(header: string | undefined, size: number): boolean {
  const range = requestedRange(header, size);
  return range === null || (range !== 'unsatisfiable' && range.start === 0);
}

function headersOf({ file, sha256 }: ClientRelease) {
  return {
    'content-type': 'application/octet-stream',
    'content-disposition': `attachment; filename="${file}"`,
    'cache-control': 'no-store',
    'x-release-sha256': sha256,
  };
}
