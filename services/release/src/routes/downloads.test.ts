/*
 * Checks what the public and administrators get from the download, check and checksum routes of a
 * running service. The first test covers refusals, ranges, headers and the download counter, the
 * second the redirects to an object storage, the third what clients are told about updates.
 * Counters and the current release carry over from one step to the next, so the expected numbers
 * depend on every request before them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startReleases } from '#tests/releases';

/**
 * 2 + 998 = 1000 bytes, so the last valid offset is 999 and a range from 1000 is answered with
 * 416.
 */
const MZ = Buffer.concat([Buffer.from('MZ'), Buffer.alloc(998, 'x')]);
const admin = { 'x-release-token': 'release-token' };

test('the public gets the current release, and each download counts once', async (t) => {
  const service = await startReleases(t);
  const { get, send } = service;
  // Leaves one build for each answer: 0.4.0 archived by its successor, 0.5.0 current, 0.6.0
  // offline and 0.7.0 still in development.
  await service.publish('0.4.0', MZ);
  const release = await service.publish('0.5.0', MZ);
  await service.publish('0.6.0', MZ);
  await service.takeOffline('0.6.0');
  // The content begins with PK instead of MZ, and the download is later named .zip for it.
  await service.upload('0.7.0-dev.1', Buffer.from('PK'));
  const at = `/release/dl/0.5.0/${release.file}`;
  // The encoded slash in ..%2Fstate is decoded and taken as part of a version name, which is then
  // not found, even for an administrator.
  const cases: [path: string, headers: Record<string, string>, status: number, says: unknown][] = [
    ['/release/dl/0.9.0', {}, 404, '0.9.0 不存在'],
    ['/release/dl/..%2Fstate', admin, 404, '../state 不存在'],
    ['/release/dl/0.5.0/other.exe', {}, 404, '0.5.0 不存在'],
    ['/release/dl/0.6.0', {}, 410, '0.6.0 已下架，请到官网下载当前发布版'],
    ['/release/dl/0.7.0-dev.1', {}, 403, '0.7.0-dev.1 是开发版，只有发布版可以公开下载'],
    ['/release/dl/0.4.0', {}, 410, '0.4.0 已归档，官网只提供最新发布版 0.5.0 的下载'],
    ['/release/dl/0.4.0', admin, 200, undefined],
    ['/release/dl/0.5.0', {}, 200, undefined],
    [at, { range: 'bytes=0-99' }, 206, undefined],
    [at, { range: 'bytes=100-' }, 206, undefined],
    [at, { range: 'bytes=1000-' }, 416, undefined],
  ];
  for (const [path, headers, status, says] of cases) {
    const reply = await get(path, headers);
    assert.deepEqual([reply.status, reply.body.message], [status, says], path);
  }
  const head = await send('HEAD', '/release/dl/0.5.0', undefined, { 'x-release-token': '' });
  const told = (names: string[]) => names.map((name) => head.headers.get(name));
  assert.deepEqual(told(['content-length', 'x-release-sha256', 'content-type', 'cache-control']), [
    '1000',
    release.sha256,
    'application/octet-stream',
    'no-store',
  ]);
  const zip = await get('/release/dl/0.7.0-dev.1', admin);
  assert.match(zip.headers.get('content-disposition')!, /filename="qz-tarnello-0.7.0-dev.1-win-x64.zip"/);
  const { body } = await get('/release/api/v1/releases/0.5.0');
  // A full request, two served ranges and a HEAD have reached 0.5.0, yet the counter stands at 2:
  // not every request is a download.
  assert.deepEqual([body.downloads, body.downloadKey], [2, `0.5.0/${release.file}`]);
  const { body: old } = await get('/release/api/v1/releases/0.4.0');
  // An administrator did fetch 0.4.0 above, but that is not counted.
  assert.equal(old.downloads, 0);

  await Promise.all(Array.from({ length: 20 }, () => get('/release/dl/0.5.0')));
  // 2 from before and 20 sent together make 22; a lost update would show as a smaller number.
  assert.equal((await get('/release/api/v1/latest')).body.downloads, 22);
});

test('with an object storage the public is sent there', async (t) => {
  const service = await startReleases(t, { RELEASE_PUBLIC_BASE: 'https://get.example/' });
  const { file } = await service.publish('0.5.0', MZ);
  const file2 = '安装 包.exe';
  const signature = service.sign('ab'.repeat(32));
  // Only the description of the installer is sent, never its bytes.
  const stored = { file: file2, size: 5, sha256: 'ab'.repeat(32), signature };
  await service.send('POST', '/release/api/v1/admin/releases/0.6.0-dev.1/register', stored);
  const target = async (path: string, headers = {}) => {
    const reply = await service.get(path, headers);
    return [reply.status, reply.headers.get('location')];
  };
  const moved = [302, `https://get.example/artifacts/0.5.0/${file}`];
  assert.deepEqual(await target('/release/dl/0.5.0'), moved);
  // The installer was uploaded to the service, so an administrator gets it from there and is not
  // redirected.
  assert.deepEqual(await target('/release/dl/0.5.0', admin), [200, null]);
  const there = `https://get.example/artifacts/0.6.0/${encodeURIComponent(file2)}`;
  // For the registered build an administrator is redirected too. Its folder is 0.6.0, without the
  // -dev.1, and the blank and the Chinese letters of the file name are encoded.
  assert.deepEqual(await target('/release/dl/0.6.0-dev.1', admin), [302, there]);
  // The public redirect counts as a download, the administrator's does not.
  assert.equal((await service.get('/release/api/v1/latest')).body.downloads, 1);
});

test('clients learn of a release as soon as it is one, and of nothing else', async (t) => {
  const service = await startReleases(t);
  const check = async (query = '') => {
    const { updateAvailable, current, latest } = (await service.get(`/release/api/v1/check${query}`)).body;
    return [updateAvailable, current, latest?.version ?? null];
  };
  // A client that names no version is taken for 0.0.0, and without a release there is nothing to
  // update to.
  assert.deepEqual(await check(), [false, '0.0.0', null]);
  assert.equal((await service.get('/release/api/v1/latest')).status, 404);
  await service.upload('0.6.0-dev.1', MZ);
  assert.deepEqual(await check(), [false, '0.0.0', null]);
  await service.publish('0.5.0', MZ);
  assert.deepEqual(await check(), [true, '0.0.0', '0.5.0']);
  // A candidate ranks below its release, so 0.5.0-rc.2 is offered 0.5.0, while 0.6.0-dev.1 is
  // already ahead of it.
  assert.deepEqual(await check('?current=0.5.0-rc.2'), [true, '0.5.0-rc.2', '0.5.0']);
  assert.deepEqual(await check('?current=0.6.0-dev.1'), [false, '0.6.0-dev.1', '0.5.0']);
  assert.deepEqual(await check('?platform=harmony'), [false, '0.0.0', null]);
  await service.takeOffline('0.5.0');
  // Once the only release is offline, latest is empty again, even for a client that runs it.
  assert.deepEqual(await check('?current=0.5.0'), [false, '0.5.0', null]);

  assert.equal((await service.get('/release/api/v1/releases/0.6.0-dev.1')).body.message, '该版本未发布');
  // The checksum route answers for a development build too, unlike the release route above: 64 hex
  // digits and a line break.
  assert.match((await service.get('/release/sha256/0.6.0-dev.1')).body, /^[\da-f]{64}\n$/);
});
