import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import {
  checkForUpdate,
  classifyNetworkError,
  classifyUpdate,
  compareVersions,
  DEFAULT_UPDATE_CONFIG,
  normalizeLatest,
  parseVersion,
  readUpdateConfig,
} from '#runtime/update-core';
import { startUpstream } from '#tests/doubles/upstream';
import { startReleases } from '#tests/releases';
import { freePort, tempDir } from '#tests/support';

test('the release service is asked as it wants to be asked', async (t) => {
  const releases = await startReleases(t);
  const check = (current: string) =>
    checkForUpdate({ current, feeds: [releases.feed], config: { allowedHosts: [] } }).then((result) =>
      result.ok ? [result.state, result.latest.version, result.latest.changelog] : result.error.message,
    );
  assert.equal(await check('1.0.0'), '更新源返回的数据不完整：缺少 latest 字段');
  for (const version of ['1.1.0', '1.2.0']) await releases.publish(version, Buffer.from('MZ'));
  assert.deepEqual(await check('1.1.0'), ['available', '1.2.0', ['修复']]);
  await releases.takeOffline('1.2.0');
  assert.deepEqual(await check('1.2.0'), ['ahead', '1.1.0', ['修复']]);
});

test('the first feed that knows decides, and every failure has its name', async (t) => {
  const latest = { version: '0.9.6', minFrom: '0.9.0', changelog: [{ text: 'a' }, 'b', {}], size: 'big' };
  const feed = await startUpstream(t, {
    'GET /good': { body: { latest } },
    'GET /empty': { body: { latest: null } },
    'GET /page': { body: '<h1>hello</h1>' },
    'GET /busy': { status: 503 },
    'GET /slow': { hang: true },
  });
  const ask = (current: string, ...paths: string[]) => {
    const feeds = paths.map((at) => (at.startsWith('/') ? feed.url + at : at));
    const timeoutMs = paths.includes('/slow') ? 300 : 10_000;
    return checkForUpdate({ current, feeds, timeoutMs, config: { allowedHosts: [] } });
  };
  const verdicts: [current: string, state: string, forced: boolean][] = [
    ['0.8.9', 'available', true],
    ['0.9.0', 'available', false],
    ['0.9.6', 'up_to_date', false],
    ['1.0.0', 'ahead', false],
  ];
  for (const [current, state, forced] of verdicts) {
    const result = await ask(current, '/busy', '/good?platform=mac', '/empty');
    assert.ok(result.ok);
    assert.deepEqual([result.state, result.forced, result.source], [state, forced, `${feed.url}/good?platform=mac`]);
    assert.deepEqual([result.latest.changelog, result.latest.size], [['a', 'b'], 0]);
  }
  assert.deepEqual(feed.requests.at(-1)?.query, { platform: 'mac', current: '1.0.0' });
  assert.equal(feed.requests.at(-1)?.headers['user-agent'], 'davudov-tarnello/1.0.0');

  const failures: [current: string, feeds: string[], kind: string, message: string][] = [
    ['1.0.0', ['/busy', '/slow'], 'http', '更新服务返回异常（HTTP）：HTTP 503'],
    ['1.0.0', ['/empty'], 'parse', '更新源返回的数据不完整：缺少 latest 字段'],
    ['1.0.0', ['/page'], 'parse', '更新源返回的数据不完整：返回的不是 JSON：格式错误'],
    [
      '1.0.0',
      ['/slow', `http://127.0.0.1:${await freePort()}/`],
      'offline',
      '当前离线，无法检查更新（连接更新服务超时）',
    ],
    ['1.0.0', ['http://feed.example/'], 'http', '更新服务返回异常（HTTP）：不安全的更新源（只允许 https / 本机 http）'],
    ['1.0.0', [], 'unknown', '检查更新失败：还没有配置更新源（config/update.json 的 feed）'],
    ['1.2', [], 'parse', '本地版本号不合法：1.2'],
  ];
  for (const [current, feeds, kind, message] of failures) {
    const result = await ask(current, ...feeds);
    assert.ok(!result.ok);
    assert.deepEqual([result.error.kind, result.error.message], [kind, message]);
    assert.equal(result.attempts.length, feeds.length);
  }
});

test('without a feed that may be asked, the one that may not is named', async () => {
  const rejected = [{ feed: 'http://me:secret@feed.example/check', reason: 'insecure_url' as const }];
  const result = await checkForUpdate({ current: '1.0.0', feeds: [], rejected, config: { allowedHosts: [] } });
  assert.match(result.ok ? '' : result.error.message, /^检查更新失败：更新源 feed\.example 不能用/);
});

test('versions are told apart, and only a newer one is an update', () => {
  assert.deepEqual(parseVersion(' v1.2.3-rc.1+b7 '), { major: 1, minor: 2, patch: 3, pre: 'rc.1' });
  assert.equal(parseVersion('1.2'), null);
  assert.deepEqual([compareVersions('1.2.3-rc.2', '1.2.3-rc.10'), compareVersions('', '1.0.0')], [-1, null]);
  assert.deepEqual(classifyUpdate('1.0.0', '1.1.0', { mandatory: true }), {
    state: 'available',
    forced: true,
    compare: 1,
  });
  // A build before the very first release is not below a limit that nobody set.
  assert.deepEqual(classifyUpdate('0.0.0-dev.1', '0.0.0'), { state: 'available', forced: false, compare: 1 });
  assert.equal(classifyUpdate('1.0.0', '1.1.0', { minFrom: 'x' }).state, 'failed');
  assert.equal(classifyUpdate('1.0.0', '0.9.0', { minFrom: 'x' }).state, 'ahead');
});

test('what a download needs is asked for where somebody wants to download', () => {
  const cases: [latest: unknown, message: string][] = [
    [{}, '版本号不合法：（空）'],
    [{ version: '../1' }, '版本号不合法：../1'],
    [{ version: '1.0.0' }, '缺少 downloadKey/url'],
    [{ version: '1.0.0', url: 'x' }, '缺少 size'],
    [{ version: '1.0.0', url: 'x', size: 1, sha256: 'abc' }, '缺少合法 sha256'],
  ];
  for (const [latest, message] of cases) {
    const found = normalizeLatest(latest, { requireDownload: true });
    assert.equal(found.ok || found.error.message, message);
  }
  assert.ok(
    normalizeLatest({ version: '1.0.0', url: 'x', size: 1, sha256: 'AB'.repeat(32) }, { requireDownload: true }).ok,
  );
});

test('a transport error has a kind, wherever it says what happened', () => {
  const cases: [error: unknown, kind: string][] = [
    [new DOMException('x', 'TimeoutError'), 'timeout'],
    [new TypeError('fetch failed', { cause: { code: 'EAI_AGAIN' } }), 'dns'],
    [new TypeError('fetch failed', { cause: new Error('unable to verify the first certificate') }), 'tls'],
    [new TypeError('terminated', { cause: { code: 'UND_ERR_SOCKET' } }), 'connect'],
    [Object.assign(new Error('x'), { code: 'ENOSPC' }), 'disk'],
    [Object.assign(new Error('HTTP 404'), { status: 404 }), 'http'],
    [undefined, 'unknown'],
  ];
  for (const [error, kind] of cases) assert.equal(classifyNetworkError(error), kind);
});

test('the configuration is the file under the environment, and only allowed feeds remain', (t) => {
  const root = tempDir(t);
  assert.deepEqual(readUpdateConfig(root, {}).config, DEFAULT_UPDATE_CONFIG);
  const shipped = JSON.parse(fs.readFileSync(path.join(codeRoot, 'config/update.json'), 'utf8'));
  assert.deepEqual(shipped, DEFAULT_UPDATE_CONFIG); // a deployment fills in its hosts
  fs.mkdirSync(path.join(root, 'config'));
  const feed = [
    'https://A.example/check',
    'https://b.example/',
    'http://a.example/',
    'http://[::1]:1/',
    'ftp://localhost/',
  ];
  const file = { feed, allowedHosts: [' A.example ', ''], checkIntervalHours: 1, autoCheck: true, downloadBase: 'x' };
  fs.writeFileSync(path.join(root, 'config/update.json'), JSON.stringify(file));
  const { config, rejected } = readUpdateConfig(root, { DAVUDOV_UPDATE_AUTOCHECK: 'false', DAVUDOV_UPDATE_FEED: '' });
  assert.deepEqual(config, {
    enabled: true,
    channel: 'stable',
    feed: [feed[0], feed[3]],
    downloadBase: 'x',
    allowedHosts: ['a.example'],
    checkIntervalHours: 1,
    installOn: 'next-launch',
    autoCheck: false,
    autoDownload: true,
  });
  assert.deepEqual(
    rejected,
    [feed[1], feed[2], feed[4]].map((one) => ({ feed: one, reason: 'insecure_url' })),
  );
  const local = ['http://127.0.0.1:1/a', 'http://localhost/b', 'https://a.example/c'];
  const named = { DAVUDOV_UPDATE_FEED: `${local[0]};${local[1]}, ${local[2]}`, DAVUDOV_UPDATE_AUTODOWNLOAD: '0' };
  assert.deepEqual(readUpdateConfig(root, named).config.feed, local);
  assert.equal(readUpdateConfig(root, named).config.autoDownload, false);
});
