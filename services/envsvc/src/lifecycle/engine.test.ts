/*
 * Takes the container engine away at awkward moments and checks what the service then says and
 * does. The first test goes through a stop, a release and a restart of the service without the
 * engine, and expects the record to keep the last version that worked. The second needs a real
 * engine, since it is the engine that starts a crashed app again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments } from '#tests/environments';
import { until } from '#tests/support';

test('apps come back with the container engine, and nothing counts as done without it', async (t) => {
  const docker = await installDocker(t);
  let service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump' });
  const act = (name: string, body?: object) => service.ask('POST', `/env/vms/${id}/${name}`, body);
  const answers = async () => (await service.ask('GET', '/apps/pump/api/')).body.says;
  const stateOf = async () => {
    const { status, appVersion } = (await service.ask('GET', `/env/vms/${id}`)).body.data;
    return [status, appVersion];
  };
  assert.equal((await act('deploy', { version: '1.0.0', artifact: packApp(t, '1.0.0') })).status, 200);

  docker.stopEngine('KILL');
  // The stop can't be confirmed, so the request fails and the record still says running. That is
  // why the app comes back with the engine.
  const stopped = await act('stop');
  assert.deepEqual(
    [stopped.status, stopped.body.reason, await stateOf()],
    [500, 'internal_error', ['running', '1.0.0']],
  );
  docker.startEngine();
  await until('it answers again', async () => (await answers()) === '1.0.0');

  // This version never reports itself healthy, which keeps the release open until the engine is
  // stopped under it.
  const unfinished = act('release', {
    version: '2.0.0',
    artifact: packApp(t, '2.0.0', 'const healthy = () => false;'),
  });
  // The first run belongs to the deploy of 1.0.0, the second to the version being released.
  await until('the new version is tried', () => docker.calls().filter(([command]) => command === 'run').length === 2);
  docker.stopEngine();
  assert.equal((await unfinished).body.message, '发布失败于「部署」，未回滚');
  assert.deepEqual(await stateOf(), ['running', '1.0.0']);
  docker.startEngine();
  await until('the version before is back', async () => (await answers()) === '1.0.0');

  docker.stopEngine();
  // The service comes up without its engine too, but refuses a start until the engine is found.
  service = await service.restart();
  const { adapter } = (await service.get('/env/health')).body.data;
  assert.deepEqual([adapter.available, (await act('start')).body.reason], [false, 'driver_unavailable']);
  docker.startEngine();
  await until('it is found', async () => (await service.get('/env/health')).body.data.adapter.available);
  await until('it answers once more', async () => (await answers()) === '1.0.0');
  assert.deepEqual([await stateOf(), docker.emptied()], [['running', '1.0.0'], []]);

  // The counterpart: what was stopped on purpose must not come back with the engine.
  await act('stop');
  docker.stopEngine();
  docker.startEngine();
  assert.deepEqual([await stateOf(), docker.running()], [['stopped', '1.0.0'], []]);
});

/**
 * With the variable set this is false and the test runs; without it the text is the reason for
 * skipping.
 */
const REAL = { skip: !process.env.CONTAINER_ENGINE && 'only the real engine watches over its containers' };

test('an app that ends by itself is started again', REAL, async (t) => {
  const docker = await installDocker(t);
  const service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump', memMB: 64 });
  // Once opened, it takes 8 MiB every 20 ms and keeps hold of it, so 64 MB are gone after about
  // eight rounds. Filling with ones makes the memory really used.
  const greedy = `setInterval(() => opened && (globalThis.all ??= []).push(Buffer.alloc(8 << 20, 1)), 20);
    console.log('started');`;
  const { body } = await service.ask('POST', `/env/vms/${id}/deploy`, { artifact: packApp(t, '1.0.0', greedy) });
  const ask = (path: string) =>
    fetch(`http://127.0.0.1:${body.data.vm.port}${path}`).then(
      ({ ok }) => ok,
      () => false,
    );
  await ask('/open');
  // The outage has to be seen first, or the next wait could be met by the process that is about to
  // die.
  await until('it has run out of memory', async () => !(await ask('/')));
  await until('it answers again', () => ask('/'));
});
