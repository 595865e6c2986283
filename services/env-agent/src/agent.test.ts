/*
 * Tests the agent at two levels. The first three tests start it as a program of its own against a
 * double of the service, which queues jobs, collects results and records requests. The others call
 * `runJob` directly with small drivers made by hand, where files, order and faults can be
 * controlled. Programs write to temporary folders, and intervals are short so that polls and
 * reports come quickly.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot, describeError } from '#common';
import type { AgentJobResult, AgentPayload } from '#contracts/environment-agents';
import { startUpstream } from '#tests/doubles/upstream';
import { startProgram } from '#tests/service';
import { serve, tempDir, until } from '#tests/support';
import { runJob } from './jobs.ts';

const SERVER = path.join(codeRoot, 'services/env-agent/src/server.ts');
const VM = { id: 'vm_0000000a', appId: 'pump', appVersion: '1.0.0', status: 'running', port: null, snapshots: [] };
const HEALTH = '/health';

/** The service as an agent sees it: it hands out each job once and keeps the results. */
async function startJobs(t: TestContext) {
  // Taking a job removes it from the queue, so no poll gets it twice. An empty queue answers with
  // a null job, at which the agent does nothing until its next poll.
  const waiting: object[] = [];
  const results = new Map<string, AgentJobResult>();
  const service = await startUpstream(t, {
    'POST /env/agent/heartbeat': { body: { code: 0, data: { online: true } } },
    'GET /env/agent/jobs': () => ({ body: { code: 0, data: { job: waiting.shift() ?? null } } }),
  });
  let count = 0;
  return {
    service,
    async run(action: string, payload: object): Promise<AgentJobResult> {
      // The sign outside ASCII makes the agent encode the id in the address: the result is only
      // accepted at the encoded place.
      const id = `job_${++count}_中`;
      const place = `POST /env/agent/jobs/${encodeURIComponent(id)}/result`;
      // The place for the result has to exist before the job is queued, since the agent polls
      // every 10 ms and may answer at once.
      service.replies[place] = ({ body }) => {
        results.set(id, body);
        return { body: { code: 0, data: { id, done: true } } };
      };
      waiting.push({ id, hostId: 'host 2', action, payload, status: 'running', at: Date.now() });
      return until(`the result of ${action}`, () => results.get(id));
    },
  };
}

function startAgent(t: TestContext, env: NodeJS.ProcessEnv) {
  const folder = tempDir(t);
  const settings = { PATH: process.env.PATH, DAVUDOV_INSTALL_DIR: folder, ENV_POLL_MS: '10', ENV_HEARTBEAT_MS: '20' };
  // A test's own variables come last and so replace the usual ones, such as the heartbeat
  // interval.
  const agent = startProgram(SERVER, { ...settings, ...env }, folder);
  t.after(agent.kill);
  return { ...agent, data: path.join(folder, 'services/env-agent/var') };
}

test('an agent without its token or the name of its host does not start', async (t) => {
  // The token is looked at first: with neither variable set, only the token is named.
  const cases: [env: NodeJS.ProcessEnv, missing: string][] = [
    [{}, 'ENV_AGENT_TOKEN'],
    [{ ENV_AGENT_TOKEN: 'a' }, 'HOST_ID'],
  ];
  for (const [env, missing] of cases) {
    const agent = startAgent(t, env);
    assert.equal(await agent.exited, 2);
    assert.deepEqual(agent.output, [`[agent] 缺 ${missing}`]);
  }
});

test('an agent reports its host and runs an app there, whatever becomes of single requests', async (t) => {
  const { service, run } = await startJobs(t);
  // Heartbeats are refused during the whole test. The agent only warns about that and must still
  // take and finish every job below.
  service.replies['POST /env/agent/heartbeat'] = { status: 401, body: { code: 401, message: '缺少或错误的令牌' } };
  // The base ends in a slash, yet the requests must arrive at the same paths as without it.
  const agent = startAgent(t, { ENV_BASE: `${service.url}/`, ENV_AGENT_TOKEN: 'a', HOST_ID: 'host 2' });
  await agent.line(/^\[agent\] 心跳失败：\/env\/agent\/heartbeat HTTP 401 缺少或错误的令牌$/);

  // The folder named here would lie beneath a source file, so it can't be created. `usableFolder`
  // then gives null, and the agent falls back to its own data folder.
  const booted = await run('boot', { vm: VM, dataDir: path.join(SERVER, 'no folder') });
  assert.ok(booted.ok);
  // The port is known only after the boot. The later jobs need it, as health is asked at
  // `vm.port`.
  const vm = { ...VM, ...(booted.result as { port: number }) };
  assert.ok(fs.existsSync(path.join(agent.data, 'vms', VM.id, 'config.json')), 'its own folder serves');
  assert.deepEqual(await run('health', { vm }), { ok: true, result: { status: 200 } });
  assert.deepEqual(await run('stop', { vm }), { ok: true, result: true });
  // The first stop gives true. The second has nothing to stop, and `outcomeOf` turns an empty
  // outcome into `{}`.
  assert.deepEqual(await run('stop', { vm }), { ok: true, result: {} });
  assert.deepEqual(await run('remove', { vm }), { ok: true, result: {} });
  assert.deepEqual(await run('dance', { vm }), { ok: false, error: '未知动作：dance' });
  const { headers, query } = service.requests.find(({ path }) => path === '/env/agent/jobs')!;
  assert.deepEqual([headers['x-agent-token'], query.hostId], ['a', 'host 2']);
  // `run` is made anew each time an agent starts, so it is taken out before the rest is compared.
  const { run: _, ...body } = service.requests.find(({ path }) => path === '/env/agent/heartbeat')!.body;
  assert.deepEqual(body, { hostId: 'host 2', version: '0.1.0', driver: 'mock' });
});

test('an agent reports as soon as the service is back', async (t) => {
  const { service } = await startJobs(t);
  const jobs = service.replies['GET /env/agent/jobs']!;
  const reports = () => service.requests.filter(({ path }) => path === '/env/agent/heartbeat').length;
  // With ten minutes between heartbeats, a second report within this test can only come from
  // `poll`, which reports after its first success following a failure.
  const env = { ENV_BASE: service.url, ENV_AGENT_TOKEN: 'a', HOST_ID: 'far', ENV_HEARTBEAT_MS: '600000' };
  const agent = startAgent(t, env);
  await until('the first report', () => reports() === 1);
  service.replies['GET /env/agent/jobs'] = { status: 502, body: {} };
  // The agent notes the failure before it prints this line, so once the line is seen the service
  // may recover.
  await agent.line(/取任务失败/);
  service.replies['GET /env/agent/jobs'] = jobs;
  await until('the next report', () => reports() > 1);
});

test('a package is deployed only when it has arrived', async (t) => {
  const data = tempDir(t);
  const sent = path.join(data, 'artifacts', 'pump.vapp');
  const deployed: unknown[] = [];
  const driver = {
    driver: 'docker',
    note: '',
    bootService: async () => ({ port: null }),
    stopService: async () => true,
    deploy: async (_vm: unknown, { artifact }: { artifact?: string }) => {
      // The file is read at the moment of the deployment, which proves that the package was on
      // disk before the driver was called.
      deployed.push(artifact && [artifact, fs.readFileSync(artifact, 'utf8')]);
      return { ok: true };
    },
  };
  const deploy = (payload: object) =>
    runJob({ action: 'deploy', payload: { vm: VM, ...payload } as unknown as AgentPayload }, driver, data);
  const artifactB64 = Buffer.from('bytes').toString('base64');
  await deploy({ body: { artifact: '/there/pump.vapp' }, artifactB64, artifactName: '../..\\up/pump.vapp' });
  // No bytes come along here, but the file from the first deployment is still there, and that is
  // enough.
  await deploy({ body: { artifact: sent } });
  await deploy({ body: { version: '2.0.0' } });
  assert.deepEqual(deployed, [[sent, 'bytes'], [sent, 'bytes'], undefined]);
  // With neither bytes nor a file the job fails before the driver is called, so the count below
  // stays at three.
  await assert.rejects(deploy({ body: { artifact: '/there/large.vapp' } }), /制品没有随任务送达.*\/there\/large\.vapp/);
  assert.equal(deployed.length, 3);
});

test('what is asked of one environment again waits until the work from before is done', async () => {
  const begun: string[] = [];
  // This promise stands for work that takes long: each stop remains unfinished until `finish` is
  // called.
  const { promise: work, resolve: finish } = Promise.withResolvers<true>();
  const driver = {
    driver: 'docker',
    note: '',
    bootService: async () => ({ port: null }),
    stopService: ({ id }: { id: string }) => {
      begun.push(id);
      return work;
    },
  };
  const stop = (id: string) =>
    runJob({ action: 'stop', payload: { vm: { ...VM, id } } as unknown as AgentPayload }, driver, '');
  const all = Promise.all([stop('vm_1'), stop('vm_1'), stop('vm_2')]);
  // vm_2 was asked for last. Once it has begun, the second stop of vm_1 is missing only because it
  // waits behind the first; another environment has a queue of its own.
  await until('both environments', () => begun.includes('vm_2'));
  assert.deepEqual(begun, ['vm_1', 'vm_2']);
  finish(true);
  await all;
  assert.deepEqual(begun, ['vm_1', 'vm_2', 'vm_1']);
});

test('a back end that answers with a fault, or not at all, is not healthy', async (t) => {
  const url = await serve(t, (req, res) => {
    if (req.url === HEALTH) res.writeHead(503).end();
  });
  // Health goes straight to the port, past the queue and the driver, so an empty driver and no
  // folder will do.
  const health = (port: number) =>
    runJob({ action: 'health', payload: { vm: { ...VM, port } } as unknown as AgentPayload }, {} as never, '');
  // A busy machine may take longer than the agent waits, which is a fault as well.
  const fault = () => health(Number(new URL(url).port)).then(() => 'none', describeError);
  // A try that runs into the time limit gives another text, and the question is repeated until the
  // 503 itself is reported.
  await until('the back end’s own fault', async () => (await fault()) === 'health HTTP 503');
  // The wording of a failed connection isn't fixed here; the error just has to say something.
  await assert.rejects(health(1), /./);
});
