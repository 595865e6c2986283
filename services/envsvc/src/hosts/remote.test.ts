/*
 * Follows an app on a second host through releases while the agent dies, its connection is cut or
 * the container engine stops. The service knows two hosts, each backed by its own Docker double,
 * and an agent started as a program does the work for `far`. The tests compare three views: the
 * service's answer to a release, what the app itself says, and the records kept afterwards. One
 * environment carries its state through all steps of a test, so they cannot be reordered.
 */
import assert from 'node:assert/strict';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot, runChild } from '#common';
import type { EnvRelease } from '#contracts/environment-releases';
import { installDocker } from '#tests/doubles/docker';
import { HOST, packApp, startEnvironments } from '#tests/environments';
import { startProgram } from '#tests/service';
import { tempDir, until } from '#tests/support';

const AGENT = path.join(codeRoot, 'services/env-agent/src/server.ts');
const TOKEN = 'agent-token';

/** A line to a service that can be cut and mended; whoever is connected notices nothing but silence or a refusal. */
async function lineTo(t: TestContext, url: string) {
  const open = new Set<Socket>();
  let isCut = false;
  const server = createServer((near) => {
    // While the line is cut, a new connection is accepted and dropped at once.
    if (isCut) return near.destroy();
    const far = connect(Number(new URL(url).port), '127.0.0.1');
    for (const [one, other] of [
      [near, far],
      [far, near],
    ] as const) {
      open.add(one);
      one.pipe(other);
      // A socket error without a listener would be thrown and end the test process. Close follows
      // an error, so the other end goes down as well.
      one.on('error', () => {}).on('close', () => other.destroy());
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Destroying the sockets alone would let the agent connect again; the flag keeps it out until
  // `mend`.
  const cut = () => {
    isCut = true;
    for (const socket of open) socket.destroy();
  };
  // The server finishes closing when its connections are gone, so they are cut first.
  t.after(() => {
    cut();
    server.close();
  });
  // Port 0 let the system choose a free port, which is read back here.
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, cut, mend: () => (isCut = false) };
}

test('another host joins, runs an app and is out of reach in the middle of a release', async (t) => {
  const [here, there] = [await installDocker(t), await installDocker(t)];
  const far = { ...HOST, id: 'far', executable: true };
  const env = { ...here.env, ENV_AGENT_TOKEN: TOKEN, ENV_HOSTS: JSON.stringify([HOST, far]) };
  // Replaced after the restart below; `release` and `says` read the variable when called and so
  // reach the new one.
  let service = await startEnvironments(t, env);
  const vm = await service.create({ appId: 'pump', hostId: 'far' });
  const release = (version: string, code = '') =>
    service.ask('POST', `/env/vms/${vm.id}/release`, { version, artifact: packApp(t, version, code) });
  const says = async () => (await service.ask('GET', '/apps/pump/api/')).body.says;
  // No agent has reported for `far` yet, so the start fails at once.
  assert.equal((await service.ask('POST', `/env/vms/${vm.id}/start`)).body.message, '启动失败：agent_offline: far');

  const folder = tempDir(t);
  // The agent alone goes through this line, while the test asks the service directly. The line
  // keeps leading to the port that the service has now, also after the restart.
  const line = await lineTo(t, service.url);
  const settings = { DAVUDOV_INSTALL_DIR: folder, ENV_POLL_MS: '50', ENV_HEARTBEAT_MS: '3000' };
  const agentEnv = { ...settings, ...there.env, ENV_BASE: line.url, ENV_AGENT_TOKEN: TOKEN, HOST_ID: 'far' };
  const startAgent = () => {
    const program = startProgram(AGENT, agentEnv, folder);
    t.after(program.kill);
    return program;
  };
  const agent = startAgent();
  // `far` stands second in `ENV_HOSTS`, hence index 1.
  await until('the host reports', async () => (await service.ask('GET', '/env/hosts')).body.data.hosts[1].online);

  const first = await release('1.0.0');
  assert.equal(first.status, 200, JSON.stringify(first.body));
  // The container runs in the double of the other host, and none on this one.
  assert.deepEqual([here.running(), there.running()], [[], [`davudov-vm-${vm.id}`]]);
  assert.equal(await says(), '1.0.0');
  // The code ends the app's process, so the deployment fails; the agent is in reach and the
  // rollback succeeds within the same request.
  assert.equal((await release('2.0.0', 'process.exit(1);')).body.message, '发布失败于「部署」，已自动回滚');
  assert.equal(await says(), '1.0.0');

  await service.kill();
  // Removed behind the service's back while it is down. The test asks for no start afterwards, so
  // the service has to bring the app back by itself.
  await runChild('docker', ['rm', '-f', `davudov-vm-${vm.id}`], { env: there.env });
  service = await service.restart();
  await until('it runs again', async () => (await says()) === '1.0.0');

  const runs = () => there.calls().filter(([command]) => command === 'run').length;
  const tried = async (version: string, code?: string) => {
    // Counted before the release begins, so that its own `run` is the one waited for.
    const before = runs();
    const unfinished = release(version, code);
    await until('the new version is tried', () => runs() === before + 1);
    // Wrapped in an object because an async function that returned the bare promise would wait for
    // the release to end.
    return { unfinished };
  };
  const begun = await tried('2.5.0', 'const healthy = () => false;');
  // The job is in the hands of an agent that dies. Its successor can still be asked to roll back,
  // so the answer reports a rollback.
  await agent.kill();
  startAgent();
  assert.equal((await begun.unfinished).body.message, '发布失败于「部署」，已自动回滚');
  assert.equal(await says(), '1.0.0');

  const { unfinished } = await tried('3.0.0');
  // Now neither the result of the deployment nor an order to roll back gets through, so the
  // release fails with the old version not restored.
  line.cut();
  const { status, body } = await unfinished;
  assert.deepEqual([status, body.message], [409, '发布失败于「部署」，未回滚']);
  // The app is asked while the line is still cut: the new version runs although the release was
  // reported as failed.
  await until('it has come up over there all the same', async () => (await says()) === '3.0.0');

  line.mend();
  // No request asks for this: once the agent is in reach again, the service makes up for the
  // missed rollback.
  await until('the old version is back', async () => (await says()) === '1.0.0');
  // `until` gives back the value that ended the wait, so the callback returns the list itself once
  // its newest entry is marked.
  const releases = await until('the history tells it', async () => {
    const { releases } = (await service.ask('GET', '/env/releases')).body.data;
    return releases[0].rolledBack && releases;
  });
  // Newest first; 1.0.0 is the one version that was not rolled back.
  assert.deepEqual(
    releases.map(({ version, rolledBack }: EnvRelease) => [version, rolledBack]),
    [
      ['3.0.0', true],
      ['2.5.0', true],
      ['2.0.0', true],
      ['1.0.0', false],
    ],
  );
  const { appVersion, status: state } = (await service.ask('GET', `/env/vms/${vm.id}`)).body.data;
  assert.deepEqual([appVersion, state, there.emptied()], ['1.0.0', 'running', []]);
});

test('an app of another host is as its record says after the engine there was away', async (t) => {
  const there = await installDocker(t);
  const far = { ...HOST, id: 'far', executable: true };
  const env = { ...(await installDocker(t)).env, ENV_AGENT_TOKEN: TOKEN, ENV_HOSTS: JSON.stringify([HOST, far]) };
  const service = await startEnvironments(t, env);
  const folder = tempDir(t);
  const settings = { DAVUDOV_INSTALL_DIR: folder, ENV_POLL_MS: '50', ENV_BASE: service.url, ENV_AGENT_TOKEN: TOKEN };
  // Connected directly this time, since here the engine fails and not the connection.
  t.after(startProgram(AGENT, { ...settings, ...there.env, HOST_ID: 'far' }, folder).kill);
  await until('the host reports', async () => (await service.ask('GET', '/env/hosts')).body.data.hosts[1].online);
  const { id } = await service.create({ appId: 'pump', hostId: 'far' });
  const release = async (version: string) => {
    const { body } = await service.ask('POST', `/env/vms/${id}/release`, { version, artifact: packApp(t, version) });
    return body.message;
  };
  assert.equal(await release('1.0.0'), 'success');

  // The agent stays in reach but can neither deploy nor roll back without its engine.
  there.stopEngine();
  assert.equal(await release('2.0.0'), '发布失败于「部署」，未回滚');
  there.startEngine();
  // As after the cut line, the rollback follows without a request once the engine is back.
  await until('the way back', async () => (await service.ask('GET', '/env/releases')).body.data.releases[0].rolledBack);
  const { status, appVersion } = (await service.ask('GET', `/env/vms/${id}`)).body.data;
  assert.deepEqual([status, appVersion, there.emptied()], ['running', '1.0.0', []]);
  // The record alone could be wrong, so the app is asked as well.
  assert.equal((await service.ask('GET', '/apps/pump/api/')).body.says, '1.0.0');
});
