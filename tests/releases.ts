import assert from 'node:assert/strict';
import { createPrivateKey } from 'node:crypto';
import fs from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import path from 'node:path';
import type { TestContext } from 'node:test';
import type { ClientRelease, ReleaseMeta } from '#contracts/releases';
import { createReleaseService } from '../services/release/src/service.ts';
import { readSettings } from '../services/release/src/settings.ts';
import { generateKeyPair, loadPublicKey, sha256Hex, signDigest } from '../services/release/src/sign.ts';
import { artifactFile, ensureRoot } from '../services/release/src/store.ts';
import { asking, type TestService } from './service.ts';
import { serve, tempDir } from './support.ts';

/** The real client release service within the test's own process, on a line that breaks when the test wants it to. */
export interface TestReleases extends Pick<TestService, 'url' | 'get'> {
  /** The service's data folder. */
  data: string;
  /** For `DAVUDOV_UPDATE_FEED`. */
  feed: string;
  /** For `DAVUDOV_UPDATE_DOWNLOAD_BASE`. */
  downloadBase: string;
  /** The public key of the release manager, as PEM text. */
  trustKey: string;
  /** Where the release manager's private key lies. */
  keyFile: string;
  /** The release manager's signature over a digest. */
  sign(sha256: string): string;
  /** Each download so far: `GET 1.2.0 bytes=100-`. */
  downloads: string[];
  /** How many times the update check was asked. */
  checks: number;
  /** Each entry breaks the line of one download after so many bytes. */
  breakAfter: number[];
  /** As `get` and `send` of a service, with the administrator's token. */
  send: TestService['send'];
  upload(version: string, installer: Uint8Array, given?: UploadOptions): ReturnType<TestService['send']>;
  /** Submits a build and lets it pass every gate. */
  approve(version: string): Promise<ClientRelease>;
  /** Puts a signed installer through all reviews; it becomes the current release. */
  publish(version: string, installer: Uint8Array, meta?: ReleaseMeta): Promise<ClientRelease>;
  /** The version before it becomes the current one. */
  takeOffline(version: string): Promise<void>;
  /** Changes the bytes that the service hands out. */
  tamper(release: ClientRelease, installer: Uint8Array): void;
}

export interface UploadOptions {
  meta?: ReleaseMeta;
  headers?: Record<string, string>;
}

export const ADMIN_TOKEN = 'release-token';
const GATES = ['install', 'security', 'function', 'ux', 'docs'];

/** `env` comes on top of the service's settings. */
export async function startReleases(t: TestContext, env: Record<string, string> = {}): Promise<TestReleases> {
  const folder = tempDir(t);
  const { publicPem, privatePem } = generateKeyPair();
  const trustFile = path.join(folder, 'trust.pem');
  fs.writeFileSync(trustFile, publicPem);
  const keyFile = path.join(folder, 'private.pem');
  fs.writeFileSync(keyFile, privatePem);
  const data = path.join(folder, 'data');
  const settings = readSettings({
    RELEASE_DATA: data,
    RELEASE_ADMIN_TOKEN: ADMIN_TOKEN,
    RELEASE_TRUST_PUB: trustFile,
    ...env,
  });
  await ensureRoot(data);
  const service = createReleaseService(settings, settings.trustKey ? loadPublicKey(settings.trustKey) : null);
  const url = await serve(
    t,
    createServer({ maxHeaderSize: 64 << 10 }, (req, res) => {
      const [, version] = /^\/release\/dl\/([^/]+)/.exec(req.url!) ?? [];
      if (version) releases.downloads.push(`${req.method} ${version} ${req.headers.range ?? ''}`.trim());
      if (version && releases.breakAfter.length) breakLine(res, releases.breakAfter.shift()!);
      if (req.url!.startsWith('/release/api/v1/check')) releases.checks++;
      service.handle(req, res);
    }),
  );
  const { get, send } = asking(url);
  const key = createPrivateKey(privatePem);
  const sign = (sha256: string) => signDigest(key, sha256);

  const releases: TestReleases = {
    url,
    get,
    data,
    feed: `${url}/release/api/v1/check`,
    downloadBase: `${url}/release/dl/`,
    trustKey: publicPem,
    keyFile,
    sign,
    downloads: [],
    checks: 0,
    breakAfter: [],
    send: (method, target, body, headers) => send(method, target, body, { 'x-release-token': ADMIN_TOKEN, ...headers }),
    upload(version, installer, { meta = {}, headers = {} } = {}) {
      const ending = Buffer.from(installer.subarray(0, 2)).toString() === 'PK' ? 'zip' : 'exe';
      const words: ReleaseMeta = {
        actor: 'lead',
        notes: `这是 ${version}`,
        changelog: [{ type: 'fix', text: '修复' }],
        build: { commit: 'abc1234' },
        ...meta,
      };
      return releases.send('PUT', `/release/api/v1/admin/releases/${version}`, installer, {
        'x-release-filename': `setup.${ending}`,
        'x-release-meta': Buffer.from(JSON.stringify(words)).toString('base64'),
        'x-release-signature': sign(sha256Hex(installer)),
        ...headers,
      });
    },
    async approve(version) {
      const post = async (name: string, step: string, body: object) => {
        const reply = await releases.send('POST', `/release/api/v1/admin/releases/${name}/${step}`, body);
        assert.equal(reply.status, 200, JSON.stringify(reply.body));
        return reply.body.release as ClientRelease;
      };
      const candidate = await post(version, 'submit', { actor: 'lead' });
      const gates = Object.fromEntries(GATES.map((id) => [id, { pass: true }]));
      return post(candidate.version, 'review', { decision: 'approve', reviewer: 'lead', gates });
    },
    async publish(version, installer, meta) {
      const reply = await releases.upload(`${version}-dev.1`, installer, { meta });
      assert.equal(reply.status, 201, JSON.stringify(reply.body));
      return releases.approve(`${version}-dev.1`);
    },
    async takeOffline(version) {
      const body = { reason: '装不上', actor: 'lead' };
      await releases.send('POST', `/release/api/v1/admin/releases/${version}/offline`, body);
    },
    tamper: ({ version, file }, installer) => fs.writeFileSync(artifactFile(data, version, file), installer),
  };
  return releases;
}

/** Lets so many bytes of a reply through. */
function breakLine(res: ServerResponse, limit: number): void {
  const write = res.write.bind(res) as (chunk: Buffer, done: () => void) => boolean;
  let left = limit;
  res.write = ((chunk: Buffer, encoding: unknown, done?: () => void) => {
    const callback = (typeof encoding === 'function' ? encoding : done) as () => void;
    if (chunk.length <= left) {
      left -= chunk.length;
      return write(chunk, callback);
    }
    return write(chunk.subarray(0, left), () => res.destroy());
  }) as ServerResponse['write'];
}
