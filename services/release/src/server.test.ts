/*
 * Starts the release service as a process of its own and tests what shows from outside: pages and
 * status codes, exit codes, and data that survives a killed process. Settings go in through the
 * environment, as in operation, so a refusal to start can be seen in the exit code and the output.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { startProgram, startService } from '#tests/service';
import { tempDir } from '#tests/support';

test('the service starts, says how it is, and hands out its pages', async (t) => {
  const service = await startService(t, 'release', { RELEASE_ADMIN_TOKEN: 'token', RELEASE_ALLOW_UNSIGNED: '1' });
  const { get, send } = service;
  // The time differs with every run, so it is taken out and merely has to be a date; the rest is
  // compared whole, and an additional field would fail the test.
  const { time, ...health } = (await get('/release/api/v1/health')).body;
  assert.ok(Date.parse(time));
  assert.deepEqual(health, {
    ok: true,
    service: 'davudov-release',
    version: '0.1.0',
    environmentId: 'dev',
    trust: 'unsigned-allowed',
    writes: 'enabled',
    artifactStore: 'local',
    current: null,
    counts: { dev: 0, review: 0, published: 0, offline: 0 },
  });
  // A case without a text expects a reply without a message. The name of 300 characters is longer
  // than common file systems allow and must still count as not found, while %E0%A4 is a UTF-8
  // sequence broken off midway that can't be decoded.
  const cases: [method: string, path: string, status: number, says?: string][] = [
    ['GET', '/release/', 200],
    ['POST', '/release/console', 200],
    ['GET', '/release/assets/icon-tile.png', 200],
    ['GET', '/release/assets/css/release.css', 200],
    ['GET', '/release/assets/..%2Fsrc%2Fserver', 403, '路径越界'],
    ['GET', '/release/assets/', 404, '目录不直接列出'],
    ['GET', '/release/assets/x.css', 404, '资源不存在'],
    ['GET', `/release/assets/${'x'.repeat(300)}`, 404, '资源不存在'],
    ['GET', '/release/assets/%E0%A4', 500, '服务器内部错误（详情见服务端日志）'],
    ['HEAD', '/release/', 404],
    ['PATCH', '/release/api/v1/admin/releases/0.5.0', 404, '未映射路径：PATCH /release/api/v1/admin/releases/0.5.0'],
  ];
  for (const [method, address, status, says] of cases) {
    const reply = await send(method, address);
    assert.deepEqual([reply.status, reply.body.message], [status, says], address);
    assert.equal(reply.headers.get('x-content-type-options'), 'nosniff');
  }
  const moved = await send('POST', '/');
  assert.deepEqual([moved.status, moved.headers.get('location')], [302, '/release/']);
  assert.equal(await service.stop(), 0);
});

test('a setting that would leave the service open or useless keeps it from starting', async (t) => {
  // The second case gives a password but neither a session secret nor an admin token, which could
  // otherwise stand in for the secret.
  const cases: [env: Record<string, string>, says: RegExp][] = [
    [{ RELEASE_TRUST_PUB: '/nowhere.pem' }, /无法读取 RELEASE_TRUST_PUB（\/nowhere.pem）：/],
    [{ RELEASE_ADMIN_PASSWORD: 'pw' }, /RELEASE_SESSION_SECRET/],
  ];
  for (const [env, says] of cases) {
    const folder = tempDir(t);
    const script = path.join(codeRoot, 'services/release/src/server.ts');
    // Just PATH and the install folder are passed on besides the case's own settings, so RELEASE_
    // variables of the machine running the tests can't change the outcome.
    const program = startProgram(script, { PATH: process.env.PATH, DAVUDOV_INSTALL_DIR: folder, ...env }, folder);
    t.after(program.kill);
    assert.equal(await program.exited, 1);
    assert.match(program.output.join('\n'), says);
  }
});

test('notes of 5,000 Chinese characters fit into the headers, and what was published outlives the process', async (t) => {
  const service = await startService(t, 'release', { RELEASE_ADMIN_TOKEN: 'token', RELEASE_ALLOW_UNSIGNED: '1' });
  const admin = { 'x-release-token': 'token' };
  // 5,000 characters of three bytes each make 15,000 bytes, and base64 turns them into 20,000.
  // That is more than Node's default of 16 KiB for headers, but fits into the 64 KiB the service
  // allows.
  const meta = { notes: '说'.repeat(5000), changelog: 'x', build: { commit: 'x' } };
  const header = { ...admin, 'x-release-meta': Buffer.from(JSON.stringify(meta)).toString('base64') };
  const at = '/release/api/v1/admin/releases';
  const { status } = await service.send('PUT', `${at}/1.0.0-dev.1`, Buffer.from('MZ'), header);
  assert.equal(status, 201);
  // Killed rather than stopped, so the record has to be on disk already when the upload is
  // answered.
  await service.kill();
  const again = await service.restart();
  assert.equal((await again.send('POST', `${at}/1.0.0-dev.1/submit`, {}, admin)).body.release.notes.length, 5000);
  // Submitting turned dev.1 into rc.1, and the artifact folder has to bear the new version too.
  assert.ok(fs.existsSync(path.join(service.folder, 'var/release/artifacts/1.0.0-rc.1')));
});
