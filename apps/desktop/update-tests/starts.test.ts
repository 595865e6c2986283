/*
 * Exercises the updater's decisions around a start: when it hands over to the installer, when it
 * declines and what it then says, how it reads files left by an earlier run, and how a new version
 * reports itself. A client first fetches a release from a local server, then a test changes files
 * in its update folder, and a further updater over the same folder plays the next start. The
 * handover itself is only recorded or faked, so nothing is installed here.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { UpdateState } from '#contracts/updates';
import { startReleases } from '#tests/releases';
import { until } from '#tests/support';
import type { InstallRequest } from '../update-install/request.ts';
import type { UpdaterOptions } from '../updater.ts';
import { settled, setup, updaterIn } from './updater.fixture.ts';

test('a restart on request waits for a chat turn, and hands over once', async (t) => {
  const releases = await startReleases(t);
  await releases.publish('1.1.0', setup);
  const client = updaterIn(t, releases);
  let busy = true;
  let quits = 0;
  const updater = await client.ready({ isBusy: () => busy, quit: () => quits++ });
  assert.deepEqual(await updater.apply(), { ok: false, reason: 'busy', state: 'ready' });
  const waiting = await updater.status();
  assert.deepEqual([waiting.busy, waiting.note], [true, '任务运行中，已安排下次启动安装']);
  busy = false;
  // Both calls begin before either has finished. Both may report success, but there must be one
  // request and one quit.
  const answers = await Promise.all([updater.apply(), updater.apply()]); // a double click
  assert.deepEqual(answers, [
    { ok: true, state: 'applying' },
    { ok: true, state: 'applying' },
  ]);
  await until('the client to quit', () => quits === 1);
  assert.equal(client.requests.length, 1);
  const [{ installer, installerArgs, healthToken, ...request }] = client.requests as [InstallRequest];
  assert.match(healthToken!, /^[\da-f]{32}$/);
  assert.deepEqual(installerArgs, ['--silent', '--no-launch', '--install-dir', request.installDir]);
  assert.deepEqual([request.targetVersion, request.previousVersion, request.waitPid], ['1.1.0', '1.0.0', process.pid]);
  assert.deepEqual(client.read('install-request.json').installer, installer);
  assert.ok(!client.log().includes(healthToken!));
  // This start still is version 1.0.0 and the download is still there, so it is offered again
  // instead of staying at `applying`.
  assert.equal((await client.again().init()).state, 'ready'); // nothing was installed after all
});

test('a start installs what waits only when nothing speaks against it', async (t) => {
  const releases = await startReleases(t);
  await releases.publish('1.1.0', setup);
  type Client = ReturnType<typeof updaterIn>;
  const cases: {
    when: string;
    prepare?(client: Client, installer: string): void;
    options?: Partial<UpdaterOptions>;
    reason?: string;
    state: UpdateState;
    message?: string;
    keeps?: true;
  }[] = [
    {
      when: 'another client runs',
      // The parent of this process is certainly alive and is not this process, which is what a
      // second running client looks like.
      prepare: (client) => client.write('running.pid', { pid: process.ppid }),
      reason: 'another_instance',
      state: 'ready',
      keeps: true,
    },
    {
      when: 'two starts tried in vain',
      prepare: (client) => client.write('pending.json', { ...client.read('pending.json'), failures: 2 }),
      reason: 'loop_guard',
      state: 'failed',
      message: 'v1.1.0 连续 2 次安装未成功，已停止自动尝试',
    },
    {
      when: 'the key is gone',
      prepare: (client) => fs.rmSync(client.trustKey),
      reason: 'no_trust_root',
      state: 'failed',
      message: '缺少签名信任根，已禁用静默安装',
    },
    {
      when: 'somebody changed the installer',
      // `Buffer.from` copies, so the shared `setup` stays as it is. Filling from byte 9 keeps the
      // length and the first nine bytes, so the size still fits and only the hash gives the change
      // away.
      prepare: (_, installer) => fs.writeFileSync(installer, Buffer.from(setup).fill('x', 9)),
      reason: 'sha256',
      state: 'failed',
      message: '安装包校验失败（sha256 不符）',
    },
    {
      when: 'the disk is full',
      options: { statfsImpl: () => ({ bavail: 99, bsize: 1024 ** 2 }) },
      reason: 'disk',
      state: 'failed',
      message: '磁盘空间不足：需要约 101 MB，可用 99 MB',
      keeps: true,
    },
    {
      when: 'it was installed by hand',
      options: { appVersion: '1.1.0' },
      state: 'up_to_date',
    },
  ];
  for (const { when, prepare, options, reason, state, message, keeps = false } of cases) {
    const client = updaterIn(t, releases);
    await client.ready();
    // Has to come after the download, which writes `pending.json`, and before the next updater's
    // `init`, which reads what was changed.
    prepare?.(client, client.read('pending.json').file);
    const updater = client.again(options);
    await updater.init();
    assert.deepEqual(await updater.handleStartup(), reason ? { handled: false, reason } : { handled: false }, when);
    const status = updater.getState();
    assert.deepEqual([status.state, status.error?.message], [state, message], when);
    assert.deepEqual([client.has('pending.json'), client.requests.length], [keeps, 0], when);
    // A full disk says nothing against the installer, so it is kept, and a later check finds it
    // ready without fetching it. The server is shared by the cases, so its downloads are compared
    // with the count just before, not with a fixed number.
    if (reason !== 'disk') continue;
    const fetched = releases.downloads.length;
    await updater.check();
    await settled(updater);
    assert.equal(updater.getState().state, 'ready');
    assert.equal(releases.downloads.length, fetched, 'not once more');
  }

  const client = updaterIn(t, releases);
  await client.ready();
  // The pid of this living process stands for an installer at work, so the second start has to
  // find the installation under way.
  const spawnInstall = () => ({ pid: process.pid });
  const starts = [client.again({ spawnInstall }), client.again({ spawnInstall })];
  // Both are initialised before either handles its start, so both have seen the same pending
  // version. Both then answer `handled`, yet the log shows one preparation and the failure count
  // rises once, to 1, already at the handover.
  for (const updater of starts) await updater.init();
  assert.deepEqual(await Promise.all(starts.map((one) => one.handleStartup())), [{ handled: true }, { handled: true }]);
  assert.equal(client.log().match(/准备安装/g)?.length, 1);
  assert.equal(client.read('pending.json').failures, 1);
  await assert.rejects(
    async () => {
      // Without this the record of the run above, whose pid is alive, would keep the next start
      // from trying to spawn anything.
      fs.rmSync(path.join(client.again().getUpdatesDir(), 'installing.json'));
      const updater = client.again({ spawnInstall: () => Promise.reject(new Error('no runtime')) });
      await updater.init();
      await updater.handleStartup();
    },
    { message: 'no runtime' },
  );
  assert.equal(client.read('status.json').state, 'failed');
});

test('a start makes sense of what the last one left', async (t) => {
  const releases = await startReleases(t);
  const release = { version: '1.1.0', sha256: '', signatureB64: 's' };
  // Nothing has been published yet, so the expected states come from the files alone. The third
  // entry is the error's message or, where there is no error, the note.
  const cases: [files: Record<string, unknown>, state: UpdateState, said: string][] = [
    [{ 'status.json': { state: 'downloading', latest: release, percent: 40 } }, 'available', ''],
    [
      { 'status.json': { state: 'downloading', latest: { version: '1.0.0' } } },
      'idle',
      '发布台版本 v1.0.0 已是当前版本，已停止「后台下载」陈旧状态',
    ],
    [{ 'status.json': { state: 'applying' } }, 'idle', ''],
    [{ 'status.json': { state: 'checking' } }, 'idle', ''],
    [{ 'status.json': { state: 'ready' } }, 'available', '待安装标记已丢失，已重新等待下载'],
    [
      { 'pending.json': { targetVersion: '1.1.0', file: '/gone', size: 5 } },
      'available',
      '上次下载的安装包不完整，已重新等待下载',
    ],
    [{ 'status.json': [], 'pending.json': 'x' }, 'idle', ''],
    [
      { 'install-result.json': { status: 'rolled_back', targetVersion: '1.1.0', reason: 'health_timeout' } },
      'failed',
      '新版本 v1.1.0 启动失败，已回滚到 v1.0.0',
    ],
  ];
  for (const [files, state, said] of cases) {
    const client = updaterIn(t, releases);
    // `write` makes no folders, so a first start has to create the update folder before files can
    // be put there.
    await client.again().init();
    for (const [name, value] of Object.entries(files)) client.write(name, value);
    const status = await client.again().init();
    // The percentage must be 0 even where the file said 40, because no download survives the end
    // of its process.
    assert.deepEqual([status.state, status.error?.message ?? status.note, status.percent], [state, said, 0]);
  }

  await releases.publish('1.1.0', setup);
  const client = updaterIn(t, releases);
  await client.again().init();
  client.write('install-result.json', {
    status: 'rollback_failed',
    targetVersion: '1.1.0',
    manualSteps: ['1) 第一步'],
  });
  const updater = client.again();
  assert.match(
    (await updater.init()).error!.message,
    /^新版本 v1.1.0 启动失败，未能自动回滚；处理步骤见 .*update.log$/,
  );
  assert.match(client.log(), /1\) 第一步/);
  // The check does find 1.1.0 on the server, but the failed result read by `init` bars that
  // version, so nothing is downloaded.
  assert.equal((await updater.check()).error?.message, 'v1.1.0 曾启动失败并回滚，已暂停自动安装');
  assert.deepEqual(releases.downloads, []);
});

test('a new version says that it came up, to whoever gave it a token', async (t) => {
  const releases = await startReleases(t);
  await releases.publish('1.1.0', setup);
  const client = updaterIn(t, releases);
  await client.ready();
  const updater = client.again({ appVersion: '1.1.0' });
  const token = 'ab'.repeat(16);
  // No flag, a flag without a value, a path, and 33 characters instead of 32. The token becomes
  // part of a file name below `health`, so only the exact form may pass.
  for (const argv of [[], ['--health-token'], ['--health-token', '../x'], ['--health-token', `${token}0`]]) {
    assert.equal(updater.markHealthyFromArgv(argv), false);
  }
  // This updater had no `init`, so the health file and the removal of `pending.json` must not
  // depend on one.
  assert.equal(updater.markHealthyFromArgv(['exe', '--updated', '--health-token', token]), true);
  assert.equal(client.read(`health/${token}.ok`).version, '1.1.0');
  assert.ok(!client.has('pending.json'));
});
