import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { installDocker } from '#tests/doubles/docker';
import { HOST, packApp, startEnvironments } from '#tests/environments';
import { startProgram } from '#tests/service';
import { tempDir, until } from '#tests/support';

const AGENT = path.join(codeRoot, 'services/env-agent/src/server.ts');
const TOKEN = 'agent-token';

test('another host joins, runs an app and is lost in the middle of a release', async (t) => {
  const [here, there] = [await installDocker(t), await installDocker(t)];
  const far = { ...HOST, id: 'far', executable: true };
  const env = { ...here.env, ENV_AGENT_TOKEN: TOKEN, ENV_HOSTS: JSON.stringify([HOST, far]) };
  let service = await startEnvironments(t, env);
  const vm = await service.create({ appId: 'pump', hostId: 'far' });
  const release = (version: string, code = '') =>
    service.ask('POST', `/env/vms/${vm.id}/release`, { version, artifact: packApp(t, version, code) });
  assert.equal((await service.ask('POST', `/env/vms/${vm.id}/start`)).body.message, '启动失败：agent_offline: far');

  const folder = tempDir(t);
  const settings = { DAVUDOV_INSTALL_DIR: folder, ENV_POLL_MS: '20', ENV_HEARTBEAT_MS: '100' };
  const agentEnv = { ...settings, ...there.env, ENV_BASE: service.url, ENV_AGENT_TOKEN: TOKEN, HOST_ID: 'far' };
  const startAgent = () => {
    const program = startProgram(AGENT, agentEnv, folder);
    t.after(program.kill);
    return program;
  };
  const agent = startAgent();
  const seen = () =>
    until('the host reports', async () => (await service.ask('GET', '/env/hosts')).body.data.hosts[1].online);
  await seen();

  const first = await release('1.0.0');
  assert.equal(first.status, 200, JSON.stringify(first.body));
  assert.deepEqual([here.running(), there.running()], [[], [`davudov-vm-${vm.id}`]]);
  assert.equal((await service.ask('GET', '/apps/pump/api/')).body.says, '1.0.0');
  assert.equal((await release('2.0.0', 'process.exit(1);')).body.message, '发布失败于「部署」，已自动回滚');
  assert.equal((await service.ask('GET', '/apps/pump/api/')).body.says, '1.0.0');

  await service.kill();
  await runChild('docker', ['rm', '-f', `davudov-vm-${vm.id}`], { env: there.env });
  service = await service.restart({ ENV_AGENT_TIMEOUT_MS: '5000' });
  await until('it runs again', async () => (await service.ask('GET', '/apps/pump/api/')).body.says === '1.0.0');

  const runs = () => there.calls().filter(([command]) => command === 'run').length;
  const before = runs();
  const unfinished = release('3.0.0', 'await new Promise((resolve) => setTimeout(resolve, 1e6));');
  await until('the new version is tried', () => runs() === before + 1);
  await agent.kill();
  const { status, body } = await unfinished;
  assert.deepEqual([status, body.message], [409, '发布失败于「部署」，未回滚']);

  service = await service.restart(); // as for a host that was silent for long, the next report is an arrival
  startAgent();
  await until(
    'the old version is back',
    async () => (await service.ask('GET', '/apps/pump/api/')).body.says === '1.0.0',
  );
});
