/*
 * Runs whole installations in folders of their own, with the steps that touch the machine
 * replaced, and compares the result file, the folders and the recorded launches. The cases follow
 * the point of failure: before the copy is taken nothing may change, after it the earlier version
 * must come back, and if that fails too the result must say where everything lies. The last two
 * tests are different: one runs the program as a child process, the other the real `killTree`.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { needs, setEnv, tempDir } from '#tests/support';
import type { InstallRequest } from '../update-install/request.ts';
import { type InstallSteps, usualSteps } from '../update-install/steps.ts';
import { updateFiles } from '../updater/files.ts';
import { isAtWork } from '../updater/installing.ts';
import { installation, token } from './installation.fixture.ts';

/**
 * What the app folder holds before an update. In the comparisons below, `['app']` beside it means
 * that no keep, broken or restored folder was left next to the app.
 */
const OLD = ['config', 'dsh-home', 'old.js', 'var', 'version.json'];

test('a version that comes up stays, and takes nothing of the user away', async (t) => {
  const client = installation(t);
  client.write('updates/downloads/setup-1.0.9.exe', '');
  const shipped = fs.readdirSync(path.join(codeRoot, 'plugins')); // the next version may lack any of them
  for (const id of ['added', ...shipped]) {
    client.write(`install/resources/app/plugins/${id}/manifest.json`, '{}');
  }
  client.write('install/resources/app/plugins/added/notes/today.txt', '');
  client.write('install/resources/app/config/plugins.json', '{"enabled":["added","device-read"]}');
  const outcome = await client.run({
    async spawnInstaller() {
      client.replace();
      // The new version brings no plugins at all, so whatever is found there afterwards was
      // carried over from the snapshot.
      fs.rmSync(client.at('install/resources/app/plugins'), { recursive: true });
      client.write('install/resources/app/config/plugins.json', '{"enabled":["device-read","device-write","new"]}');
      return { code: 0 };
    },
  });
  assert.ok(outcome.ok);
  assert.deepEqual(client.launched, [['--updated', '--health-token', token]]);
  const { status, healthVersion } = client.result()!;
  assert.deepEqual([status, healthVersion], ['installed', '1.1.0']);
  assert.deepEqual(client.files()[0], ['config', 'dsh-home', 'plugins', 'var', 'version.json']);
  // Every plugin of the repository was installed before, yet only the added one is carried over. A
  // shipped plugin that is missing from `OWN_PLUGINS` would turn up here and fail the test.
  assert.deepEqual(fs.readdirSync(client.at('install/resources/app/plugins')), ['added']);
  assert.ok(client.has('install/resources/app/plugins/added/notes/today.txt'));
  assert.ok(client.has('install/resources/app/config/mine.json'));
  const { enabled } = JSON.parse(fs.readFileSync(client.at('install/resources/app/config/plugins.json'), 'utf8'));
  // `added` and `device-read` were chosen before. `device-write` had a folder but was not enabled,
  // so it counts as switched off and stays off. `new` had no folder in the old version, so it
  // begins enabled, as shipped.
  assert.deepEqual(enabled, ['added', 'device-read', 'new']);
  assert.deepEqual(fs.readdirSync(client.at('updates/downloads')), ['setup-1.1.0.exe']);
  assert.deepEqual(fs.readdirSync(client.at('updates')).sort(), [
    'downloads',
    'health',
    'install-result.json',
    'rollback',
    'update.log',
  ]);
});

test('a slow installation is left alone from its first step to its last', async (t) => {
  const MINUTES_10 = 600_000;
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const client = installation(t);
  const atWork: boolean[] = [];
  // Lets ten minutes go by within a step and then asks whether the installation still counts as at
  // work. That holds only if progress was noted again shortly before each of these steps.
  const pass = () => {
    t.mock.timers.tick(MINUTES_10);
    atWork.push(isAtWork(updateFiles(client.at('updates'))));
  };
  const outcome = await client.run({
    async spawnInstaller() {
      pass();
      client.replace();
      return { code: 0 };
    },
    async waitForHealth() {
      pass();
      return null;
    },
    renameImpl(from, to) {
      // The third pass belongs to the rollback: the missing health report leads there, and its
      // first rename comes with two passes recorded. Later renames find three and add none.
      if (atWork.length === 2) pass();
      fs.renameSync(from, to);
    },
  });
  assert.deepEqual([outcome.ok, atWork], [false, [true, true, true]]);
});

test('what fails after the copy was taken is undone, with the user’s data in place', async (t) => {
  // `ended` lists the processes that had to be killed. It is empty where the failure comes before
  // the new version is launched, and holds 77 where that client was already running.
  const cases: [steps: Partial<InstallSteps>, change: Partial<InstallRequest>, facts: object, ended: number[]][] = [
    [{ spawnInstaller: async () => ({ code: 1 }) }, {}, { reason: 'install_failed', code: 1, detail: '' }, []],
    [{ spawnInstaller: async () => ({ code: 0 }) }, {}, { reason: 'version_mismatch', installedVersion: '1.0.0' }, []],
    [{}, { healthToken: '' }, { reason: 'no_health_token' }, []],
    [{ waitForHealth: async () => null }, {}, { reason: 'health_timeout' }, [77]],
    [
      { waitForHealth: async () => ({ version: '1.0.9' }) },
      {},
      { reason: 'version_mismatch', healthVersion: '1.0.9' },
      [77],
    ],
  ];
  for (const [steps, change, facts, ended] of cases) {
    const client = installation(t);
    // A rename keeps the inode while a copy gets a new one, so the comparison below proves that
    // the user's data was moved and not copied.
    const inode = fs.statSync(client.at('install/resources/app/var')).ino;
    const outcome = await client.run(steps, change);
    assert.ok('rolledBack' in outcome && outcome.rolledBack);
    const result = client.result()!;
    // Laying the expected facts over the result must change nothing. This checks those fields and
    // leaves the others, such as the time, open.
    assert.deepEqual({ ...result, ...facts, status: 'rolled_back', manualSteps: [] }, result);
    assert.deepEqual([client.version(), client.files()], ['1.0.0', [OLD, ['app']]]);
    assert.equal(fs.statSync(client.at('install/resources/app/var')).ino, inode);
    // The last launch has no health token: it is the earlier version started again, not the new
    // one on trial.
    assert.deepEqual([client.ended, client.launched.at(-1)], [ended, ['--updated']]);
    assert.ok(!client.has('updates/pending.json'));
  }
});

test('what fails before leaves everything as it was', async (t) => {
  const outside = '/tmp/../etc/hosts';
  // One block of 1024 bytes is free, which is the `free: 1024` expected in the result.
  const full = { statfsImpl: () => ({ bavail: 1, bsize: 1024 }) };
  const cases: [steps: Partial<InstallSteps>, change: Partial<InstallRequest>, reason: string, facts: object | null][] =
    [
      [{}, { installer: outside }, 'bad_installer_path', { detail: '安装包不在 updates 目录内' }],
      [{}, { installer: 'UPDATES/../x.exe' }, 'bad_installer_path', {}],
      [{}, { installer: 'UPDATES/x.exe' }, 'installer_missing', {}],
      [full, {}, 'disk', { free: 1024 }],
      [{}, { rollbackDir: 'UPDATES/pending.json/x' }, 'snapshot', {}],
      [{}, { targetVersion: '' }, 'bad_request', null],
    ];
  for (const [steps, change, reason, facts] of cases) {
    const client = installation(t);
    // The folder exists only once the case has its own installation, so `UPDATES` is filled in
    // here. The `rollbackDir` case then points below `pending.json`, which is a file, so no
    // snapshot folder can be made there.
    const placed = Object.entries(change).map(([name, value]) => [
      name,
      `${value}`.replace('UPDATES', client.at('updates')),
    ]);
    const outcome = await client.run(steps, Object.fromEntries(placed));
    assert.deepEqual([outcome.ok, 'reason' in outcome && outcome.reason], [false, reason]);
    const result = client.result();
    // Laid over the result, the facts must change nothing. A bad request is the exception: it
    // leaves no result file at all.
    if (facts) assert.deepEqual({ ...result, ...facts, status: 'failed', reason }, result);
    else assert.equal(result, null);
    assert.deepEqual([client.files(), client.launched, client.has('updates/pending.json')], [[OLD, ['app']], [], true]);
  }
});

test('when the earlier version can’t be had back, a person learns where everything lies', async (t) => {
  const broken = { waitForHealth: async () => null };
  // Fails each rename that has `where` in either path and carries out the others, so a restore can
  // be stopped at a chosen move.
  const failing = (where: string) => (from: string, to: string) => {
    if (from.includes(where) || to.includes(where)) throw new Error(`busy: ${where}`);
    fs.renameSync(from, to);
  };
  const moved = installation(t);
  // The user's data has already moved to the keep folder when moving the app aside fails. It is
  // moved back, so the new version stays in place with its data, `aside` is null, and the earlier
  // client is not started.
  await moved.run({ ...broken, renameImpl: failing('app.broken') });
  const { status, manualSteps, keepRoot, aside } = moved.result()!;
  assert.deepEqual([status, manualSteps?.length, aside, moved.launched.length], ['rollback_failed', 5, null, 1]);
  assert.ok(manualSteps![2]!.endsWith(`保留目录 ${keepRoot}。`));
  assert.deepEqual([moved.version(), moved.has('install/resources/app/var/data.txt')], ['1.1.0', true]);

  const lost = installation(t);
  await lost.run({
    async waitForHealth() {
      // Deletes the copied program while the new version is on trial. The restore finds out when
      // it prepares its copy, but still moves data and app away before it fails, so both
      // `keepRoot` and `aside` are set.
      for (const name of fs.readdirSync(lost.at('updates/rollback'))) {
        fs.rmSync(lost.at('updates/rollback', name, 'app'), { recursive: true });
      }
      return null;
    },
  });
  const result = lost.result()!;
  assert.equal(result.status, 'rollback_failed');
  assert.equal(fs.readFileSync(path.join(result.keepRoot!, 'var/data.txt'), 'utf8'), 'data');
  assert.ok(fs.existsSync(path.join(result.aside!, 'version.json')));
});

test('the program says by its exit code how it went', async (t) => {
  const folder = tempDir(t);
  const script = path.join(import.meta.dirname, '../update-install.ts');
  const request = (text: string) => {
    // The length of the text keeps the names apart: `{}` goes to `2.json` and `no JSON` to
    // `7.json`.
    const file = path.join(folder, `${text.length}.json`);
    fs.writeFileSync(file, text);
    return ['--request', file];
  };
  // Code 2 comes with the usage text, for no request or a file that isn't there. A request without
  // content gives 3, and one that can't be parsed gives 1.
  const cases: [args: string[], code: number, usage: boolean][] = [
    [[], 2, true],
    [['--request', path.join(folder, 'none')], 2, true],
    [request('{}'), 3, false],
    [request('no JSON'), 1, false],
  ];
  const runs = cases.map(([args]) => runChild(process.execPath, [script, ...args], { timeoutMs: 120_000 }));
  for (const [i, { code, stderr }] of (await Promise.all(runs)).entries()) {
    assert.deepEqual([code, stderr.includes('--request <install-request.json>')], cases[i]!.slice(1));
  }
});

test('on Windows a client is ended with all that it started', needs('sh'), async (t) => {
  const folder = tempDir(t);
  const told = path.join(folder, 'told');
  // A script named `taskkill`, found first on the PATH, writes down its arguments, so the Windows
  // branch can run elsewhere without ending a process.
  fs.writeFileSync(path.join(folder, 'taskkill'), `#!/bin/sh\necho "$@" > "${told}"\n`, { mode: 0o755 });
  setEnv(t, { PATH: `${folder}${path.delimiter}${process.env.PATH}` });
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  // Registered before the platform is changed, so it is put back even when the test fails.
  t.after(() => Object.defineProperty(process, 'platform', platform));
  Object.defineProperty(process, 'platform', { ...platform, value: 'win32' });
  await usualSteps().killTree(4242);
  assert.equal(fs.readFileSync(told, 'utf8'), '/F /T /PID 4242\n');
});
