/*
 * Runs a real service per test and sends builds to it over HTTP, by upload and by registration of
 * what already lies in the object storage. The tests look at the replies and also at the data
 * folder: a refused, beaten or broken upload must leave nothing in tmp, and no artifact folder may
 * appear for a refused version. Steps within a test build on each other, since later requests rely
 * on the versions that earlier ones recorded.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { request } from 'node:http';
import path from 'node:path';
import { test } from 'node:test';
import { startReleases } from '#tests/releases';
import { until } from '#tests/support';
import { sha256File } from '../sign.ts';
import { artifactFile } from '../store.ts';

const MZ = Buffer.from('MZ setup');
const ADMIN = '/release/api/v1/admin/releases';

test('an upload is checked before and after it arrives, and leaves nothing behind when refused', async (t) => {
  const service = await startReleases(t, { RELEASE_MAX_UPLOAD: '1000' });
  // The name holds Chinese characters, a space and a percent sign, so the reply shows that the
  // header is decoded exactly once; the stored file gets a name made from version and platform
  // instead.
  const first = await service.upload('0.6.0-dev.1', MZ, {
    headers: { 'x-release-filename': encodeURIComponent('安装包 100%.exe') },
  });
  assert.equal(first.status, 201);
  const { originalName, file, signedBy, trusted, gates } = first.body.release;
  assert.deepEqual(
    [originalName, file, signedBy, trusted, gates.length],
    ['安装包 100%.exe', 'qz-tarnello-0.6.0-dev.1-win-x64.exe', 'lead', true, 5],
  );
  // Puts 0.5.0 out, which closes its line: the case 0.5.0-dev.2 below is refused because of it.
  await service.publish('0.5.0', MZ);

  const name = (text: string) => ({ 'x-release-filename': text });
  // Each case spoils one thing about an otherwise acceptable upload. The body of 1001 bytes is one
  // over the limit set above, and the signature is a genuine one, but for another digest than that
  // of the bytes sent.
  const cases: [version: string, body: Buffer, headers: Record<string, string>, status: number, error: string][] = [
    ['0.6.0-dev.2', MZ, { 'x-release-token': '' }, 401, 'unauthorized'],
    ['v0.6', MZ, {}, 400, 'bad_version'],
    ['..%2Fstate', MZ, {}, 400, 'bad_version'],
    ['0.6.0-dev.2', MZ, { 'x-release-platform': 'Win' }, 400, 'bad_platform'],
    ['0.6.0', MZ, {}, 409, 'version_not_dev'],
    ['0.5.0-dev.2', MZ, {}, 409, 'line_already_released'],
    ['0.6.0-dev.1', MZ, {}, 409, 'already_exists'],
    ['0.6.0-dev.1', MZ, { 'x-release-platform': 'win-arm64', 'x-release-overwrite': '1' }, 409, 'platform_mismatch'],
    ['0.6.0-dev.2', Buffer.alloc(1001, 'MZ'), {}, 413, 'payload_too_large'],
    ['0.6.0-dev.2', Buffer.alloc(0), {}, 400, 'empty_body'],
    ['0.6.0-dev.2', Buffer.from('M'), {}, 400, 'not_a_windows_executable'],
    ['0.6.0-dev.2', MZ, name('setup.ZIP'), 400, 'not_a_windows_executable'],
    ['0.6.0-dev.2', MZ, { 'x-release-signature': service.sign('ab'.repeat(32)) }, 400, 'signature_invalid'],
    ['0.6.0-dev.2', MZ, { 'x-release-meta': btoa('{"changelog":[null]}') }, 400, 'bad_request'],
    ['0.6.0-dev.2', MZ, { 'x-release-meta': btoa('{"minFrom":"0.5"}') }, 400, 'bad_request'],
  ];
  for (const [version, body, headers, status, error] of cases) {
    const reply = await service.upload(version, body, { headers });
    assert.deepEqual([reply.status, reply.body.error], [status, error], `${version} ${JSON.stringify(headers)}`);
  }
  assert.deepEqual(fs.readdirSync(path.join(service.data, 'tmp')), []);
  // Just the two accepted versions have a folder; 0.6.0-dev.2, refused for many reasons above, has
  // none.
  assert.deepEqual(fs.readdirSync(path.join(service.data, 'artifacts')).sort(), ['0.5.0', '0.6.0-dev.1']);

  await service.send('GET', '/release/dl/0.6.0-dev.1');
  // An overwrite replaces the bytes but keeps the record's first createdAt and leaves one entry in
  // its history; "MZ two" gives the size 6.
  const again = await service.upload('0.6.0-dev.1', Buffer.from('MZ two'), { headers: { 'x-release-overwrite': '1' } });
  const { createdAt, history, size } = again.body.release;
  assert.deepEqual([createdAt, history.length, size], [first.body.release.createdAt, 1, 6]);
  // Three letters without the leading MZ pass here, for the check for a Windows executable doesn't
  // apply to the platform harmony.
  assert.equal(
    (await service.upload('0.6.0-dev.3', Buffer.from('any'), { headers: { 'x-release-platform': 'harmony' } })).status,
    201,
  );
});

test('of two uploads of one version that arrive together, one wins whole', async (t) => {
  const service = await startReleases(t);
  // Each installer is 2,000,002 bytes long and filled with its own letter, so the digests differ
  // and a file mixed from two uploads would match no reply.
  const bytes = ['a', 'b', 'c'].map((letter) => Buffer.concat([Buffer.from('MZ'), Buffer.alloc(2_000_000, letter)]));
  const replies = await Promise.all(bytes.map((installer) => service.upload('0.6.0-dev.1', installer)));
  assert.deepEqual(replies.map(({ status }) => status).sort(), [201, 409, 409]);
  const { sha256, file } = replies.find(({ status }) => status === 201)!.body.release;
  assert.equal(await sha256File(artifactFile(service.data, '0.6.0-dev.1', file)), sha256);
  assert.deepEqual(fs.readdirSync(path.join(service.data, 'tmp')), []);
});

test('an upload that breaks off leaves no file', async (t) => {
  const service = await startReleases(t);
  // Announces 5,000,000 bytes but sends 100,000, so the service is still waiting for the rest when
  // the connection is cut.
  const upload = request(`${service.url}${ADMIN}/0.6.0-dev.1`, {
    method: 'PUT',
    headers: { 'x-release-token': 'release-token', 'content-length': 5_000_000 },
  });
  // Destroying the request can emit an error, and without a listener that would bring down the
  // test process.
  upload.on('error', () => {});
  upload.write(Buffer.alloc(100_000, 'MZ'));
  // Tells a missing folder (null) from an empty one (length 0), so the second wait can't succeed
  // merely because the folder isn't there.
  const incoming = () => {
    const folder = path.join(service.data, 'tmp');
    return fs.existsSync(folder) ? fs.readdirSync(folder) : null;
  };
  // The file has to be seen before the connection is cut; otherwise the test could pass without
  // any file having been begun.
  await until('the upload to begin', () => incoming()?.length === 1);
  upload.destroy();
  await until('the file to go', () => incoming()?.length === 0);
});

test('what lies in the object storage is registered, and the build whose place it takes can’t go out', async (t) => {
  const service = await startReleases(t);
  const file = 'qz-tarnello-0.6.0-win-x64.exe';
  // Registers a build under the same file name each time, so a new version claims the place of the
  // one before. The digest is one letter repeated 64 times, sent in upper case but signed in lower
  // case, which shows that it is lowered before the signature is checked.
  const register = (version: string, letter: string, more: object = {}) => {
    const sha256 = letter.repeat(64);
    const words = { notes: 'x', changelog: ['x'], build: { commit: 'x' } };
    const body = { file, size: 5, sha256: sha256.toUpperCase(), signature: service.sign(sha256), ...words, ...more };
    return service.send('POST', `${ADMIN}/${version}/register`, body);
  };
  // These overrides replace single fields of a valid body. The notes alone are 2,097,152
  // characters long, so with the other fields around them the body exceeds the limit.
  const cases: [more: object, status: number, error: string][] = [
    [{ platform: '1' }, 400, 'bad_platform'],
    [{ sha256: 'ab' }, 400, 'bad_sha256'],
    [{ size: 0 }, 400, 'bad_size'],
    [{ file: 'a/b.exe' }, 400, 'bad_file'],
    [{ signature: '' }, 400, 'signature_invalid'],
    [{ notes: 'x'.repeat(2 << 20) }, 413, 'payload_too_large'],
  ];
  for (const [more, status, error] of cases) {
    const reply = await register('0.6.0-dev.1', 'a', more);
    assert.deepEqual([reply.status, reply.body.error], [status, error]);
  }
  const broken = await service.send('POST', `${ADMIN}/0.6.0-dev.1/register`, '{');
  assert.deepEqual([broken.status, broken.body.message], [400, '请求体不是合法 JSON']);

  assert.equal((await register('0.6.0-dev.1', 'a')).status, 201);
  assert.equal((await register('0.6.0-dev.1', 'a')).body.message, '0.6.0-dev.1 已存在');
  await service.send('POST', `${ADMIN}/0.6.0-dev.1/submit`, {});
  // Digest b now claims the file that the submitted candidate with digest a refers to. Approval
  // has to fail until dev.3 below registers digest a again.
  await register('0.6.0-dev.2', 'b');
  await assert.rejects(service.approve('0.6.0-rc.1')); // no development build any more
  const gates = Object.fromEntries(['install', 'security', 'function', 'ux', 'docs'].map((id) => [id, { pass: true }]));
  const verdict = { decision: 'approve', reviewer: 'lead', gates };
  const approve = () => service.send('POST', `${ADMIN}/0.6.0-rc.1/review`, verdict);
  const refused = await approve();
  assert.deepEqual([refused.status, refused.body.error], [409, 'installer_overwritten']);
  await register('0.6.0-dev.3', 'a'); // the first bytes are back in their place
  const { status, body } = await approve();
  assert.deepEqual([status, body.release.version, body.release.file], [200, '0.6.0', file]);

  await service.takeOffline('0.6.0');
  // Digest c takes the place while 0.6.0 is offline, so going out a second time is held to the
  // same rule as approval.
  await register('0.6.0-dev.4', 'c');
  const republished = await service.send('POST', `${ADMIN}/0.6.0/republish`, { actor: 'lead' });
  assert.equal(republished.body.error, 'installer_overwritten');
});
