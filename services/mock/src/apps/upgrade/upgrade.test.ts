/*
 * Runs upgrade, rollback and update check through a gateway's HTTP routes against a market double,
 * and compares the answers with what then lies on disk. startClient sets up a gateway that trusts
 * the double's key and holds the app 'pump' at 1.0.0, while offer publishes further versions
 * straight into the double. The tests are long sequences in which each step builds on the folders,
 * backups and market state left by the one before, so their order matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { buildZip } from '#artifact';
import type { MarketDouble } from '#tests/doubles/market';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway } from '#tests/gateway';
import { tempDir } from '#tests/support';
import { readJsonIn, startPublisher, writeApp } from '../apps.fixture.ts';

/** A client that trusts its market, with an app that it has upgraded before. */
async function startClient(t: TestContext) {
  const trust = path.join(tempDir(t), 'trust.pem');
  const client = await startPublisher(t, { APP_UPDATE_TRUST_PUB: trust });
  const { gateway, market } = client;
  // The key is known only once the market runs, so the gateway starts with the path alone and the
  // file is filled afterwards.
  fs.writeFileSync(trust, market.trustKey);
  const folder = writeApp(gateway, 'pump', { 'app.json': { appId: 'pump-a', version: '1.0.0' }, 'index.html': 'one' });
  const act = async (what: 'upgrade' | 'rollback', body = {}) =>
    (await gateway.send('POST', `/apps/pump/${what}`, body)).body.data;
  // Reads version and page from disk, so that a test does not have to rely on what the gateway
  // reports.
  const seen = () => [readJsonIn(gateway, 'pump').version, fs.readFileSync(path.join(folder, 'index.html'), 'utf8')];
  return { ...client, trust, folder, act, seen };
}

/**
 * Shared by all tests of the file, so that each offer has a later upload time than the one before:
 * the first is dated 1 January 2027, the second 2 January.
 */
let uploads = 0;

/**
 * Publishes a version directly, without submission or review. `manifest` overrides single fields
 * of the default manifest, which becomes the first entry of the package.
 */
function offer(market: MarketDouble, version: string, files: Record<string, string>, manifest = {}): void {
  const about = { appId: 'pump-a', name: '水泵', version, entry: 'index.html', requestedCapabilities: [], ...manifest };
  const all = { 'manifest.json': JSON.stringify(about), ...files };
  market.versions.push({
    appId: 'pump-a',
    version,
    owner: 'dev@x',
    status: 'published',
    reviews: [],
    manifest: about,
    uploadedAt: new Date(Date.UTC(2027, 0, ++uploads)).toISOString(),
    bytes: buildZip(Object.entries(all).map(([name, data]) => ({ name, data: Buffer.from(data) }))),
  });
}

test('an upgrade installs what was published last, and a rollback returns to exactly the earlier state', async (t) => {
  const { gateway, market, folder, act, seen } = await startClient(t);
  writeApp(gateway, 'pump', { 'adopted.json': { appId: 'pump-a', version: '1.0.0' }, 'own.txt': 'x' });
  // Taken before the first upgrade; its manifestSha256 is compared with the state that the
  // rollback restores.
  const before = (await gateway.get('/apps/pump/backups')).body.data;
  offer(market, '1.1.0', { 'index.html': 'two', '../evil.txt': 'x', 'sub/': '', 'sub/a.js': 'a' });
  // The lower number is uploaded later, which shows that the upload time decides and not the
  // version: 1.0.9 is offered although 1.1.0 exists.
  offer(
    market,
    '1.0.9',
    { 'index.html': 'nine' },
    { type: 'harmony', requestedCapabilities: ['device.get_properties', 'a.b.c'] },
  );
  market.closed = true;
  const { apps } = (await gateway.get('/apps/updates')).body.data;
  assert.partialDeepStrictEqual(apps[0], { localVersion: '1.0.0', latestVersion: '1.0.9', updateAvailable: true });

  const done = await act('upgrade');
  assert.partialDeepStrictEqual(done, { ok: true, fromVersion: '1.0.0', toVersion: '1.0.9', files: 2 });
  assert.deepEqual(seen(), ['1.0.9', 'nine']);
  // The folder is replaced, not merged: own.txt and adopted.json are gone, and manifest.json stays
  // beside the derived app.json.
  assert.deepEqual(fs.readdirSync(folder).sort(), ['app.json', 'index.html', 'manifest.json']);
  assert.deepEqual(readJsonIn(gateway, 'pump'), {
    name: '水泵',
    appId: 'pump-a',
    version: '1.0.9',
    type: 'harmony',
    entry: 'index.html',
    description: '',
    author: '',
    capabilities: ['device_get_properties', 'a_b_c'],
    devices: '',
    dataScopes: null,
  });
  assert.partialDeepStrictEqual(await act('upgrade'), { ok: true, upToDate: true, message: '已是最新发布版' });

  // Upload times are compared as text, and '2028-01-01' sorts after every time in 2027, so 1.1.0
  // is now the newest.
  market.versions.find(({ version }) => version === '1.1.0')!.uploadedAt = '2028-01-01';
  // The five entries are manifest.json, index.html, ../evil.txt, sub/ and sub/a.js; the count
  // includes the two that are not written as files.
  assert.partialDeepStrictEqual(await act('upgrade'), { toVersion: '1.1.0', files: 5 });
  assert.deepEqual(seen(), ['1.1.0', 'two']);
  // Searches from above the workspace, because an entry with '..' would land outside the folder
  // being built.
  const all = fs.readdirSync(path.dirname(gateway.workspace), { recursive: true, encoding: 'utf8' });
  assert.deepEqual(
    all.filter((name) => name.endsWith('evil.txt')),
    [],
  );
  const back = await act('rollback', { version: '1.0.0' });
  // Three copies exist by now: 1.0.0 and 1.0.9 from the two upgrades, and 1.1.0, which the
  // rollback itself kept.
  assert.partialDeepStrictEqual(back, { restoredVersion: '1.0.0', fromVersion: '1.1.0', backups: 3 });
  assert.equal(back.manifestSha256, before.manifestSha256);
  // The user's files are back, and the backup's own mark file is not among them.
  assert.deepEqual(fs.readdirSync(folder).sort(), ['adopted.json', 'app.json', 'index.html', 'own.txt']);
  assert.equal((await act('rollback')).restoredVersion, '1.1.0', 'the last in the list');
});

test('a version in hand is kept as it is, also when an older copy of it exists', async (t) => {
  const { gateway, market, act, seen } = await startClient(t);
  assert.deepEqual(await act('rollback'), { ok: false, reason: 'no_backup', message: '没有可回滚的历史版本' });
  offer(market, '1.1.0', { 'index.html': 'two' });
  await act('upgrade');
  // The two rollbacks go to 1.0.0 and back to 1.1.0, which leaves an unmended copy of 1.1.0 among
  // the backups.
  await act('rollback');
  await act('rollback');
  writeApp(gateway, 'pump', { 'index.html': 'two, mended here' });
  // Keeps the mended 1.1.0 in place of that older copy before it returns to 1.0.0.
  await act('rollback');
  assert.deepEqual(seen(), ['1.0.0', 'one']);
  await act('rollback');
  assert.deepEqual(seen(), ['1.1.0', 'two, mended here']);
  writeApp(gateway, 'pump', { 'index.html': 'spoiled' });
  // Chosen and kept version share one place among the backups. The mended copy is taken out first,
  // then the spoiled state is stored there, which is why the same request brings the spoiled one
  // back next.
  await act('rollback', { version: '1.1.0' });
  assert.deepEqual(seen(), ['1.1.0', 'two, mended here'], 'another state of the same version');
  await act('rollback', { version: '1.1.0' });
  assert.deepEqual(seen(), ['1.1.0', 'spoiled']);
  // An unknown version is refused inside a reply with status 200, although other backups exist.
  const missing = await gateway.send('POST', '/apps/pump/rollback', { version: '9.9.9' });
  assert.deepEqual([missing.status, missing.body.message], [200, 'rollback_failed']);
  assert.deepEqual(missing.body.data, { ok: false, reason: 'no_backup', message: '回滚失败' });
});

test('whatever is wrong with a package leaves the app as it was', async (t) => {
  const { gateway, market, trust, folder, act, seen } = await startClient(t);
  // The steps below break one thing at a time, mostly repairing it before the next, so that each
  // reason comes from the intended stage.
  const reason = async () => (await act('upgrade')).reason;
  assert.equal(await reason(), 'no_published');
  offer(market, '1.1.0', { 'index.html': 'two' });
  const latest = market.versions[0]!;
  const { bytes } = latest;
  latest.signature = 'A'.repeat(86);
  assert.equal(await reason(), 'signature_invalid');
  latest.signature = undefined;
  latest.sha256 = '0'.repeat(64);
  assert.equal(await reason(), 'sha256_mismatch');
  latest.sha256 = undefined;
  // The signature passes here, so the failure comes from opening the archive.
  latest.bytes = Buffer.from('no archive, but signed');
  assert.equal(await reason(), 'bad_artifact');
  // index.html is written as a file and then needed as a folder by the third entry, so unpacking
  // throws after two entries are already written.
  latest.bytes = buildZip([
    { name: 'manifest.json', data: Buffer.from('{}') },
    { name: 'index.html', data: Buffer.from('half') },
    { name: 'index.html/x', data: Buffer.from('no folder') },
  ]);
  assert.equal(await reason(), 'install_failed', 'the copy fails in the middle');
  latest.bytes = bytes;
  latest.status = 'offline';
  assert.equal(await reason(), 'no_published');
  latest.status = 'published';
  market.closed = true;
  // With its accounts gone, the closed market still lists the version but refuses the download.
  market.accounts.clear();
  assert.equal(await reason(), 'download_http_401');
  market.closed = false;
  // The trust file is read anew at each upgrade, so the running gateway notices the change.
  fs.writeFileSync(trust, 'no key');
  assert.equal(await reason(), 'trust_load_failed');
  fs.writeFileSync(trust, market.trustKey);
  market.breakAfter = ['GET /market/sig'];
  const broken = await act('upgrade');
  assert.deepEqual([broken.ok, broken.offline], [false, true]);
  // The copy of the old version can't be written: its place is taken by a file.
  const backups = path.join(gateway.install, 'var/apps-backup');
  fs.rmSync(backups, { recursive: true, force: true });
  fs.mkdirSync(path.dirname(backups), { recursive: true });
  fs.writeFileSync(backups, 'x');
  assert.equal(await reason(), 'install_failed');
  assert.deepEqual(seen(), ['1.0.0', 'one']);
  // None of the failed attempts has left a folder beside the app.
  assert.deepEqual(fs.readdirSync(path.dirname(folder)), ['pump']);
  fs.rmSync(backups);
  // With the obstacle gone the same package installs, so no earlier failure stands in the way.
  assert.equal((await act('upgrade')).toVersion, '1.1.0');
});

test('an app that a crash left beside its place is back in the list', async (t) => {
  const { gateway, folder, seen } = await startClient(t);
  // Recreates a crash between the two moves of putInPlace, when the old folder is already aside
  // and the new one not yet in place.
  const aside = path.join(gateway.workspace, '.apps/replaced/pump');
  fs.mkdirSync(path.dirname(aside), { recursive: true });
  fs.renameSync(folder, aside);
  const { apps } = (await gateway.get('/apps')).body.data;
  assert.deepEqual(
    apps.map(({ name }: { name: string }) => name),
    ['pump'],
  );
  // This rename works only if the listing has really moved the folder back. The second round shows
  // that asking for a single app restores it too.
  fs.renameSync(folder, aside);
  assert.equal((await gateway.get('/apps/pump/status')).status, 200);
  assert.deepEqual(seen(), ['1.0.0', 'one']);
});

test('an app of one’s own is no update of itself, and a silent market is waited for once', async (t) => {
  const { gateway, market } = await startClient(t);
  await gateway.send('POST', '/apps/pump/adopt', { version: '0.0.1' });
  await gateway.send('POST', '/apps/pump/submit', { note: '第一版本' });
  market.decide('pump-a', '0.0.1', 'approve');
  const own = (await gateway.get('/apps/updates')).body.data;
  assert.partialDeepStrictEqual(own.apps, [{ localVersion: '0.0.1', latestVersion: '0.0.1', updateAvailable: false }]);
  assert.deepEqual([own.offline, own.count, own.market], [false, 1, market.url]);
  // 0.0.10 differs from the published 0.0.1 but lies above it, so for an adopted app a mere
  // difference must not count as an update.
  await gateway.send('POST', '/apps/pump/adopt', { version: '0.0.10' });
  const ahead = (await gateway.get('/apps/updates')).body.data.apps;
  assert.partialDeepStrictEqual(ahead, [{ localVersion: '0.0.10', latestVersion: '0.0.1', updateAvailable: false }]);
  const { data } = (await gateway.send('POST', '/apps/pump/upgrade', {})).body;
  assert.partialDeepStrictEqual(data, { ok: true, upToDate: true }, 'nothing takes the place of their own work');

  const silent = await startUpstream(t, { 'GET /market/api/v1/apps/a': { hang: true } });
  const alone = await startGateway(t, { MARKET_BASE: silent.url });
  // Without apps the market is not asked, and an empty list does not count as offline.
  assert.deepEqual((await alone.get('/apps/updates')).body.data, {
    offline: false,
    count: 0,
    apps: [],
    market: silent.url,
  });
  for (const name of ['a', 'b', 'c']) writeApp(alone, name, { 'index.html': 'x' });
  // All three routes hang, so the single request counted below shows that the first app's timeout
  // was reused for the other two.
  silent.replies = Object.fromEntries(
    ['a', 'b', 'c'].map((name) => [`GET /market/api/v1/apps/${name}`, { hang: true }]),
  );
  const check = (await alone.get('/apps/updates')).body.data;
  assert.deepEqual([check.offline, check.count], [true, 3]);
  assert.match(check.apps[2].message, /^当前离线（市场不可达：.+）$/);
  assert.equal(silent.requests.length, 1);
  // This gateway has no trust key, so it refuses before it would wait for the hanging market.
  const refused = await alone.send('POST', '/apps/a/upgrade', {});
  assert.deepEqual([refused.status, refused.body.code, refused.body.data.reason], [200, 0, 'trust_not_configured']);
});
