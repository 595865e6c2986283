/*
 * Runs an HTTP server over a list of releases kept in memory, which the test changes through the
 * returned object while requests read it. The update check and the downloads both ask `current`
 * which release a platform has, so publishing or taking one offline shows in the next request.
 * Requests leave their traces in `checks` and `downloads`, and a download also uses up an entry of
 * `breakAfter`.
 */
import { createPrivateKey } from 'node:crypto';
import { createServer, type ServerResponse } from 'node:http';
import type { TestContext } from 'node:test';
import { generateKeyPair, sha256Hex, signBytes } from '#artifact';
import { compareVersions, Refusal } from '#common';
import { answer, createService, type RouteContext, requestedRange, route } from '#server';
import { serve } from '../support.ts';

/**
 * Stands for the client release service as far as clients ask it: the update check and the downloads. It publishes only
 * what the service would, and hands out only the current release of a platform.
 */
export interface ReleasesDouble {
  url: string;
  /** For `DAVUDOV_UPDATE_FEED`. */
  feed: string;
  /** For `DAVUDOV_UPDATE_DOWNLOAD_BASE`. */
  downloadBase: string;
  /** The public key of the release manager, as PEM text. */
  trustKey: string;
  /**
   * In the order of publishing, with offline and outdated ones kept, since a download tells these
   * apart from unknown versions.
   */
  releases: PublishedRelease[];
  /** Each download so far: `GET 1.2.0 bytes=100-`. */
  downloads: string[];
  /** How many times the update check was asked. */
  checks: number;
  /** Each entry breaks the line of one download after so many bytes. */
  breakAfter: number[];
  /** Puts a signed installer through all reviews; it becomes the current release. */
  publish(version: string, installer: Buffer, details?: ReleaseDetails): PublishedRelease;
  /** The version before it becomes the current one. */
  takeOffline(version: string): void;
}

export interface ReleaseDetails {
  platform?: string;
  notes?: string;
  changelog?: { type: string; text: string }[];
  mandatory?: boolean;
  minFrom?: string;
  /** As a service that accepts unsigned builds does it. */
  unsigned?: boolean;
}

export interface PublishedRelease extends Required<Omit<ReleaseDetails, 'unsigned'>> {
  version: string;
  status: 'published' | 'offline';
  file: string;
  size: number;
  sha256: string;
  signatureB64: string;
  publishedAt: string;
  downloads: number;
  /** What lies in the store. It can be tampered with. */
  bytes: Buffer;
}

/**
 * The HTTP status for each reason that a `Refusal` here may carry.
 */
const STATUSES = { not_found: 404, not_published: 403, gone: 410, archived: 410 };
const byStage = compareVersions('stages');
const PIECE = 64 * 1024;

export async function startReleases(t: TestContext): Promise<ReleasesDouble> {
  const { publicPem, privatePem } = generateKeyPair();
  const key = createPrivateKey(privatePem);
  // Worked out anew for each request instead of being stored. `filter` makes a new array, so the
  // sorting leaves `releases` in its order. Undefined when the platform has nothing published.
  const current = (platform = 'win-x64') =>
    double.releases
      .filter((one) => one.platform === platform && one.status === 'published')
      .sort((a, b) => byStage(b.version, a.version))[0];

  const double: ReleasesDouble = {
    url: '',
    feed: '',
    downloadBase: '',
    trustKey: publicPem,
    releases: [],
    downloads: [],
    checks: 0,
    breakAfter: [],
    publish(version, installer, { unsigned, ...details } = {}) {
      // The first two bytes decide what the installer is, and with it the extension of `file`.
      const kind = installer.subarray(0, 2).toString('latin1');
      if (!/^\d+\.\d+\.\d+$/.test(version)) throw new Error(`${version} is no release`);
      // A version can exist once across all platforms, because downloads look it up by version
      // alone.
      if (double.releases.some((one) => one.version === version)) throw new Error(`${version} exists`);
      if (kind !== 'MZ' && kind !== 'PK') throw new Error('neither a Windows program nor a ZIP file');
      // The signature is made over the hexadecimal text of this hash, not over the installer's
      // bytes, so whoever verifies it must hash first and then check the text.
      const sha256 = sha256Hex(installer);
      const release: PublishedRelease = {
        platform: 'win-x64',
        notes: `这是 ${version}`,
        changelog: [{ type: 'fix', text: '修复' }],
        mandatory: false,
        minFrom: '0.0.0',
        ...details,
        version,
        status: 'published',
        file: `qz-tarnello-${version}-${details.platform ?? 'win-x64'}.${kind === 'PK' ? 'zip' : 'exe'}`,
        size: installer.length,
        sha256,
        signatureB64: unsigned ? '' : signBytes(key, Buffer.from(sha256)),
        publishedAt: new Date().toISOString(),
        downloads: 0,
        bytes: installer,
      };
      double.releases.push(release);
      return release;
    },
    takeOffline: (version) => {
      // Throws when the version was never published.
      double.releases.find((one) => one.version === version)!.status = 'offline';
    },
  };

  async function download({ req, res, params }: RouteContext): Promise<void> {
    const { version = '', file } = params;
    const release = double.releases.find((one) => one.version === version);
    // Noted before any check, so refused downloads and `HEAD` requests are in the list too. `trim`
    // removes the space that a missing range leaves.
    double.downloads.push(`${req.method} ${version} ${req.headers.range ?? ''}`.trim());
    if (!release || (file && file !== release.file)) throw new Refusal('not_found', `${version} 不存在`);
    if (release.status === 'offline') throw new Refusal('gone', `${version} 已下架，请到官网下载当前发布版`);
    // The order of the checks decides the reason: an offline release is `gone` even when a newer
    // one exists, and only one still published can be `archived`.
    const newest = current(release.platform);
    if (newest !== release) throw new Refusal('archived', `${version} 已归档，官网只提供最新发布版 ${newest?.version}`);
    const range = requestedRange(req.headers.range, release.bytes.length);
    if (range === 'unsatisfiable') {
      res.writeHead(416, { 'content-range': `bytes */${release.bytes.length}` }).end();
      return;
    }
    // Both ends are inclusive, hence the `+ 1` below. For 1000 bytes and a range from 100 to 999,
    // 900 bytes go out with status 206 and `bytes 100-999/1000`. Without a range the whole file
    // goes out with 200.
    const { start, end } = range ?? { start: 0, end: release.bytes.length - 1 };
    // A download resumed further on is not counted again; one that starts over at byte 0 is.
    if (start === 0 && req.method === 'GET') release.downloads++;
    res.writeHead(range ? 206 : 200, {
      'content-type': 'application/octet-stream',
      'content-length': end - start + 1,
      'content-disposition': `attachment; filename="${release.file}"`,
      'x-release-sha256': release.sha256,
      ...(range && { 'content-range': `bytes ${start}-${end}/${release.bytes.length}` }),
    });
    // `HEAD` ends here and leaves `breakAfter` alone, so the entry waits for the next `GET` that
    // sends bytes.
    if (req.method === 'HEAD') res.end();
    else await send(res, release.bytes.subarray(start, end + 1), double.breakAfter.shift());
  }

  const service = createService({
    envelope: { success: (data) => data, refusal: ({ reason, message }) => ({ error: reason, message }), indent: 2 },
    statuses: STATUSES,
    routes: [
      route('GET', '/release/api/v1/check', {}, ({ query }) => {
        double.checks++;
        const latest = current(query.platform);
        const asking = query.current ?? '0.0.0';
        // False when the platform has no release, and also when the client is as new as the latest
        // or newer. A client that names no version counts as `0.0.0`.
        const updateAvailable = latest !== undefined && byStage(latest.version, asking) > 0;
        return answer({ body: { updateAvailable, current: asking, latest: latest ? publicView(latest) : null } });
      }),
      route('GET|HEAD', '/release/dl/:version', { raw: true }, download),
      route('GET|HEAD', '/release/dl/:version/:file', { raw: true }, download),
    ],
  });
  // The address is known only once the server listens, so the fields that were empty until now are
  // filled in before the double is handed out.
  double.url = await serve(t, createServer(service.handle));
  double.feed = `${double.url}/release/api/v1/check`;
  double.downloadBase = `${double.url}/release/dl/`;
  return double;
}

/**
 * Leaves the stored bytes out of the answer and derives the signature fields from `signatureB64`,
 * which is empty for an unsigned build.
 */
function publicView({ bytes: _, ...release }: PublishedRelease) {
  const { version, file, signatureB64 } = release;
  return {
    ...release,
    base: version,
    storage: 'local',
    downloadKey: `${version}/${file}`,
    signature: signatureB64 ? 'ed25519' : 'none',
    signedBy: signatureB64 ? 'release-key' : '',
    build: {},
    requirements: {},
  };
}

/** Sends bytes piece by piece, and breaks the line after `limit` of them. */
async function send(res: ServerResponse, bytes: Buffer, limit = Number.POSITIVE_INFINITY): Promise<void> {
  // `limit` counts from the first byte sent, not from the start of the file. With a limit of
  // 100000, a piece of 65536 bytes goes out and then one of 34464. Waiting for each write lets the
  // bytes before the break leave first.
  for (let at = 0; at < Math.min(bytes.length, limit) && !res.destroyed; at += PIECE) {
    await new Promise((sent) => res.write(bytes.subarray(at, Math.min(at + PIECE, limit)), sent));
  }
  // The head has already promised the full length, so the client sees a body that is too short. A
  // limit that reaches the end or lies beyond it breaks nothing.
  if (limit < bytes.length) res.destroy();
  else res.end();
}
