/*
 * Takes real client processes through whole updates: fetching from a test server, handing over to
 * a setup program, and coming up as the new version or going back to the old one. The tests follow
 * the processes through the events that these append to a file, and steer the setup program with
 * marker files. Because events pile up over several starts, a test passes the number already seen
 * when it waits for a new one.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { isAlive } from '#common';
import { startReleases, type TestReleases } from '#tests/releases';
import { notOnWindows, until } from '#tests/support';
import { installClient } from './installed-client.fixture.ts';

async function clientOf(t: TestContext, releases: TestReleases) {
  const client = installClient(t, {
    'config/update.json': JSON.stringify({ feed: releases.feed, downloadBase: releases.downloadBase }),
    'config/update-trust.pem': releases.trustKey,
  });
  return Object.assign(client, {
    read: (name: string) => fs.readFileSync(path.join(client.app, name), 'utf8'),
    logged: (text: string) =>
      until(`"${text}" in the log`, () =>
        fs.readFileSync(path.join(client.updates, 'update.log'), 'utf8').includes(text),
      ),
    /** Fetches the newest version and ends. */
    async fetchUpdate() {
      // The exit code is of no interest, since the client runs on until `stop` kills it. The event
      // comes first, or the kill could hit an unfinished download.
      void client.start();
      await client.event('ready');
      await client.stop();
    },
  });
}

test(
  'a client fetches its next version over a broken line and installs it, and a second start harms nothing',
  notOnWindows,
  async (t) => {
    const releases = await startReleases(t);
    const client = await clientOf(t, releases);
    fs.writeFileSync(path.join(client.app, 'config/model.json'), 'my key', { mode: 0o600 });
    // A trust key that differs from the installed one shows later whether this file came from the
    // new version or was carried over from the old.
    await releases.publish('1.1.0', client.setup('1.1.0', { 'config/update-trust.pem': 'the next key' }));
    // Two connections break, after 100,000 and 150,000 bytes, and the third completes the file,
    // hence three downloads.
    releases.breakAfter = [100_000, 150_000];
    await client.fetchUpdate();
    assert.equal(releases.downloads.length, 3);

    const hold = path.join(client.setups, 'hold');
    // Must exist before the start, so that the setup program stops in its loop and the second
    // start surely falls into the middle of the installation.
    fs.writeFileSync(hold, '');
    assert.equal(await client.start(), 0);
    await until('the setup program', () => fs.existsSync(path.join(client.setups, 'working')));
    assert.equal(await client.start('--hidden'), 0);
    assert.equal(client.events().at(-1)?.event, 'left alone');
    fs.rmSync(hold);

    const { version } = await client.event('up', client.events().length);
    assert.equal(version, '1.1.0');
    const started = client.events().findLast(({ event }) => event === 'start');
    assert.deepEqual([started?.args, started?.state], ['--updated --health-token …', 'idle']);
    await client.logged('安装成功');
    assert.deepEqual(fs.readdirSync(path.join(client.updates, 'rollback')), []);
    assert.deepEqual(fs.readdirSync(path.join(client.updates, 'downloads')), ['qz-tarnello-1.1.0-win-x64.exe']);
    // What the user added stays, with its rights; what belongs to the version came with it.
    assert.deepEqual(
      [client.read('config/model.json'), client.read('config/update-trust.pem')],
      ['my key', 'the next key'],
    );
    // The mask cuts off the bits for the file type, which `mode` holds as well.
    assert.equal(fs.statSync(path.join(client.app, 'config/model.json')).mode & 0o777, 0o600);
    assert.equal(client.read('var/mine.txt'), 'mine');
  },
);

test('a version that does not come up is taken back, and not offered again', notOnWindows, async (t) => {
  const releases = await startReleases(t);
  const client = await clientOf(t, releases);
  client.env.HEALTH_LIMIT_MS = '4000';
  const broken = JSON.stringify({ version: '1.1.0', broken: true });
  // The given files are written after the generated `version.json`, so this one replaces it and
  // carries the `broken` mark along.
  await releases.publish('1.1.0', client.setup('1.1.0', { 'version.json': broken }));
  // Not awaited yet: the client ends only after the signal below, so waiting here would block the
  // test.
  const closed = client.start();
  process.kill((await client.event('ready')).pid, 'SIGUSR2'); // "restart now"
  assert.equal(await closed, 0);
  const { version } = await client.event('up', client.events().length);
  assert.equal(version, '1.0.0');
  const restored = client.events().findLast(({ event }) => event === 'start');
  assert.deepEqual([restored?.args, restored?.error], ['--updated', '新版本 v1.1.0 启动失败，已回滚到 v1.0.0']);
  // Events of 1.0.0 pass by their version alone; a process that reported as another version must
  // have ended, or two clients would run side by side.
  for (const one of client.events()) assert.ok(one.version === '1.0.0' || !isAlive(one.pid));
  assert.equal(client.read('var/mine.txt'), 'mine');
  const after = client.events().length;
  const { error } = await client.event('failed', after);
  assert.equal(error, 'v1.1.0 曾启动失败并回滚，已暂停自动安装');
  assert.equal(releases.downloads.length, 1);
});

test(
  'an installation that is killed in its middle is undone by the next start, and tried again',
  notOnWindows,
  async (t) => {
    const releases = await startReleases(t);
    const client = await clientOf(t, releases);
    fs.writeFileSync(path.join(client.app, 'config/model.json'), 'my key');
    await releases.publish('1.1.0', client.setup('1.1.0'));
    await client.fetchUpdate();
    const [hold, working] = ['hold', 'working'].map((name) => path.join(client.setups, name)) as [string, string];
    fs.writeFileSync(hold, '');
    assert.equal(await client.start(), 0);
    // The setup program writes the pid of its parent, which is the process carrying out the
    // installation. An empty string counts as not yet there, so a file that is created but not yet
    // filled is read again.
    const executor = await until('the setup program', () => fs.existsSync(working) && fs.readFileSync(working, 'utf8'));
    process.kill(Number(executor), 'SIGKILL');
    fs.rmSync(hold);
    // Only the parent was killed. The setup program goes on once `hold` is gone, and the next
    // start must wait for it, or it would meet a half replaced folder.
    await until('the setup program to end by itself', () => fs.existsSync(path.join(client.setups, 'done')));
    // The setup program has removed the user's file and nobody was left to put it back, so its
    // return at the end proves that the next start recovered it.
    assert.ok(!fs.existsSync(path.join(client.app, 'config/model.json')));

    assert.equal(await client.start(), 0);
    assert.equal((await client.event('up', client.events().length)).version, '1.1.0');
    // The click starts the 1.1.0 that was left unconfirmed, which has no arguments. It is taken
    // back to 1.0.0, started with `--updated`, and that client installs 1.1.0 again, this time
    // with a health token.
    assert.deepEqual(
      client
        .events()
        .filter(({ event }) => event === 'start')
        .slice(-3)
        .map(({ version, args }) => [version, args]),
      [
        ['1.1.0', ''],
        ['1.0.0', '--updated'],
        ['1.1.0', '--updated --health-token …'],
      ],
    );
    assert.equal(client.read('config/model.json'), 'my key');
  },
);
