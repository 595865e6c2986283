/*
 * Covers the update check at three levels: the checker called directly against a feed double, the
 * config reader against a file in a temporary folder, and the whole path through a running
 * gateway. The first test works through tables of versions and failures. The last one changes the
 * feed and the install folder as it goes, so its steps depend on their order.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway } from '#tests/gateway';
import { freePort, tempDir } from '#tests/support';
import { checkForUpdate } from './check.ts';
import { readUpdateConfig } from './config.ts';

test('the first feed that knows decides, and every failure has its name', async (t) => {
  // The text as size and the empty change entry are wrong on purpose: they must come out as 0 and
  // as nothing.
  const latest = { version: '0.9.6', minFrom: '0.9.0', changelog: [{ text: 'a' }, 'b', {}], size: 'big' };
  const feed = await startUpstream(t, {
    'GET /good': { body: { latest } },
    'GET /empty': { body: { latest: null } },
    'GET /page': { body: '<h1>hello</h1>' },
    'GET /busy': { status: 503 },
    'GET /slow': { hang: true },
  });
  // A path that starts with a slash is put on the double; anything else is used as a whole
  // address. No host is allowed by name, so only loopback feeds get a request. The short time
  // limit ends `/slow` after 300 ms.
  const ask = (current: string, ...paths: string[]) => {
    const feeds = paths.map((at) => (at.startsWith('/') ? feed.url + at : at));
    const config = { enabled: true, feed: feeds, allowedHosts: [] };
    return checkForUpdate({ current, feeds, timeoutMs: 300, config });
  };
  // The release is 0.9.6 with `minFrom` 0.9.0: 0.8.9 lies below that limit and is forced, 0.9.0
  // sits exactly on it and is not.
  const verdicts: [current: string, state: string, forced: boolean][] = [
    ['0.8.9', 'available', true],
    ['0.9.0', 'available', false],
    ['0.9.6', 'up_to_date', false],
    ['1.0.0', 'ahead', false],
  ];
  for (const [current, state, forced] of verdicts) {
    // The 503 must pass the turn on, and the verdict of the second feed must end the round before
    // `/empty`.
    const result = await ask(current, '/busy', '/good?platform=mac', '/empty');
    assert.ok(result.ok);
    assert.deepEqual([result.state, result.forced, result.source], [state, forced, `${feed.url}/good?platform=mac`]);
    assert.deepEqual([result.latest.changelog, result.latest.size], [['a', 'b'], 0]);
  }
  // The last request belongs to `/good`, so `/empty` was not asked. `mac` from the address
  // outlives the default platform.
  assert.deepEqual(feed.requests.at(-1)?.query, { platform: 'mac', current: '1.0.0' });

  // The first feed names a mixed failure; only the row in which the network fails both feeds reads
  // as offline.
  const failures: [feeds: string[], kind: string, message: string][] = [
    [['/busy', '/slow'], 'http', '更新服务返回异常（HTTP）：HTTP 503'],
    [['/empty'], 'parse', '更新源返回的数据不完整：缺少 latest 字段'],
    [['/page'], 'parse', '更新源返回的数据不完整：返回的不是 JSON：格式错误'],
    [['/slow', `http://127.0.0.1:${await freePort()}/`], 'offline', '当前离线，无法检查更新（连接更新服务超时）'],
    [['http://feed.example/'], 'http', '更新服务返回异常（HTTP）：不安全的更新源（只允许 https / 本机 http）'],
    [[], 'unknown', '检查更新失败'],
  ];
  for (const [feeds, kind, message] of failures) {
    const result = await ask('1.0.0', ...feeds);
    assert.ok(!result.ok);
    assert.deepEqual([result.error.kind, result.error.message], [kind, message]);
    // A feed that is refused without a request still counts as an attempt.
    assert.equal(result.attempts.length, feeds.length);
  }
});

test('only allowed hosts and this machine may be asked', (t) => {
  const root = tempDir(t);
  fs.mkdirSync(path.join(root, 'config'));
  // In order: a listed host over https, an unlisted host, a listed host over plain http, loopback
  // over http, and loopback with a scheme that is not accepted.
  const feed = [
    'https://A.example/check',
    'https://b.example/',
    'http://a.example/',
    'http://[::1]:1/',
    'ftp://localhost/',
  ];
  fs.writeFileSync(path.join(root, 'config/update.json'), JSON.stringify({ feed, allowedHosts: [' A.example '] }));
  // `DAVUDOV_UPDATE_FEED` must be unset in the test's own process, since it would replace the
  // feeds of the file.
  const { config, rejected } = readUpdateConfig(root);
  // The allowed host is trimmed and lower-cased, while the accepted feed keeps its spelling with
  // the capital A.
  assert.deepEqual(config, { enabled: true, feed: [feed[0], feed[3]], allowedHosts: ['a.example'] });
  assert.deepEqual(
    rejected.map((entry) => entry.feed),
    [feed[1], feed[2], feed[4]],
  );
});

test('the update card shows a verdict, a failure, or that checks are switched off', async (t) => {
  const feed = await startUpstream(t, { 'GET /check': { body: { latest: { version: '2.0.0' } } } });
  // Two feeds in one variable, split at the semicolon and space; the second is neither https nor
  // loopback.
  const gateway = await startGateway(t, { DAVUDOV_UPDATE_FEED: `${feed.url}/check; http://far.example/` });
  fs.writeFileSync(path.join(gateway.install, 'version.json'), '\uFEFF{"version":"1.4.0"}');
  const view = async (query = '') => (await gateway.get(`/update/check${query}`)).body.data;

  const found = await view();
  assert.deepEqual([found.state, found.current, found.latest.version], ['available', '1.4.0', '2.0.0']);
  assert.deepEqual(found.rejected, [{ feed: 'http://far.example/', reason: 'insecure_url' }]);
  // A version in the query takes the place of the installed 1.4.0.
  assert.equal((await view('?current=2.0.0&platform=win-arm64')).state, 'up_to_date');
  assert.equal(feed.requests.at(-1)?.query.platform, 'win-arm64');
  feed.replies['GET /check'] = { status: 500 };
  const failed = await view();
  assert.deepEqual([failed.state, failed.error.kind, failed.latest], ['failed', 'http', null]);

  fs.mkdirSync(path.join(gateway.install, 'config'));
  fs.writeFileSync(path.join(gateway.install, 'config/update.json'), '{"enabled":false}');
  const asked = feed.requests.length;
  // The elements are evaluated from left to right, so the count is read after the view has been
  // answered.
  assert.deepEqual([(await view()).state, feed.requests.length], ['idle', asked]);
});
