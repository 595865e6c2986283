/*
 * Runs a data service over HTTP against a test engine and follows calls from the request to the
 * answer, the logs and the engine. Each test starts its own service with `startData` and issues
 * app keys whose scopes decide what is let through. Reads are answered at once, whereas a write is
 * held as a ticket until somebody with the `admin` headers decides on it. The last test brings its
 * own engine, so that the service can be killed while a write is under way.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { readLines } from '#common';
import type { AccessLogEntry, HeldWrite } from '#contracts/data-service';
import { engineListener } from '#tests/doubles/engine';
import { serve, until } from '#tests/support';
import { admin, PUMP, startData } from './data-service.fixture.ts';

const READ = '/data/v1/capabilities/device.get_properties/invoke';
/**
 * Sent flat as the body or inside `params`. The engine receives code and value as one property, `{
 * APumpStartStopControl: 1 }`.
 */
const WRITE = { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 };

test('an app reads a pump, and both logs tell it', async (t) => {
  const service = await startData(t);
  const { app, keyId } = await service.issue('pump-card');
  // Four ways to ask for the same thing: parameters flat or under `params`, the capability in the
  // path or in the body, its id with a dot or an underscore. All have to give the same 8 values.
  for (const [target, body] of [
    [READ, { deviceCode: PUMP }],
    [READ, { params: { deviceCode: PUMP } }],
    ['/data/v1/invoke', { capabilityId: 'device_get_properties', params: { deviceCode: PUMP } }],
    ['/cap/invoke', { capId: 'device.get_properties', params: { deviceCode: PUMP } }],
  ] as const) {
    const { status, body: reply } = await service.send('POST', target, body, app);
    assert.deepEqual([status, reply.code, reply.data.count], [200, 0, 8], target);
    // `appId=other` must not lead to another app's records. The one newest record has to carry
    // this key and the trace id of the call just answered, so it must be readable by the time the
    // reply arrives.
    const { records, stats } = (await service.get('/data/v1/audit/me?limit=1&appId=other', app)).body.data;
    assert.deepEqual([records.length, records[0].traceId, records[0].keyId], [1, reply.data.traceId, keyId]);
    assert.equal(stats.total, stats.byOutcome.success);
  }
  const entries = readLines<AccessLogEntry>(path.join(service.folder, 'var/data/access.jsonl'));
  // Two of the four calls went to this path and the other two to paths of their own, hence
  // `Array(2)` below.
  const calls = entries.filter((entry) => entry.path === READ);
  assert.deepEqual(
    calls.map(({ appId, status, reason, outcome }) => [appId, status, reason, outcome]),
    Array(2).fill(['pump-card', 200, null, 'success']),
  );
});

test('a call that fails says why', async (t) => {
  const service = await startData(t);
  const reader = (await service.issue('reader')).app;
  const { app: narrow } = await service.issue('narrow', { capabilityScopes: ['device.get_*'] });
  const { app: none } = await service.issue('none', { capabilityScopes: [] });
  const { app: pumps } = await service.issue('cameras', { dataScopes: [{ system: 'CCTV', dataDomains: ['*'] }] });
  // Each row holds a name, headers, a body, then the status and reason expected. The second row
  // fixes an order of checks: with both key and capability lacking, the missing capability is what
  // gets reported. The last two rows tell an unknown device (404) from one that isn't given (400).
  const cases: [string, object, object, number, string][] = [
    ['no key', {}, { capId: 'device.list' }, 401, 'unauthorized_app'],
    ['neither key nor capability', {}, {}, 400, 'capId_required'],
    ['a capability that the key leaves out', narrow, { capId: 'device.set_property' }, 403, 'capability_scope_denied'],
    ['the same by its tool name', narrow, { capId: 'device_get_properties' }, 403, 'capability_scope_denied'],
    ['a key for none', none, { capId: 'device.list' }, 403, 'capability_scope_denied'],
    ['other data', pumps, { capId: 'device.get_properties', params: WRITE }, 403, 'out_of_scope'],
    ['a write without the right', reader, { capId: 'device.set_property', params: WRITE }, 403, 'out_of_scope'],
    ['no such capability', reader, { capId: 'device.fly' }, 404, 'not_found'],
    ['no such device', reader, { capId: 'device.get_properties', params: { deviceCode: 'X' } }, 404, 'not_found'],
    ['no device', reader, { capId: 'device.get_properties' }, 400, 'bad_request'],
  ];
  for (const [name, headers, body, status, reason] of cases) {
    const reply = await service.send('POST', '/data/v1/invoke', body, { ...headers });
    // In a refusal `code` repeats the HTTP status, while in a success it is 0.
    assert.deepEqual([reply.status, reply.body.code, reply.body.reason], [status, status, reason], name);
  }
  // This stays set to the end of the test, so the catalogue requests below also show that they
  // work while the engine fails.
  service.engine.failing = 500;
  const failed = await service.send('POST', READ, { deviceCode: PUMP }, reader);
  assert.deepEqual([failed.status, failed.body.reason], [502, 'bad_response']);
  const listed = (await service.get('/data/v1/capabilities', narrow)).body.data;
  // The scope `device.get_*` leaves three capabilities in the list. The tool name swaps the dot
  // for an underscore, as in `device_get_properties`.
  assert.deepEqual(
    listed.capabilities.map(({ id, tool, params }: Record<string, unknown>) => [id, tool, params]),
    ['device.get_properties', 'device.get_attributes', 'device.get_operation_status'].map((id) => [
      id,
      id.replace('.', '_'),
      null,
    ]),
  );
  // The key may not call this capability and doesn't see it in the list, yet its description can
  // be read, here by the tool name.
  const one = await service.get('/data/v1/capabilities/device_set_property', narrow);
  assert.equal(one.body.data.input.value, 'bool|number');
  assert.equal((await service.get('/data/v1/capabilities/device.fly', narrow)).body.reason, 'capability_not_found');
});

test('what the engine says of a device is told to those alone who may read it as a capability', async (t) => {
  const service = await startData(t);
  const scope = (system: string, deviceType: string, ...dataDomains: string[]) => ({
    dataScopes: [{ system, deviceType, dataDomains, access: 'read' }],
  });
  // The booleans say whether the values and the model may be read. `realtimeProperties` opens the
  // values alone, `attributes` by itself neither, and `*` both.
  const cases: [name: string, terms: object, values: boolean, model: boolean][] = [
    ['everything', {}, true, true],
    ['pumps', scope('BAS', 'pump', '*'), true, true],
    ["the engine's own name for them", scope('BAS', 'GPS', 'realtimeProperties'), true, false],
    ['other devices', scope('CCTV', 'camera', '*'), false, false],
    ['other data', scope('BAS', 'pump', 'attributes'), false, false],
    ['other capabilities', { capabilityScopes: ['device.list'] }, false, false],
  ];
  const told = async (app: Record<string, string>) => {
    const [values, model] = await Promise.all(
      ['properties', 'model'].map((what) => service.get(`/real/devices/${PUMP}/${what}`, app)),
    );
    const { devices } = (await service.get('/real/devices', app)).body.data;
    const pump = devices.find(({ deviceCode }: { deviceCode: string }) => deviceCode === PUMP);
    // The device list must not give away what the other route refuses: the pump stays listed for
    // all these keys, but its properties are filled exactly when `/properties` answers 200.
    assert.equal(pump.properties.length > 0, values!.status === 200);
    return [values!.status, model!.status];
  };
  const status = (isOpen: boolean) => (isOpen ? 200 : 403);
  for (const [name, terms, values, model] of cases) {
    const { app } = await service.issue('pump-card', terms);
    assert.deepEqual(await told(app), [status(values), status(model)], name);
  }
  // The first key is used after the second issue. It gets 403 twice, so what counts is the app's
  // present grant and not the one its key was issued with.
  const { app } = await service.issue('pump-card');
  await service.issue('pump-card', scope('CCTV', 'camera', '*'));
  assert.deepEqual(await told(app), [403, 403], 'an older key, after the app was granted something else');
});

test('a write is approved over HTTP, carried out once, and found in the audit', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('operator-desk', {
    dataScopes: [{ system: 'BAS', deviceType: 'pump', dataDomains: ['controlCommand'], access: 'write' }],
  });
  // Asks for a write, checks that it was held with 202, and returns the ticket's path, to which
  // `/approve` or `/reject` is added.
  const hold = async () => {
    const held = await service.send('POST', '/data/v1/capabilities/device.set_property/invoke', WRITE, app);
    assert.deepEqual([held.status, held.body.data.requiresApproval], [202, true]);
    return `/data/v1/approvals/${held.body.data.approvalId}`;
  };
  const ticket = await hold();
  assert.equal(service.engine.writes().length, 0);
  const { approvals, stats } = (await service.get('/data/v1/approvals?status=pending', admin)).body.data;
  assert.deepEqual([approvals[0].params, stats.byStatus], [WRITE, { pending: 1 }]);
  // The app that asked can't approve its own write.
  assert.equal((await service.send('POST', `${ticket}/approve`, {}, app)).body.reason, 'admin_required');

  // Three approvals race for one ticket. One may win and the others must get 409, otherwise the
  // pump would be switched more than once.
  const decisions = await Promise.all([1, 2, 3].map(() => service.send('POST', `${ticket}/approve`, {}, admin)));
  assert.deepEqual(decisions.map(({ status }) => status).sort(), [200, 409, 409]);
  const { status, result } = decisions.find((one) => one.status === 200)!.body.data;
  // The ticket counts as `executed` although the result says `executed: false`: the engine took
  // the command without confirming that the device carried it out.
  assert.deepEqual([status, result.executed, result.executedFromApproval], ['executed', false, true]);
  assert.deepEqual(
    service.engine.writes().map(({ body }) => body.properties),
    [{ APumpStartStopControl: 1 }],
  );
  const table = (await service.get('/data/v1/audit/export?capabilityId=device.set_property', admin)).body as string;
  // One line for the heading, one for the held request and one for its execution. `more` must be
  // empty, so the two approvals that lost add no line here.
  const [head, heldLine, doneLine, ...more] = table.split('\n');
  assert.match(head!, /^ts,seq,capabilityId/);
  assert.ok(heldLine!.includes('approval_required') && doneLine!.includes(`success,,${PUMP},${result.approvalId}`));
  assert.equal(more.length, 0);

  const other = await hold();
  // A comment of spaces counts as none, and the ticket stays pending, since the next rejection
  // succeeds.
  assert.equal(
    (await service.send('POST', `${other}/reject`, { comment: ' ' }, admin)).body.reason,
    'comment_required',
  );
  assert.equal(
    (await service.send('POST', `${other}/reject`, { comment: '检修中' }, admin)).body.data.status,
    'rejected',
  );
  assert.equal((await service.send('POST', `${other}/approve`, {}, admin)).body.reason, 'not_pending');
  const unknown = await service.send('POST', '/data/v1/approvals/ap_none/reject', { comment: 'x' }, admin);
  // An id that doesn't exist gives 409 like a ticket already decided, and `reason` tells the two
  // apart.
  assert.deepEqual([unknown.status, unknown.body.reason], [409, 'not_found']);

  service.engine.failing = 500;
  const failing = await hold();
  const failed = await service.send('POST', `${failing}/approve`, {}, admin);
  assert.deepEqual(
    [failed.status, failed.body.reason, failed.body.detail],
    [502, 'execute_failed', { approvalId: failing.split('/').at(-1) }],
  );
  // The first ticket is executed and the second rejected, so the one still `approved` is the one
  // whose execution failed. It doesn't go back to pending.
  assert.equal((await service.get('/data/v1/approvals/stats', admin)).body.data.byStatus.approved, 1);
});

test('the engine is asked once for the names of each device, and for none once nobody waits for them', async (t) => {
  const service = await startData(t);
  const { engine } = service;
  const { app } = await service.issue('operator-desk', { dataScopes: [{ dataDomains: ['control'], access: 'write' }] });
  const hold = (deviceCode: string) =>
    service.send('POST', '/data/v1/capabilities/device.set_property/invoke', { ...WRITE, deviceCode }, app);
  let looks = 0;
  const pending = async (): Promise<HeldWrite[]> => {
    looks++;
    return (await service.get('/data/v1/approvals?status=pending', admin)).body.data.approvals;
  };
  for (let n = 0; n < 3; n++) await hold(PUMP);
  // Empties the engine's record in place, so that requests made while holding the writes don't
  // count.
  engine.requests.length = 0;
  // The names may be lacking from the first answers, so the list is asked for again until all
  // three tickets have them.
  await until('all names', async () => (await pending()).every(({ names }) => names?.property === 'A泵启停控制'));
  // The limit grows with the looks and not with the tickets: one look allows 2 requests, though
  // three tickets wait for the same pump.
  assert.ok(engine.requests.length <= 2 * looks, `${engine.requests.length} requests for ${looks} looks`);

  for (let n = 0; n < 8; n++) await hold(`other-${n}`);
  const silence = Promise.withResolvers<void>();
  engine.interfere = () => silence.promise;
  engine.requests.length = 0;
  // 3 tickets for the pump and 8 for other devices. `silence` is resolved after this line, so the
  // list has to arrive without waiting for it.
  assert.equal((await pending()).length, 11);
  silence.resolve();
  await service.get('/real/health', app); // by its answer, whoever still asked has gone on
  const asked = engine.requests.filter(({ body }) => body.deviceCode);
  // Eight devices are still without names. At most 4 may have been asked for, which shows that the
  // rest are dropped once the list has been answered.
  assert.ok(asked.length <= 4, `${asked.length} devices asked for`);
});

test('a service that is killed in the middle of a write says so when it is back', async (t) => {
  const answer = engineListener(PUMP);
  const arrived = Promise.withResolvers<void>();
  // A `/set` request is noted and left without an answer, which keeps the write under way. Other
  // requests get the usual replies.
  const engine = await serve(t, (req, res) => (req.url!.endsWith('/set') ? arrived.resolve() : answer(req, res)));
  const service = await startData(t, { ENGINE_BASE: engine });
  const { app } = await service.issue('operator-desk', { dataScopes: [{ dataDomains: ['control'], access: 'write' }] });
  const held = await service.send('POST', '/data/v1/capabilities/device.set_property/invoke', WRITE, app);
  const { approvalId } = held.body.data;
  // Not awaited here, because the engine won't answer. The kill breaks the connection, and without
  // the `catch` that would be an unhandled rejection.
  const approval = service.send('POST', `/data/v1/approvals/${approvalId}/approve`, {}, admin).catch(() => null);
  // Killing the service any earlier could stop it before the command had reached the engine, which
  // is another case.
  await arrived.promise;
  await service.kill();
  await approval;
  await service.restart();
  const [record] = (await service.get('/data/v1/audit', admin)).body.data.records;
  assert.deepEqual([record.approvalId, record.outcome, record.reason], [approvalId, 'error', 'interrupted']);
  // The ticket must not become pending again after the restart: the engine already had the
  // command, and a second approval would send it twice.
  const again = await service.send('POST', `/data/v1/approvals/${approvalId}/approve`, {}, admin);
  assert.deepEqual([again.status, again.body.reason], [409, 'not_pending']);
});
