/*
 * Tests the Docker driver from outside, through `loadDriver`, against a `docker` command that the
 * tests put on the PATH themselves. They check the command lines it is given, the ports handed
 * out, and which code lies in an environment's folder after deployments, failed starts and
 * rollbacks. The tests set up their own folders and PATH, but within a test the steps build on one
 * another, so their order matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { VmRecord, VmSnapshot } from '#contracts/environments';
import { installDocker } from '#tests/doubles/docker';
import { packApp } from '#tests/environments';
import { setEnv, tempDir } from '#tests/support';
import { loadDriver } from './index.ts';

/**
 * Holds just the fields that these tests need, hence the cast. There is no `codeId`; tests that
 * need one add it.
 */
const record = (id: string) => ({ id, cpu: 0.5, memMB: 256, image: 'x', purpose: '', appId: 'pump' }) as VmRecord;

test('a container gets its share, its code and its settings, and a port of its own', async (t) => {
  const docker = await installDocker(t);
  setEnv(t, { PATH: docker.env.PATH });
  const data = tempDir(t);
  const driver = loadDriver({ ...docker.env, ENV_DOCKER_IMAGE: 'node:20' }, data);
  const { version, ...found } = await driver.detect!();
  assert.match(version!, /^\d+\.\d+\.\d+/);
  assert.deepEqual(found, { available: true, root: docker.root, image: 'node:20' });
  const settings = path.join(data, 'app-env/pump.env');
  fs.mkdirSync(path.dirname(settings));
  fs.writeFileSync(settings, 'DATA_API_KEY=k=1\n');

  const vm = record('vm_1');
  const { port, containerId } = await driver.bootService(vm, '');
  const run = docker.calls().find(([command]) => command === 'run')!;
  const expected = [
    `run -d --init --name davudov-vm-vm_1 --label davudov.vm=vm_1 --label davudov.app=pump --memory 256m --cpus 0.5`,
    `-p 127.0.0.1:${port}:8080 -v ${docker.root}/vms/vm_1/app:/app:ro -e PORT=8080 -e HOST=0.0.0.0 -e APP_ID=pump`,
    `-e APP_VERSION=1.0.0 -e VM_ID=vm_1 -e STATE_DIR=/app/state -e TZ=Asia/Shanghai --env-file ${settings} node:20 node /app/index.mjs`,
  ];
  // Compared as one string, so the order of the arguments counts as well. The record's 256 and 0.5
  // must come out as '--memory 256m' and '--cpus 0.5'.
  assert.equal(run.join(' '), expected.join(' '));
  assert.match(containerId!, /^[0-9a-f]{12}$/);
  const summary = await fetch(`http://127.0.0.1:${port}/api/summary`);
  assert.match(await summary.text(), /"state":\{"appId":"pump"/, 'without code of its own it runs the example');

  // Has the same `appId` as vm_1, so the settings file written above exists for it too; only
  // `createdBy` makes the difference.
  const tried = await driver.bootService({ ...record('vm_r'), createdBy: 'market:review' }, '');
  const told = docker.calls().findLast(([command]) => command === 'run')!;
  assert.ok(!told.includes('--env-file'), 'code that nobody has reviewed learns no key');
  await driver.remove!({ ...record('vm_r'), port: tried.port });

  vm.port = port;
  await driver.stopService(vm);
  // vm_1 is stopped and its port is free on the machine, so the driver has to heed the list of
  // taken ports. On the next start vm_1 gets its recorded port back.
  const other = await driver.bootService(record('vm_2'), '', [port!]);
  assert.notEqual(other.port, port, 'the port belongs to one that is stopped');
  assert.equal((await driver.bootService(vm, '')).port, port);

  const placeholder = await driver.bootService({ ...record('vm_3'), appId: null }, '');
  assert.equal(placeholder.port, null);
  await driver.remove!(vm);
  // vm_r and vm_1 have been removed, which leaves vm_2 and vm_3 running; the one without an app
  // counts too, though it has no port.
  assert.deepEqual([fs.existsSync(`${docker.root}/vms/vm_1`), docker.running().length], [false, 2]);
  assert.deepEqual(await driver.rollback!(vm, null), { ok: false, reason: 'snapshot_missing' });
});

test('an environment runs the code that its record names, whatever was tried after it', async (t) => {
  const docker = await installDocker(t);
  setEnv(t, { PATH: docker.env.PATH });
  const driver = loadDriver(docker.env, '');
  const vm = { ...record('vm_1'), codeId: 'first' };
  // Reads the version out of the text that the packed app contains, so the assertions look at the
  // files themselves and not at what the driver reports.
  const codeIn = (folder: string) => /says: '(.+?)'/.exec(fs.readFileSync(`${folder}/app/index.mjs`, 'utf8'))![1];
  const code = () => codeIn(`${docker.root}/vms/vm_1`);
  await driver.deploy!(record('vm_1'), { artifact: packApp(t, '1.0.0') });
  const { port } = await driver.bootService(vm, '');

  // The record still says 'first', so 1.0.0 is what belongs to it, although `app/` now holds
  // 2.0.0, which exits as soon as it starts.
  await driver.deploy!(vm, { artifact: packApp(t, '2.0.0', 'process.exit(1);') });
  const { dir } = await driver.snapshot!(vm);
  await assert.rejects(driver.bootService({ ...vm, codeId: 'second' }, ''), /^Error: container_not_healthy: /);
  // The failed start leaves 2.0.0 in `app/`, while the snapshot taken for 'first' holds 1.0.0.
  assert.deepEqual([code(), codeIn(dir)], ['2.0.0', '1.0.0']);
  // A new driver has nothing in memory, so it must find the right code from the folder and the
  // record's `codeId` alone.
  await loadDriver(docker.env, '').bootService(vm, ''); // the process that placed the code has ended
  assert.equal(code(), '1.0.0');

  await driver.deploy!(vm, { artifact: packApp(t, '3.0.0') });
  await driver.bootService({ ...vm, codeId: 'third' }, '');
  const torn = packApp(t, '4.0.0');
  // Cut to 100 bytes the package can't be unpacked; the deployment has to fail and leave 3.0.0
  // where it was.
  fs.truncateSync(torn, 100);
  await assert.rejects(driver.deploy!({ ...vm, codeId: 'third' }, { artifact: torn }));
  assert.deepEqual([code(), docker.emptied()], ['3.0.0', []]);

  const back = await driver.rollback!({ ...vm, port, codeId: 'third' }, { dir } as VmSnapshot);
  assert.deepEqual([back.ok, code()], [true, '1.0.0']);
  await driver.bootService({ ...vm, codeId: 'fourth' }, '');
  assert.deepEqual([code(), docker.emptied()], ['1.0.0', []]);
  // The rollback replaced the code of 'third', which stays beside `app/` under that name. Copies
  // from earlier changes are gone, and starting as 'fourth' doesn't remove this one.
  assert.deepEqual(fs.readdirSync(`${docker.root}/vms/vm_1`).sort(), ['app', 'previous-third']);
});

test('without the engine nothing is available', async (t) => {
  // An empty folder as the whole PATH means that no `docker` can be found. The capital in 'Docker'
  // shows that the driver's name is taken in either case.
  setEnv(t, { PATH: tempDir(t) });
  assert.deepEqual(await loadDriver({ ENV_DRIVER: 'Docker' }, '').detect!(), {
    available: false,
    error: 'docker_cli_missing',
  });
});

test('an engine that comes back in the middle of a start was away', async (t) => {
  const bin = tempDir(t);
  // Only `rm` reports that the engine can't be reached; other commands fail with a conflict. The
  // start must pass on the first message, since the conflict would hide the real reason.
  const script = `#!/bin/sh\n[ "$1" = rm ] && echo 'Cannot connect to the Docker daemon' >&2 || echo Conflict >&2\nexit 1\n`;
  fs.writeFileSync(path.join(bin, 'docker'), script, { mode: 0o755 });
  // The folder goes in front, so this script is found before an installed `docker`.
  setEnv(t, { PATH: `${bin}${path.delimiter}${process.env.PATH}` });
  const driver = loadDriver({ ENV_DRIVER: 'docker', ENV_DOCKER_ROOT: tempDir(t) }, '');
  // The async wrapper turns an error thrown at once into a rejection, so both ways of failing are
  // accepted.
  await assert.rejects(async () => driver.bootService(record('vm_1'), ''), /Cannot connect/);
});
