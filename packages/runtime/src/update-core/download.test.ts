import assert from 'node:assert/strict';
import { createPublicKey } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { generateKeyPair } from '#artifact';
import {
  classifyNetworkError,
  type DownloadProgress,
  downloadArtifact,
  loadTrustRoot,
  promoteDownload,
  resolveDownloadUrl,
  sha256Hex,
  verifyArtifact,
} from '#runtime/update-core';
import { startUpstream } from '#tests/doubles/upstream';
import { startReleases } from '#tests/releases';
import { tempDir } from '#tests/support';

const installer = Buffer.concat([Buffer.from('MZ'), Buffer.alloc(700_000, 'installer ')]);

test('an installer comes in pieces over a line that breaks, and only the published bytes pass', async (t) => {
  const releases = await startReleases(t);
  const release = await releases.publish('1.2.0', installer);
  const dest = path.join(tempDir(t), 'downloads', 'setup.exe');
  const url = `${releases.downloadBase}1.2.0/${release.file}`;
  const seen: DownloadProgress[] = [];
  const fetchIt = () =>
    downloadArtifact({ url, dest, expectedSize: release.size, onProgress: (progress) => seen.push(progress) });
  releases.breakAfter = [200_000, 300_000];
  const ranges = [''];
  for (let broken = 0; broken < 2; broken++) {
    await assert.rejects(fetchIt(), (error) => classifyNetworkError(error) === 'connect');
    ranges.push(` bytes=${fs.statSync(`${dest}.part`).size}-`);
  }
  const { resumedFrom, bytes, status } = await fetchIt();
  assert.deepEqual([bytes, status], [installer.length, 206]);
  assert.deepEqual(
    releases.downloads,
    ranges.map((range) => `GET 1.2.0${range}`),
  );
  assert.ok(resumedFrom > 200_000);
  assert.deepEqual(seen.at(-1), { received: installer.length, total: installer.length, percent: 100 });
  assert.ok(seen.every((one, i) => one.received > (seen[i - 1]?.received ?? 0)));

  assert.deepEqual(await fetchIt(), { ok: true, resumedFrom: bytes, bytes, status: 416 });
  assert.ok(!fs.existsSync(dest));
  assert.equal(promoteDownload(dest), dest);
  const publicKey = createPublicKey(releases.trustKey);
  const verify = (change = {}) => verifyArtifact({ ...release, file: dest, publicKey, ...change });
  assert.deepEqual(await verify(), { ok: true, actualSha256: release.sha256, actualSize: bytes });
  const short = Buffer.from(release.signatureB64, 'base64').subarray(1).toString('base64');
  const refused: [change: object, reason: string, detail?: string][] = [
    [{ file: `${dest}x` }, 'size', '文件不存在'],
    [{ size: 5 }, 'size', `${bytes} != 5`],
    [{ sha256: 'ab' }, 'sha256', release.sha256],
    [{ publicKey: null }, 'no_trust_root'],
    [{ signatureB64: short }, 'signature'],
    [{ publicKey: createPublicKey(generateKeyPair().publicPem) }, 'signature'],
  ];
  for (const [change, reason, detail] of refused) {
    const result = await verify(change);
    assert.deepEqual(result.ok || [result.reason, result.detail], [reason, detail]);
  }
  assert.equal(loadTrustRoot(dest), null);
});

test('what lies there already is used only where it can be a beginning', async (t) => {
  const text = 'the whole file';
  const server = await startUpstream(t, { 'GET /file': { body: text } });
  const dest = path.join(tempDir(t), 'file');
  const download = async (partial: string, expectedSize = text.length) => {
    fs.writeFileSync(`${dest}.part`, partial);
    const { resumedFrom } = await downloadArtifact({ url: `${server.url}/file`, dest, expectedSize });
    return [server.requests.at(-1)?.headers.range, resumedFrom, fs.readFileSync(`${dest}.part`, 'utf8')];
  };
  // This server knows no ranges: it sends everything again.
  assert.deepEqual(await download('the who'), ['bytes=7-', 0, text]);
  assert.deepEqual(await download(`${text} and more`), [undefined, 0, text]);
  assert.deepEqual(await download('x', 0), ['bytes=1-', 0, text]);
});

test('a download that stands still or is refused ends with a kind, and keeps what it has', async (t) => {
  const server = await startUpstream(t, { 'GET /silent': { hang: true }, 'GET /gone': { status: 410 } });
  const dest = path.join(tempDir(t), 'file');
  fs.writeFileSync(`${dest}.part`, 'abc');
  const stuck: typeof fetch = async (_, init) =>
    new Response(
      new ReadableStream({
        start(body) {
          body.enqueue(Buffer.from('def'));
          init!.signal!.addEventListener('abort', () => body.error(init!.signal!.reason));
        },
      }),
      { status: 206 },
    );
  const kindOf = (at: string, options = {}) =>
    downloadArtifact({ url: server.url + at, dest, expectedSize: 9, ...options }).then(
      () => 'ok',
      (error) => `${classifyNetworkError(error)} ${error.message}`,
    );
  assert.equal(await kindOf('/silent', { timeoutMs: 100 }), 'timeout 连接更新服务超时');
  assert.equal(
    await kindOf('/silent', { signal: AbortSignal.timeout(50) }).then((text) => text.split(' ')[0]),
    'timeout',
  );
  assert.equal(await kindOf('/gone'), 'http HTTP 410');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const begun = Promise.withResolvers<void>();
  const download = kindOf('/x', { fetchImpl: stuck, idleTimeoutMs: 100, onProgress: () => begun.resolve() });
  await begun.promise;
  t.mock.timers.tick(100);
  assert.equal(await download, 'timeout 下载超时（长时间无数据）');
  assert.equal(fs.readFileSync(`${dest}.part`, 'utf8'), 'abcdef');
});

test('installers come from allowed hosts, from the feed’s own, or from this machine', () => {
  const config = {
    downloadBase: 'https://get.example/artifacts//',
    allowedHosts: ['get.example'],
    feed: ['https://feed.example:8443/check'],
  };
  const cases: [latest: { url?: string; downloadKey?: string }, answer: string][] = [
    [{ downloadKey: '/1.0.0/a.exe' }, 'https://get.example/artifacts/1.0.0/a.exe'],
    [{ downloadKey: 'a', url: 'https://feed.example:8443/b' }, 'https://feed.example:8443/b'],
    [{ url: 'http://127.0.0.1:1/b' }, 'http://127.0.0.1:1/b'],
    [{ url: 'https://feed.example/b' }, '下载地址不在白名单：feed.example'],
    [{ url: 'http://get.example/b' }, '下载地址不在白名单：get.example'],
    [{ url: 'file:///etc/passwd' }, '下载地址不在白名单：'],
    [{ url: 'nowhere' }, '下载地址不合法'],
    [{}, '没有可用的下载地址'],
  ];
  for (const [latest, answer] of cases) {
    const found = resolveDownloadUrl({ url: '', downloadKey: '', ...latest }, config);
    assert.equal(found.ok ? found.url : found.error.message, answer);
  }
  assert.equal(sha256Hex('abc').slice(0, 8), 'ba7816bf');
});
