/*
 * Drives the updater through checks and downloads against a release server that the tests control.
 * Each test compares three things where they matter: the state the updater reports, the files it
 * leaves in the user's folder, and the requests that were counted. A check may start a download
 * that goes on after it returns, so the tests wait with `settled` before they read the final
 * state. The timing test uses mocked timers and a fetch that fails.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { generateKeyPair } from '#artifact';
import * as core from '#runtime/update-core';
import { startReleases, type TestReleases } from '#tests/releases';
import { freePort } from '#tests/support';
import { createUpdater, RETRY_DELAYS_MS, type UpdaterOptions } from '../updater.ts';
import { settled, setup, updaterIn } from './updater.fixture.ts';

test('a newer version is fetched in the background, and waits for the next start', async (t) => {
  const releases = await startReleases(t);
  await releases.publish('1.1.0', setup, { minFrom: '1.0.5' });
  const client = updaterIn(t, releases);
  const updater = await client.ready();
  const status = updater.getState();
  assert.deepEqual(
    [status.percent, status.received, status.forced, status.manualOnly],
    [100, setup.length, true, false],
  );
  assert.deepEqual(client.read('status.json'), status);
  assert.deepEqual(client.read('state.json'), status);
  // A value strictly between 0 and 100 shows that progress was pushed during the download, not
  // just its start and end.
  assert.ok(client.pushed.some(({ state, percent }) => state === 'downloading' && percent > 0 && percent < 100));
  const { targetVersion, failures, size } = client.read('pending.json');
  assert.deepEqual([targetVersion, failures, size], ['1.1.0', 0, setup.length]);

  // With an update ready, a further check must not reach the server, so the count stays as it was.
  // Another updater for the same client then finds the update ready after `init` alone.
  const { checks } = releases;
  assert.equal((await updater.check()).state, 'ready');
  assert.equal(releases.checks, checks);
  assert.equal((await client.again().init()).state, 'ready');
});

test('what must be fetched by hand is never fetched by itself', async (t) => {
  const foreign = generateKeyPair().publicPem;
  const unsigned = { RELEASE_TRUST_PUB: '', RELEASE_ALLOW_UNSIGNED: '1' };
  // Each case takes away one thing an automatic download needs: the trust key, the signature, or
  // an installer that can be run. The note tells the user which one it was.
  const cases: { prepare?(trustKey: string): void; service?: typeof unsigned; installer?: Buffer; note: string }[] = [
    { prepare: (key) => fs.rmSync(key), note: '缺少信任根，只能手动下载' },
    { service: unsigned, note: '安装包没有签名，只能手动下载' },
    { installer: Buffer.from('PK'), note: '发布的是压缩包，只能手动下载安装' },
  ];
  for (const { prepare, service, installer = setup, note } of cases) {
    const releases = await startReleases(t, service);
    await releases.publish('1.1.0', installer);
    const client = updaterIn(t, releases);
    prepare?.(client.trustKey);
    const updater = client.again();
    await updater.init();
    // Asking for the download outright must change nothing: both calls give the same answer, and
    // the server sees no download.
    for (const found of [await updater.check(), await updater.download()]) {
      assert.deepEqual([found.state, found.manualOnly, found.note], ['available', true, note]);
    }
    assert.deepEqual(releases.downloads, []);
  }

  const releases = await startReleases(t);
  await releases.publish('1.1.0', setup);
  const client = updaterIn(t, releases);
  // The key is there but belongs to another pair. Unlike the cases above, this shows only once the
  // file has been fetched, so one download takes place and its signature is then refused.
  fs.writeFileSync(client.trustKey, foreign);
  const updater = client.again();
  await updater.init();
  await updater.check();
  await settled(updater);
  const { state, manualOnly, error } = updater.getState();
  assert.deepEqual([state, manualOnly, error], ['failed', true, { kind: 'signature', message: '安装包签名校验失败' }]);
  assert.deepEqual(fs.readdirSync(path.join(updater.getUpdatesDir(), 'downloads')), []);
  const next = await updater.check(); // the same bytes would be refused again
  assert.deepEqual([next.state, next.manualOnly, releases.downloads.length], ['available', true, 1]);
});

test('a failed download says why, and one that was tampered with begins anew', async (t) => {
  const releases = await startReleases(t);
  const release = await releases.publish('1.1.0', setup);
  const client = updaterIn(t, releases);
  const updater = client.again();
  await updater.init();
  const attempt = async () => {
    await updater.check();
    await settled(updater);
    const { state, error, manualOnly } = updater.getState();
    return [state, error?.kind, manualOnly];
  };
  const part = `downloads/${release.file}.part`;
  // The connection breaks after 200,000 bytes, and the part file stays for the next attempt to
  // resume. The changed bytes begin at 250,000, so the part already fetched is still good and only
  // the checksum of the whole gives the change away.
  releases.breakAfter = [200_000];
  assert.deepEqual(await attempt(), ['failed', 'connect', false]);
  assert.ok(client.has(part));
  releases.tamper(release, Buffer.from(setup).fill('x', 250_000));
  assert.deepEqual(await attempt(), ['failed', 'sha256', false]);
  assert.ok(!client.has(part));
  releases.tamper(release, setup);
  assert.deepEqual(await attempt(), ['ready', undefined, false]);
  // The three requests in order: a full one, one that resumes with a byte range, and a full one
  // again, because the checksum failure deleted the part file. The offset is left open, since it
  // depends on how much reached the disk.
  assert.match(releases.downloads.join(), /^GET 1.1.0,GET 1.1.0 bytes=\d+-,GET 1.1.0$/);

  const full = updaterIn(t, releases);
  // Stands in for a full disk. The part file written below must be gone afterwards, since keeping
  // it would go on taking up the space that is lacking.
  const downloadArtifact = () => Promise.reject(Object.assign(new Error('no space left'), { code: 'ENOSPC' }));
  const stuck = full.again({ core: { ...core, downloadArtifact } });
  await stuck.init();
  full.write(part, 'what fills the disk');
  await stuck.check();
  await settled(stuck);
  assert.equal(stuck.getState().error?.message, '磁盘空间不足或更新目录不可写：no space left');
  assert.ok(!full.has(part));
});

test('the network is tried again after a while, for as long as the user wants checks', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const releases = { feed: `http://127.0.0.1:${await freePort()}/`, downloadBase: '', trustKey: '' } as TestReleases;
  let asked = 0;
  const fetchImpl = async () => {
    asked++;
    // Node's fetch reports a network failure as a TypeError with the real error as its cause. The
    // message expected below can name DNS only if the updater looks at the code in there.
    throw new TypeError('fetch failed', { cause: Object.assign(new Error('no way'), { code: 'ENOTFOUND' }) });
  };
  const client = updaterIn(t, releases, { fetchImpl, checkIntervalHours: 1000 });
  const updater = client.again();
  await updater.init();
  updater.start();
  // Moves the mocked clock, then lets 50 rounds of the event loop pass so that pending promises
  // settle; `setImmediate` is not mocked. `count` is the total since the start, not the number of
  // new requests.
  const heard = async (ms: number, count: number) => {
    t.mock.timers.tick(ms);
    for (let turns = 0; turns < 50; turns++) await new Promise(setImmediate);
    assert.equal(asked, count);
  };
  // The first check is due at 30,000 ms: one millisecond earlier nothing has been asked.
  await heard(29_999, 0);
  await heard(1, 1);
  assert.equal(updater.getState().error?.message, '当前离线，无法检查更新（无法解析更新服务域名（DNS））');
  await heard(RETRY_DELAYS_MS[0]! - 1, 1);
  await heard(1, 2);
  // The second wait is longer than the first. After the first delay has passed again there is
  // still no third request; it comes when the rest of the second delay is over.
  await heard(RETRY_DELAYS_MS[0]!, 2);
  await heard(RETRY_DELAYS_MS[1]! - RETRY_DELAYS_MS[0]!, 3);
  // `skip` stores the setting without asking the server. Switching checks off must also cancel the
  // retry that is waiting, so even 50 times the fourth delay brings no request.
  const off = await updater.check({ manual: false, autoCheck: false, skip: true });
  assert.deepEqual([off.autoCheck, asked], [false, 3]);
  await heard(RETRY_DELAYS_MS[3]! * 50, 3);
});

test('checks are switched on once for everybody; after that the user decides', async (t) => {
  const releases = await startReleases(t);
  const client = updaterIn(t, releases, { config: { autoCheck: false, enabled: false } });
  const first = client.again();
  assert.equal((await first.init()).autoCheck, true);
  assert.match(client.log(), /autoCheck false → true/);
  await first.check({ autoCheck: false, skip: true });
  assert.deepEqual(client.read('settings.json'), { autoCheck: false, migratedAutoDownload: true });
  // With an empty config the `false` can only come from `settings.json`. The stored migration mark
  // keeps `init` from switching checks on a second time.
  const second = client.again({ config: {} });
  assert.equal((await second.init()).autoCheck, false);
  // `enabled: false` in the config outranks the user's setting: even a check asked for by hand
  // ends with this note, and no request is made.
  assert.equal((await first.check()).note, '更新检查已关闭（config/update.json enabled=false）');
  assert.equal(releases.checks, 0);
});

test('a development run checks, and does nothing more', async (t) => {
  const releases = await startReleases(t);
  await releases.publish('1.1.0', setup);
  const updater = updaterIn(t, releases, { packaged: false }).again();
  await updater.init();
  const { state, note, manualOnly } = await updater.check();
  assert.deepEqual([state, note, manualOnly], ['available', '开发模式仅检查，不下载/安装', true]);
  // Its answer doesn't matter here; the empty download list below shows that it fetched nothing.
  await updater.download();
  assert.deepEqual(await updater.apply(), { ok: false, reason: 'not_packaged', state: 'available' });
  assert.deepEqual(await updater.handleStartup(), { handled: false, reason: 'not_packaged' });
  assert.deepEqual(releases.downloads, []);
  assert.throws(() => createUpdater({ core } as UpdaterOptions), /createUpdater 需要 installDir/);
});
