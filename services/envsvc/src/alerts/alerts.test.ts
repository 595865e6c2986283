/*
 * Tests the alerts of the environment service from outside, over HTTP. A test brings about a
 * condition, by a line in the service's data files or by what it does to an environment, then
 * calls `evaluate` for one look and compares the counts and the stored alerts. Notices go out
 * apart from the answer to a look, so tests wait with `until` before they count them. Each test
 * starts a service of its own.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { appendLine } from '#common';
import type { Alert } from '#contracts/environment-alerts';
import { startRobot } from '#tests/doubles/robot';
import { startUpstream } from '#tests/doubles/upstream';
import { HOST, startEnvironments, type TestEnvironments } from '#tests/environments';
import { startService } from '#tests/service';
import { until } from '#tests/support';

const dataOf = ({ folder }: TestEnvironments, name: string) => path.join(folder, 'services/var/envsvc', name);
/**
 * Without a body the look also asks running environments for their health; `{ probe: false }`
 * leaves that out. In the answer `created` counts what this look found, also when its alert exists
 * already, and `open` leaves out acknowledged alerts.
 */
const evaluate = async (service: TestEnvironments, body?: object) =>
  (await service.ask('POST', '/env/alerts/evaluate', body)).body.data;
const alertsOf = async (service: TestEnvironments, query = ''): Promise<Alert[]> =>
  (await service.ask('GET', `/env/alerts${query}`)).body.data.alerts;

const FAILED_RELEASE = {
  id: 'rel_00000001',
  at: '2027-01-01T00:00:00.900Z',
  vmId: 'vm_1',
  appId: 'pump',
  version: '1.0.0',
  ok: false,
  steps: [
    { name: '预检', ok: true, ms: 250 },
    { name: '部署', ok: false, ms: 1000 },
  ],
};

async function startHook(t: TestContext) {
  const hook = await startUpstream(t, { 'POST /': {} });
  // Sorted, so that the order of arrival doesn't matter; the expected lists must be in
  // alphabetical order too.
  return { hook, told: () => hook.requests.map(({ body }) => `${body.kind} ${body.rule}`).sort() };
}

test('a failed release is told to the chat group once, signed, and ends by nobody but the operator', async (t) => {
  const robot = await startRobot(t);
  // The slash in the token has to travel as `%2F` in the webhook's address, else it would split
  // the path in two.
  const relay = await startService(t, 'webhook-relay', {
    RELAY_TOKEN: 'in/bound',
    RELAY_TARGETS: JSON.stringify([{ type: 'dingtalk', url: robot.url, secret: robot.secret }]),
  });
  const service = await startEnvironments(t, {
    ENV_ALERT_WEBHOOK: `${relay.url}/hook/in%2Fbound`,
    ENV_ENVIRONMENT_ID: 'station',
  });
  assert.deepEqual(await evaluate(service), { ok: true, created: 0, open: 0 });
  appendLine(dataOf(service, 'releases.jsonl'), FAILED_RELEASE);
  assert.deepEqual(await evaluate(service), { ok: true, created: 1, open: 1 });
  // The same release is found again: `created` stays 1, but no second message comes of it, as the
  // count of the robot's messages below shows.
  assert.deepEqual(await evaluate(service), { ok: true, created: 1, open: 1 });
  const [alert] = await until('the outcome', async () => {
    const alerts = await alertsOf(service);
    return alerts[0]?.lastNotify && alerts;
  });
  assert.deepEqual([alert!.rule, alert!.severity, alert!.status], ['release_failed', 'high', 'open']);
  assert.deepEqual(alert!.detail, { releaseId: 'rel_00000001', failedAt: '部署' });
  const { at: _, ...outcome } = alert!.lastNotify!;
  assert.deepEqual(outcome, { kind: 'alert', ok: true, status: 200, error: null });
  assert.equal(robot.messages.length, 1);
  assert.match(robot.messages[0]!, /内容：最近一次发布失败：pump@1\.0\.0（vm_1）\n- 环境：station/);

  const acked = await service.ask('POST', `/env/alerts/${alert!.id}/ack`);
  assert.equal(acked.body.data.status, 'acked');
  // The release is still the last one and still failed, so the look finds it again, yet the alert
  // stays acknowledged and isn't reopened.
  assert.deepEqual(await evaluate(service), { ok: true, created: 1, open: 0 });
  const again = await service.ask('POST', `/env/alerts/${alert!.id}/notify`);
  assert.deepEqual(again.body.data, { id: alert!.id, notify: { ok: true, status: 200, error: null } });
  assert.equal(robot.messages.length, 2);
});

test('alerts about what is used up end with the first look that finds enough', async (t) => {
  const { hook, told } = await startHook(t);
  // A limit of 0 allows nothing rather than everything. 9 of 10 vcpu would fit, so it is the
  // single MB that gets refused.
  const quota = { vcpu: 10, memMB: 0, diskGB: 1000, vms: 2 };
  const service = await startEnvironments(t, { ENV_ALERT_WEBHOOK: hook.url, ENV_QUOTA: JSON.stringify(quota) });
  const body = (await service.ask('POST', '/env/vms', { cpu: 9, memMB: 1 })).body;
  assert.equal(body.reason, 'quota_exceeded', 'no memory at all may be used');
  const roomy = await service.restart({ ENV_QUOTA: JSON.stringify({ ...quota, memMB: 1e6 }) });
  const vm = await roomy.create({ cpu: 9 });
  // 9 of 10 vcpu is 90% and raises the alert; one environment of two is only 50% and doesn't.
  assert.deepEqual(await evaluate(roomy), { ok: true, created: 1, open: 1 });
  const [alert] = await alertsOf(roomy);
  assert.equal(alert!.message, '配额接近上限：vcpu 9/10（90%）');
  assert.match(alert!.key, /^quota:vcpu:\d{4}-\d\d-\d\dT\d\d$/);
  await roomy.ask('DELETE', `/env/vms/${vm.id}`);
  assert.deepEqual(await evaluate(roomy), { ok: true, created: 0, open: 0 });
  await until('both notices', () => told().join() === 'alert quota_high,resolved quota_high');
  // A `limit` that is no number must neither fail the request nor cut the list down to nothing.
  assert.equal((await alertsOf(roomy, '?status=resolved&limit=x')).length, 1);
});

test('an environment that does not answer raises an alert until it does, or is not meant to run', async (t) => {
  const { hook, told } = await startHook(t);
  const service = await startEnvironments(t, { ENV_ALERT_WEBHOOK: hook.url });
  const { id } = await service.create({ name: '泵', appId: 'pump' });
  const start = async () => (await service.ask('POST', `/env/vms/${id}/start`)).body.data;
  const fail = async () => {
    const { pid, port } = await start();
    // Ends the back end without telling the service, which goes on taking the environment for one
    // that should run. This needs a driver that gives a `pid`, as the simulated one does; the
    // container driver gives a container's id instead.
    process.kill(pid);
    await until('the silence', () => fetch(`http://127.0.0.1:${port}/health`).catch(() => true));
    return port;
  };
  const port = await fail();
  // The back end has been ended, but a look that asks no environment can't know it.
  assert.deepEqual(await evaluate(service, { probe: false }), { ok: true, created: 0, open: 0 });
  assert.deepEqual(await evaluate(service), { ok: true, created: 1, open: 1 });
  const [alert] = await alertsOf(service);
  assert.equal(alert!.message, `环境健康检查失败：泵（${id}, 端口 ${port}）`);
  await start();
  assert.deepEqual(await evaluate(service), { ok: true, created: 0, open: 0 });
  const refused = await service.ask('POST', `/env/alerts/${alert!.id}/ack`);
  assert.deepEqual([refused.status, refused.body.reason], [409, 'alert_resolved']);

  await fail();
  assert.equal((await evaluate(service)).open, 1);
  await service.ask('POST', `/env/vms/${id}/stop`);
  // A stopped environment isn't expected to answer, so its alert ends even with a look that asks
  // nobody.
  assert.deepEqual(await evaluate(service, { probe: false }), { ok: true, created: 0, open: 0 });
  const expected = ['alert', 'alert', 'resolved', 'resolved'].map((kind) => `${kind} vm_unhealthy`);
  await until('all four notices', () => told().join() === expected.join());
});

test('a webhook that fails is tried twice, and a damaged file is put aside', async (t) => {
  // A redirect isn't followed but counts as a failure: the outcome below is `HTTP 302`.
  const hook = await startUpstream(t, { 'POST /': { status: 302, headers: { location: '/page' } } });
  const service = await startEnvironments(t, { ENV_ALERT_WEBHOOK: hook.url });
  appendLine(dataOf(service, 'plans.jsonl'), { planId: 'plan_1', ok: false, appId: 'pump', version: '2.0.0' });
  fs.writeFileSync(dataOf(service, 'alerts.json'), '{"items":[{"id":"al_');
  assert.deepEqual(await alertsOf(service), []);
  assert.equal((await evaluate(service)).created, 1);
  const kept = fs.readdirSync(dataOf(service, '.')).find((name) => name.startsWith('alerts.json.damaged-'));
  // The damaged text is kept unchanged under another name, so nothing in it is lost when a new
  // list is written.
  assert.equal(fs.readFileSync(dataOf(service, kept!), 'utf8'), '{"items":[{"id":"al_');
  const [alert] = await until('the outcome', async () => {
    const alerts = await alertsOf(service);
    return alerts[0]?.lastNotify && alerts;
  });
  assert.equal(alert!.message, '灰度计划失败：pump@2.0.0（failedVmId=—）');
  assert.deepEqual([alert!.lastNotify!.ok, alert!.lastNotify!.error], [false, 'HTTP 302']);
  assert.equal(hook.requests.length, 2);

  // Status 200 isn't enough: an `ok: false` in the body makes it a failure, and the body's `note`
  // becomes the error.
  hook.replies['POST /'] = { body: { ok: false, note: '没有配置 target，什么也没发' } };
  const taken = await service.ask('POST', `/env/alerts/${alert!.id}/notify`);
  assert.deepEqual(taken.body.data.notify, { ok: false, status: 200, error: '没有配置 target，什么也没发' });

  const silent = await service.restart({ ENV_ALERT_WEBHOOK: '' });
  const { body } = await silent.ask('POST', `/env/alerts/${alert!.id}/notify`);
  assert.deepEqual(body.data.notify, { ok: false, skipped: true, reason: 'webhook_not_configured' });
  assert.equal((await alertsOf(silent))[0]!.lastNotify!.status, 200, 'still the last one that went out');
  assert.equal((await silent.ask('POST', '/env/alerts/al_none/notify')).body.message, '告警不存在：al_none');
});

test('the service tells its figures as Prometheus reads them', async (t) => {
  const service = await startEnvironments(t, { ENV_QUOTA: '{"vcpu":8,"memMB":8192,"diskGB":200,"vms":8}' });
  const metrics = () => service.ask('GET', '/env/metrics');
  const { body: before } = await metrics();
  assert.ok(!before.includes('last_release'), 'there was none');
  await service.create({ cpu: 0.5 });
  // Both lines bear the same time, so their order in the file decides which is last: the failed
  // one, hence `last_release_ok 0`. The first counts as ok by its own `ok`, although one of its
  // steps failed.
  appendLine(dataOf(service, 'releases.jsonl'), { ...FAILED_RELEASE, id: 'rel_00000000', ok: true });
  appendLine(dataOf(service, 'releases.jsonl'), FAILED_RELEASE);
  await evaluate(service);
  // The notice may be counted as skipped only after the look has answered, so the figures are
  // asked for until it shows.
  const { headers, body } = await until('the notice', async () => {
    const reply = await metrics();
    return reply.body.includes('result="skipped"} 1') && reply;
  });
  assert.equal(headers.get('content-type'), 'text/plain; version=0.0.4; charset=utf-8');
  // The whole text is compared, so order, help lines and number formats count too. Two releases of
  // 250 + 1000 ms give 2.500 seconds; 00:00:00.900 is cut to 1798761600, where rounding would give
  // 1798761601. The 512 MB and 10 GB are what an environment gets when it asks for neither.
  assert.equal(
    body,
    `# HELP davudov_env_up 环境管理服务在线
# TYPE davudov_env_up gauge
davudov_env_up 1
# HELP davudov_env_vms 环境数量（按状态）
# TYPE davudov_env_vms gauge
davudov_env_vms{status="running"} 0
davudov_env_vms{status="stopped"} 1
# HELP davudov_env_quota 配额
# TYPE davudov_env_quota gauge
davudov_env_quota{resource="vcpu"} 8
davudov_env_quota{resource="memMB"} 8192
davudov_env_quota{resource="diskGB"} 200
davudov_env_quota{resource="vms"} 8
# HELP davudov_env_usage 已用配额
# TYPE davudov_env_usage gauge
davudov_env_usage{resource="vcpu"} 0.5
davudov_env_usage{resource="memMB"} 512
davudov_env_usage{resource="diskGB"} 10
davudov_env_usage{resource="vms"} 1
# HELP davudov_env_releases_total 发布次数（按结果）
# TYPE davudov_env_releases_total counter
davudov_env_releases_total{result="ok"} 1
davudov_env_releases_total{result="fail"} 1
# HELP davudov_env_release_duration_seconds_sum 发布步骤累计耗时
# TYPE davudov_env_release_duration_seconds_sum counter
davudov_env_release_duration_seconds_sum 2.500
# HELP davudov_env_plans_total 灰度计划数（按结果）
# TYPE davudov_env_plans_total counter
davudov_env_plans_total{result="ok"} 0
davudov_env_plans_total{result="fail"} 0
# HELP davudov_env_alert_notify_total 告警外送次数（按结果）
# TYPE davudov_env_alert_notify_total counter
davudov_env_alert_notify_total{result="ok"} 0
davudov_env_alert_notify_total{result="fail"} 0
davudov_env_alert_notify_total{result="skipped"} 1
# HELP davudov_env_alerts_open 未解决告警数（open + acked）
# TYPE davudov_env_alerts_open gauge
davudov_env_alerts_open 1
# HELP davudov_env_last_release_ok 最近一次发布是否成功
# TYPE davudov_env_last_release_ok gauge
davudov_env_last_release_ok 0
# HELP davudov_env_last_release_timestamp_seconds 最近一次发布时间
# TYPE davudov_env_last_release_timestamp_seconds gauge
davudov_env_last_release_timestamp_seconds 1798761600
`,
  );
});

test('an environment on another host is asked through its agent, whatever listens on its port here', async (t) => {
  const host = { ...HOST, id: 'far', executable: true };
  const service = await startEnvironments(t, { ENV_AGENT_TOKEN: 'a', ENV_HOSTS: JSON.stringify([HOST, host]) });
  const agent = { 'x-agent-token': 'a' };
  await service.send('POST', '/env/agent/heartbeat', { hostId: 'far' }, agent);
  // Plays the agent: waits for a job, checks that it is of the expected kind and reports the given
  // outcome for it.
  const answer = async (action: string, outcome: object) => {
    const job = await until(action, async () => (await service.get('/env/agent/jobs?hostId=far', agent)).body.data.job);
    assert.equal(job.action, action);
    await service.send('POST', `/env/agent/jobs/${job.id}/result`, outcome, agent);
  };
  const { id } = await service.create({ appId: 'pump', hostId: 'far' });
  // Not awaited yet: the start ends only when the agent has reported, which `answer` does next.
  const started = service.ask('POST', `/env/vms/${id}/start`);
  // The port is that of the service itself, so something does listen there on this machine. A look
  // that asked here would reach the service and leave no `health` job for the agent.
  await answer('boot', { ok: true, result: { port: Number(new URL(service.url).port) } });
  assert.equal((await started).status, 200);
  // The order matters: the second case resolves the alert that the first one raised.
  const cases: [outcome: object, open: number][] = [
    [{ ok: false, error: 'health HTTP 503' }, 1],
    [{ ok: true, result: { status: 200 } }, 0],
  ];
  for (const [outcome, open] of cases) {
    // Awaited only after `answer`, as the look itself waits for the agent's report on the `health`
    // job.
    const evaluated = evaluate(service);
    await answer('health', outcome);
    assert.equal((await evaluated).open, open);
  }
});
