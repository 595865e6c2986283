/*
 * Drives scheduled tasks through a running gateway and checks the replies, with a gateway started
 * anew for each test. State is prepared either by requests or by writing the JSON files of the
 * installation directly. The steps within a test build on each other: ids such as s2 come from the
 * order of creation, and later checks rely on earlier edits, runs and restarts.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { replaceJson } from '#common';
import { startGateway } from '#tests/gateway';

const TASK = { name: '设备巡检', prompt: '看看水泵' };

test('a task is created, edited, run and reported through the gateway, and survives its restart', async (t) => {
  const gateway = await startGateway(t);
  const itemOf = async (method: string, target: string, body?: object) => {
    const reply = await gateway.send(method, target, body);
    assert.equal(reply.status, 200, JSON.stringify(reply.body));
    return reply.body.data.item;
  };
  const daily = await itemOf('POST', '/schedules', { ...TASK, expression: '每天 9:00' });
  const zone = 'Asia/Shanghai';
  assert.deepEqual([daily.id, daily.cron, daily.label, daily.timezone], ['s1', '0 9 * * *', '每天 09:00', zone]);
  assert.match(daily.nextText, /^\d{4}-\d\d-\d\d 09:00$/);
  // When both are given, the interval wins over the expression, also when it arrives as text. An
  // interval has no cron text, so its label is shown as the expression.
  const often = await itemOf('POST', '/schedules', { ...TASK, everyMinutes: '15', expression: '每天 9:00' });
  assert.deepEqual([often.expression, often.cron, often.everyMinutes], ['每 15 分钟', '', 15]);

  const edited = await itemOf('PUT', '/schedules/s2', { expression: '工作日 18:00', enabled: false });
  // The rule changes from an interval to cron, which clears `everyMinutes`. As the task is
  // switched off by the same request, it has no next run.
  assert.deepEqual([edited.cron, edited.everyMinutes, edited.nextAt], ['0 18 * * 1-5', 0, 0]);
  // A request without a rule keeps the stored one.
  assert.equal((await itemOf('PUT', '/schedules/s2', { name: 'x' })).cron, '0 18 * * 1-5');
  // Running by hand works although s2 is switched off, and it leaves the task waiting.
  assert.notEqual((await itemOf('POST', '/schedules/s2/run')).pendingAt, 0);
  assert.equal((await itemOf('POST', '/schedules/s1/enable', {})).enabled, false);

  // From here on, everything known about the two tasks has to come from the stored file.
  const again = await gateway.restart();
  const due = () => again.get('/schedules/due?sessionId=');
  const [run, ...more] = (await due()).body.data.items;
  assert.deepEqual([run.id, run.name, run.missed, more], ['s2', 'x', false, []]);
  // The first request has already handed the run out, so a second one gets nothing.
  assert.deepEqual((await due()).body.data.items, []);
  const report = { ok: false, message: 'network' };
  assert.equal((await again.send('POST', '/schedules/s2/report', report)).body.data.item.lastStatus, 'failed');
  const { data } = (await again.get('/schedules')).body;
  assert.deepEqual([data.enabled, data.items.length, data.storePath], [true, 2, 'var/schedules.json']);
  assert.deepEqual([data.runner.running, data.runner.presenceOnline], [true, false]);
  assert.equal((await again.send('DELETE', '/schedules/s2')).body.data.removed, true);
});

test('a heartbeat of the page makes what has come due wait for it', async (t) => {
  const gateway = await startGateway(t);
  const file = path.join(gateway.install, 'var/schedules.json');
  // Only a few members are written; `normalizeItem` fills in the rest, with the task switched on
  // and the usual time zone. The next run lies one second back, so it is due at once.
  const past = { id: 's1', ...TASK, kind: 'cron', expression: '* * * * *', nextAt: Date.now() - 1000 };
  replaceJson(file, { items: [past] });
  const state = (await gateway.send('POST', '/client/presence', { sessionId: 'session-1' })).body.data;
  assert.deepEqual([state.presenceOnline, state.lastPresenceSession], [true, 'session-1']);
  assert.equal((await gateway.get('/schedules/due')).body.data.items.length, 1);
  assert.equal((await gateway.send('POST', '/schedules/reset-runner')).body.data.presenceOnline, false);
});

test('requests that cannot be met say why', async (t) => {
  const gateway = await startGateway(t);
  const refused = async (method: string, target: string, body?: object) => {
    const { status, body: reply } = await gateway.send(method, target, body);
    assert.equal(reply.code, 4000 + status);
    return [status, reply.reason, reply.examples];
  };
  const examples = ['每 30 分钟'];
  // The first case breaks two rules and shows that the name is checked before the prompt. The long
  // texts are one character over the limits of 120 and 4000. In the last case null counts as a
  // given interval, so the valid expression beside it is not used.
  const cases: [object, string, unknown][] = [
    [{ ...TASK, name: ' ', prompt: '' }, 'name_required', undefined],
    [{ ...TASK, name: 'x'.repeat(121) }, 'name_too_long', undefined],
    [{ ...TASK, prompt: '' }, 'prompt_required', undefined],
    [{ ...TASK, prompt: 'x'.repeat(4001) }, 'prompt_too_long', undefined],
    [{ ...TASK, everyMinutes: 2.5 }, 'bad_expression', examples],
    [{ ...TASK, everyMinutes: null, expression: '每天 9:00' }, 'bad_expression', examples],
  ];
  for (const [body, reason, shown] of cases) {
    assert.deepEqual(await refused('POST', '/schedules', body), [400, reason, shown]);
  }
  const missing = [404, 'schedule_not_found', undefined];
  for (const action of ['run', 'enable', 'report']) {
    assert.deepEqual(await refused('POST', `/schedules/s1/${action}`, {}), missing);
  }
  assert.deepEqual(await refused('PUT', '/schedules/s1', {}), missing);
  assert.deepEqual(await refused('DELETE', '/schedules/s1'), missing);
  const check = async (rule: string) =>
    (await gateway.get(`/schedules/validate?expr=${encodeURIComponent(rule)}`)).body.data;
  assert.deepEqual([(await check('0 9 * *')).ok, (await check('每 5 分钟')).expression], [false, '*/5 * * * *']);

  // These tasks have no rule at all, yet each has an id, a name and a prompt, so all 100 are kept
  // and fill the list.
  const items = Array.from({ length: 100 }, (_, i) => ({ ...TASK, id: `s${i + 1}` }));
  replaceJson(path.join(gateway.install, 'var/schedules.json'), { items });
  // The earlier requests made the store read and keep its list, so the new file is seen only after
  // a restart.
  const full = await gateway.restart();
  const one = { ...TASK, expression: '每小时' };
  assert.equal((await full.send('POST', '/schedules', one)).body.reason, 'too_many_schedules');
  replaceJson(path.join(gateway.install, 'var/builtin-plugins.json'), { schedule: { enabled: false } });
  // The list is still full, but the switch is checked first. It takes effect without a restart.
  assert.equal((await full.send('POST', '/schedules', one)).body.reason, 'disabled');
  assert.deepEqual((await full.get('/schedules/due?sessionId=s')).body.data, { items: [], disabled: true });
  // Asking for due tasks with a session id did not count as presence while the feature was off.
  assert.equal((await full.get('/schedules')).body.data.runner.presenceOnline, false);
});
