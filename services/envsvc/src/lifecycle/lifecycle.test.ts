/*
 * Follows environments through their whole life: creation and refusals, restarts after a kill, a
 * full disk and requests that overlap. Most tests start the service and talk to it over HTTP, some
 * with a container engine and some with the simulated driver. The one about the full disk builds
 * the parts itself and calls stopVm directly, to see the order of steps inside. Waiting is done
 * with until, on something that can be observed, since processes and containers take their own
 * time.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { createServer } from 'node:http';
import path from 'node:path';
import { test } from 'node:test';
import { readLines } from '#common';
import type { VmRecord } from '#contracts/environments';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments, type TestEnvironments } from '#tests/environments';
import { tempDir, until } from '#tests/support';
import { createParts } from '../parts.ts';
import { readSettings } from '../settings.ts';
import { stopVm } from './actions.ts';

const folderOf = ({ folder }: TestEnvironments) => path.join(folder, 'services/var/envsvc');

test('an environment is made, described and refused as people ask for it', async (t) => {
  // One host that takes environments, one that is merely listed, and one that is executable but
  // too small for the default 512 MB.
  const hosts = [
    { id: 'local', cpu: 4, memMB: 2048, diskGB: 100, maxVms: 3 },
    { id: 'listed', cpu: 4, memMB: 2048, diskGB: 100, maxVms: 3 },
    { id: 'small', cpu: 1, memMB: 256, diskGB: 100, maxVms: 3, executable: true },
  ];
  const env = { ENV_HOSTS: JSON.stringify(hosts), ENV_QUOTA: '{"vcpu":4}' };
  const service = await startEnvironments(t, env);
  // A body that isn't valid gets the defaults. A cpu of 0 counts as not named and becomes 1, a
  // name of 99 characters is cut to 60, and " Prod " is read as prod. Together the three take 1 +
  // 1 + 2 = 4 vcpu, the whole quota, which the refusals below build on.
  const made: [body: unknown, expected: Record<string, unknown>][] = [
    ['{', { name: '未命名环境', envType: 'test', cpu: 1, memMB: 512, diskGB: 10, status: 'stopped', port: null }],
    [
      { cpu: 0, envType: ' ', name: '泵'.repeat(99) },
      { cpu: 1, envType: null, name: '泵'.repeat(60) },
    ],
    [
      { cpu: 2, envType: ' Prod ', confirmProd: true, appId: 'pump' },
      { envType: 'prod', hostId: 'local' },
    ],
  ];
  const ids: string[] = [];
  for (const [body, expected] of made) {
    const reply = await service.ask('POST', '/env/vms', body);
    assert.equal(reply.status, 201);
    // Laying the expected fields over the reply changes nothing only if they were there already,
    // so the other fields needn't be listed.
    assert.deepEqual({ ...reply.body.data, ...expected }, reply.body.data);
    ids.push(reply.body.data.id);
  }

  const vm = `/env/vms/${ids[0]}`;
  // The quota is full by now, yet the bad bodies get their own reasons, because the body is
  // checked before the quota. Only the empty body, which is valid, reaches quota_exceeded.
  // Confirming prod takes a real true, not the text.
  const refused: [method: string, path: string, body: unknown, status: number, reason: string][] = [
    ['POST', '/env/vms', { envType: 'qa' }, 400, 'bad_env_type'],
    ['POST', '/env/vms', { envType: 'prod', confirmProd: 'true' }, 400, 'prod_confirm_required'],
    ['POST', '/env/vms', { cpu: -1 }, 400, 'bad_spec'],
    ['POST', '/env/vms', { cpu: 'abc' }, 400, 'bad_spec'],
    ['POST', '/env/vms', {}, 409, 'quota_exceeded'],
    ['PATCH', vm, {}, 400, 'nothing_to_patch'],
    ['PATCH', vm, { envType: null }, 400, 'bad_env_type'],
    ['PUT', vm, { envType: 'prod' }, 400, 'prod_confirm_required'],
    ['PATCH', '/env/vms/vm_none', {}, 404, 'vm_not_found'],
    ['GET', `${vm}/start`, undefined, 404, 'not_found'],
    ['GET', '/env/vms/vm_none/start', undefined, 404, 'vm_not_found'],
    ['POST', `${vm}/rollback`, {}, 409, 'no_snapshot'],
    ['POST', `${vm}/deploy`, {}, 400, 'bad_request'],
    ['GET', '/apps/pump/api', undefined, 502, 'app_backend_not_deployed'],
  ];
  for (const [method, target, body, status, reason] of refused) {
    // The request is the message of the assertion, since a status and a reason alone wouldn't tell
    // which row failed.
    const reply = await service.ask(method, target, body);
    assert.deepEqual(
      [reply.status, reply.body.reason],
      [status, reason],
      `${method} ${target} ${JSON.stringify(body)}`,
    );
  }
  const { message, detail } = (await service.ask('POST', '/env/vms', { cpu: 1.5 })).body;
  assert.equal(message, '超额：vcpu 4+1.5>4');
  assert.deepEqual(detail, [{ resource: 'vcpu', want: 1.5, used: 4, quota: 4 }]);

  // Gives back 2 vcpu. A default environment then makes 2 + 1 = 3 of 4, so the refusals below come
  // from the choice of host and not from the quota.
  await service.ask('DELETE', `/env/vms/${ids[2]}`);
  const placed: [hostId: string, reason: string][] = [
    ['none', 'host_not_found'],
    ['listed', 'host_not_executable'],
    ['small', 'no_host_capacity'],
  ];
  for (const [hostId, reason] of placed) {
    assert.equal((await service.ask('POST', '/env/vms', { hostId })).body.reason, reason);
  }

  // An owner's id of null clears it, while an empty createdBy leaves the one that was there.
  const patch = { envType: 'dev', ownerId: null, ownerName: 'gone', appName: '泵', createdBy: '' };
  const { body } = await service.ask('PATCH', vm, patch);
  const { envType, ownerId, appName, createdBy } = body.data;
  assert.deepEqual([envType, ownerId, appName, createdBy], ['dev', null, '泵', 'admin']);
  const audit = readLines(path.join(folderOf(service), 'env-audit.jsonl'));
  // Exactly two entries: creating, deleting and the refused changes above have left none in this
  // file.
  assert.deepEqual(
    audit.map(({ action, from, to }) => [action, from, to]),
    [
      ['env.type.change', 'test', 'dev'],
      ['env.owner.backfill', null, null],
    ],
  );
});

test('what ran when the service was killed runs again, and only that', async (t) => {
  let service = await startEnvironments(t);
  // Four environments for four fates: one keeps running, one is stopped before the kill, one loses
  // its port meanwhile, and one is never started here.
  const [runs, stopped, blocked, foreign] = await Promise.all(
    ['pump', 'fan', 'gate', 'lift'].map((appId) => service.create({ appId })),
  );
  const started = await Promise.all(
    [runs, stopped, blocked].map(async (vm) => (await service.ask('POST', `/env/vms/${vm!.id}/start`)).body.data),
  );
  assert.equal(new Set(started.map(({ port }) => port)).size, 3);
  await service.ask('POST', `/env/vms/${stopped!.id}/stop`);
  await service.kill();
  const file = path.join(folderOf(service), 'vms.json');
  const document = JSON.parse(fs.readFileSync(file, 'utf8'));
  // The fourth now claims to run although no start was ever asked for. The service must leave that
  // claim as it is.
  Object.assign(
    document.vms.find(({ id }: { id: string }) => id === foreign!.id),
    { status: 'running', port: 1 },
  );
  fs.writeFileSync(file, JSON.stringify(document));
  const other = createServer((_, res) => res.end('somebody else'));
  // Takes the port of the third. It is tried repeatedly because the old back end may hold the port
  // for a moment after its service was killed.
  await until('the back end has ended with its service', () => listens(other, started[2].port));
  t.after(() => other.close());

  service = await service.restart();
  const stateOf = async (vm: { id: string }) => (await service.ask('GET', `/env/vms/${vm.id}`)).body.data.status;
  // Its port is taken, so the new start fails and the record has to say stopped instead of
  // running.
  await until('the blocked one is marked', async () => (await stateOf(blocked!)) === 'stopped');
  const health = await until('the app answers', async () => {
    const { status, body } = await service.ask('GET', '/apps/pump/api');
    // Gives until the body once the status is 200 and false before that, so the body is what the
    // wait returns.
    return status === 200 && body;
  });
  assert.deepEqual([health.appId, health.vm], ['pump', runs!.id]);
  assert.deepEqual(await Promise.all([runs!, stopped!, foreign!].map(stateOf)), ['running', 'stopped', 'running']);

  // An orderly end must not be taken for a wish to stop the apps: what ran before it runs again
  // after the restart.
  assert.equal(await service.stop(), 0);
  service = await service.restart();
  await until('the app answers again', async () => (await service.ask('GET', '/apps/pump/api')).status === 200);
});

/**
 * Resolves to false when the port is taken, so that until can try the same server again. A
 * listener left over from an earlier try does no harm, as a settled promise ignores further calls.
 */
function listens(server: ReturnType<typeof createServer>, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    server.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true));
  });
}

test('a service killed in the middle of a release comes back with the code before it', async (t) => {
  const docker = await installDocker(t);
  let service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump' });
  const release = (version: string, code = '') =>
    service.ask('POST', `/env/vms/${id}/release`, { version, artifact: packApp(t, version, code) });
  assert.equal((await release('1.0.0')).status, 200);
  service = await service.restart();
  const runs = () => docker.calls().filter(([command]) => command === 'run').length;
  // The new code waits 1e6 ms, about 17 minutes, before it goes on, so the kill surely falls
  // within the release. The request breaks off with the service, and its error is expected.
  const unfinished = release('2.0.0', 'await new Promise((resolve) => setTimeout(resolve, 1e6));').catch(() => {});
  await until('the new version is tried', () => runs() === 2); // the restart alone has touched no container
  await service.kill();
  // Lets the broken request end before service points to the restarted one.
  await unfinished;

  service = await service.restart();
  const body = await until('the app answers', async () => {
    const reply = await service.ask('GET', '/apps/pump/api/');
    return reply.status === 200 && reply.body;
  });
  // Version 2.0.0 had been tried but never finished, so its code must not be what comes back.
  assert.deepEqual(body, { says: '1.0.0', version: '1.0.0' });
});

test('a disk with no room for the records refuses a change before the app is gone', async (t) => {
  const stopped: string[] = [];
  const driver = {
    driver: 'docker',
    note: '',
    bootService: async () => ({ port: 22_000 }),
    // push returns the new length, so this notes the id and answers true in one expression.
    stopService: async ({ id }: VmRecord) => stopped.push(id) > 0,
  };
  const settings = readSettings({ ENV_DATA: tempDir(t), ENV_DRIVER: 'docker' });
  const parts = createParts(settings, driver, { available: true, note: '' });
  // Record and mark are set while the disk still works, as for an app that has been running for a
  // while.
  parts.store.save({ id: 'vm_1', hostId: 'local', status: 'running' } as VmRecord);
  parts.started.mark('vm_1', 'up');
  // The real function is held before it is replaced; calling fs.renameSync inside the double would
  // call the double again.
  const { renameSync } = fs;
  const rename = t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    // Stands for the full disk. Only the file of the records is hit, so other files could still be
    // written and a mark set too early would show.
    if (to.endsWith('vms.json')) throw new Error('ENOSPC');
    renameSync(from, to);
  });
  await assert.rejects(stopVm(parts, 'vm_1'), /ENOSPC/);
  // The probe of the store threw before anything else: the driver wasn't asked to stop, and the
  // mark is still up instead of unsure.
  assert.deepEqual([stopped, parts.started.all()], [[], { vm_1: 'up' }]);
  rename.mock.restore();
  // With room on the disk the same call goes through, and settling a stopped environment removes
  // its mark.
  assert.equal((await stopVm(parts, 'vm_1')).status, 'stopped');
  assert.deepEqual([stopped, parts.started.all()], [['vm_1'], {}]);
});

test('changes wait for each other, reads for nobody, and who has left changes nothing', async (t) => {
  const docker = await installDocker(t);
  const service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump' });
  // The app counts as healthy only after /open was asked for, so the test decides when the deploy
  // ends.
  const artifact = packApp(t, '1.0.0', 'const healthy = () => opened;');
  const deploying = service.ask('POST', `/env/vms/${id}/deploy`, { artifact });
  await until('the app is being started', () => docker.running().length === 1);
  const leaving = new AbortController();
  const headers = { 'x-env-token': 'env-token' };
  // Sent while the deploy holds up other changes, and given up below before its turn comes.
  const left = fetch(`${service.url}/env/vms`, { method: 'POST', headers, signal: leaving.signal });
  const last = service.create({ name: 'last' });
  // These must answer while the deploy is still open. If reads waited as well, the test would hang
  // here, since /open is asked for only afterwards.
  for (const target of ['/env/vms', `/env/vms/${id}`, `/env/vms/${id}/snapshots`, '/env/overview']) {
    assert.equal((await service.ask('GET', target)).status, 200);
  }
  leaving.abort();
  await assert.rejects(left);
  // The container runs before the app in it listens, so failed requests give null and are tried
  // again. The first that gets through lets the deploy finish.
  await until('the app listens', () => fetch(`http://127.0.0.1:${docker.lastPort()}/open`).catch(() => null));
  const { status, body } = await deploying;
  assert.deepEqual([status, body.data.vm.appVersion], [200, '1.0.0']);
  await last;
  // The abandoned request would have added a third environment with the default name. The later
  // one was made, so the queue went on past it.
  const { vms } = (await service.ask('GET', '/env/vms')).body.data;
  assert.deepEqual(
    vms.map(({ name }: { name: string }) => name),
    ['未命名环境', 'last'],
  );
});
