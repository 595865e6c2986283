/*
 * Drives gateways over HTTP against an engine double and checks what a caller gets back, what
 * reaches the engine and what the audit log keeps. The usual path is startPlane for engine and
 * gateway, keyFor for a development key, then calls under /cap, with signIn adding a local account
 * where a role matters. Reads are answered at once; writes are held for approval unless the
 * gateway runs with the TRUSTED settings. The tests share constants but no running state: engine
 * and gateways are started anew in each test that needs them.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { verifyChain } from '#audit';
import { codeRoot, replaceFile } from '#common';
import type { AuditEntry } from '#contracts/audit';
import { engineListener, startEngine } from '#tests/doubles/engine';
import { startGateway, type TestGateway } from '#tests/gateway';
import { freePort, serve, tempDir, until } from '#tests/support';

/**
 * The engine double is started with this device, so calls that should succeed have to name it.
 */
const PUMP = 'K0801AB-DUV-01-02';
/**
 * Passes for an administrator only because startPlane sets DATA_AUTH_ADMIN_TOKEN to the same text;
 * change both together.
 */
const ADMIN = { 'x-data-auth-admin': 'admin-secret' };
/**
 * A complete write. Tests that need to tell writes apart spread it and put in another value.
 */
const WRITE = { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 };

/**
 * The env argument is spread last, so a test can replace a default such as ENGINE_BASE; the engine
 * double is started even then. The settings are handed back so that a second gateway can be
 * started on the same engine and directories.
 */
async function startPlane(t: TestContext, env: Record<string, string> = {}) {
  const engine = await startEngine(t, { device: PUMP });
  const settings = { ENGINE_BASE: engine.url, DATA_AUTH_ADMIN_TOKEN: 'admin-secret', DATA_DEVKEY_WRITE: '1', ...env };
  return { engine, settings, gateway: await startGateway(t, settings) };
}

/**
 * Asks for a development key and returns it as a header object, ready to be spread together with
 * others. What the key may do depends on the appId: demo-app can read the pump, while app-nogrant
 * is refused device_list.
 */
async function keyFor(gateway: TestGateway, appId = 'demo-app'): Promise<Record<string, string>> {
  const { status, body } = await gateway.send('POST', `/dataauth/devkey?appId=${appId}`);
  assert.equal(status, 201);
  return { 'x-data-api-key': body.data.key };
}

/** Signs a local account in, as the account pages would. */
function signIn({ install }: TestGateway, username: string, role: string): Record<string, string> {
  // Each file is replaced whole, so signing in a second account on the same gateway drops the
  // first one and its token.
  const write = (name: string, value: object) =>
    replaceFile(path.join(install, 'var', 'users', name), JSON.stringify(value));
  write('users.json', { users: [{ username, role }] });
  // The token is good for one minute from now, which has to outlast the calls made with it.
  write('tokens.json', { [`token-of-${username}`]: { username, expiresAt: Date.now() + 60_000 } });
  return { 'x-davudov-token': `token-of-${username}` };
}

// Compares the files as text, so a difference in spacing or key order fails as well as one in
// content.
test('gateway and data service come with the same catalogue', () => {
  const read = (file: string) => fs.readFileSync(path.join(codeRoot, 'services', file), 'utf8');
  assert.equal(read('mock/src/real/capabilities-06-07.json'), read('data/capabilities/capabilities.json'));
});

test('a read reaches the engine and leaves one entry', async (t) => {
  const { engine, gateway } = await startPlane(t);
  const key = await keyFor(gateway);
  const { status, body } = await gateway.send('POST', '/cap/device.get_properties/invoke', { deviceCode: PUMP }, key);
  assert.equal(status, 200);
  const { capability, decision, count, traceId } = body.data;
  assert.deepEqual([capability.title, decision.matchedGrantId, count], ['读取设备属性', 'demo-read-2', 8]);
  // Pins the order and the number of engine requests: the catalogue is fetched first, then the
  // properties, and nothing else.
  assert.deepEqual(
    engine.requests.map((request) => request.path),
    ['/engine/catalog', '/engine/properties'],
  );
  const { file, total, records } = (await gateway.get('/audit')).body.data;
  assert.deepEqual([total, records.length, records[0].traceId], [1, 1, traceId]);
  // The entry keeps the names of the parameters and the device, with codes empty because a read
  // sets no property.
  assert.deepEqual(records[0].params, { keys: ['deviceCode'], codes: [], deviceCode: PUMP });
  // The log on disk must not hold the key in clear, whatever the audit answer shows.
  assert.ok(!fs.readFileSync(file, 'utf8').includes(key['x-data-api-key']!));

  // Adds one success and one denial to the first read, which makes three entries: two successes
  // and one denied.
  await gateway.send('POST', '/cap/invoke', { capId: 'device_list' }, key);
  await gateway.send('POST', '/cap/invoke', { capId: 'device_list' }, await keyFor(gateway, 'app-nogrant'));
  // A limit that is no number doesn't fail the request. count covers the one entry that matches
  // the filter, total all three in the log.
  const denied = (await gateway.get('/audit?outcome=denied&limit=abc')).body.data;
  assert.deepEqual([denied.count, denied.total, denied.records[0].reason], [1, 3, 'capability_denied']);
  assert.equal((await gateway.get('/audit?limit=1')).body.data.count, 1);
  const stats = (await gateway.get('/audit/stats')).body.data;
  // Outcomes that never occurred are still listed, with zero.
  assert.deepEqual(stats.byOutcome, { success: 2, denied: 1, approval_required: 0, error: 0 });
  assert.equal((await verifyChain([file])).ok, true);
});

// The write is cut off between its sending and its answer, the one moment at which the gateway
// can't know whether the device changed.
test('a write in the middle of which the gateway is killed is recorded at the next start', async (t) => {
  const answer = engineListener(PUMP);
  // Settles when the write arrives at the engine, so the kill below can't come too early.
  const written = Promise.withResolvers<void>();
  const engine = await serve(t, (req, res) => {
    if (req.url?.endsWith('/properties/set'))
      written.resolve(); // and never answers
    else answer(req, res);
  });
  // With TRUSTED the write goes straight to the engine instead of becoming a ticket. The constant
  // is declared further down, which works because this line runs after an await, when the module
  // has been evaluated.
  const { gateway } = await startPlane(t, { ...TRUSTED, ENGINE_BASE: engine });
  const key = await keyFor(gateway);
  await gateway.send('POST', '/cap/device.list/invoke', {}, key);
  // Not awaited, since no answer will come. The empty catch takes the broken connection that the
  // kill causes, which would otherwise be an unhandled rejection.
  gateway.send('POST', '/cap/device.set_property/invoke', WRITE, key).catch(() => {});
  await written.promise;
  await gateway.kill();
  // Both restarts are done before the loop body first runs. The interrupted write must still be
  // listed once, so a second start may not record it again.
  for (const next of [await gateway.restart(), await gateway.restart()]) {
    const { records, file } = (await next.get('/audit')).body.data;
    const told = records.map(({ capabilityId, outcome, reason }: AuditEntry) => [capabilityId, outcome, reason]);
    // Newest first: the entry made up at the start stands above the earlier read.
    assert.deepEqual(told, [
      ['device.set_property', 'error', 'interrupted'],
      ['device.list', 'success', null],
    ]);
    // Even an interrupted write names the property it was to set, so that somebody can check the
    // device.
    assert.deepEqual(records[0].params.codes, [WRITE.code]);
    assert.equal((await verifyChain([file])).ok, true);
  }
});

// Three gateways share one install directory, but the middle one has an audit file of its own.
// Only the last shares the log of the first, so only it may warn.
test('a second gateway over one audit log says so', async (t) => {
  const first = await startGateway(t);
  const elsewhere = { DAVUDOV_INSTALL_DIR: first.install, AUDIT_FILE: path.join(first.workspace, 'audit.jsonl') };
  const other = await startGateway(t, elsewhere);
  const second = await startGateway(t, { DAVUDOV_INSTALL_DIR: first.install });
  const warned = ({ output }: TestGateway) => output.some((line) => line.includes('已有另一个网关'));
  // The line may appear some time after the start, so it is waited for; the other two are checked
  // once it is there.
  await until('the warning', () => warned(second));
  assert.deepEqual([first, other].map(warned), [false, false]);
});

test('a write is held, approved by an administrator and executed once', async (t) => {
  const { engine, gateway } = await startPlane(t);
  const key = await keyFor(gateway);
  // Sends the same write and expects 202 with code 0: the request is accepted, nothing is
  // executed, and the ticket's id comes back.
  const hold = async (): Promise<string> => {
    const { status, body } = await gateway.send('POST', '/cap/device.set_property/invoke', WRITE, key);
    assert.deepEqual([status, body.code, body.data.executed], [202, 0, false]);
    return body.data.approvalId;
  };
  // Boils a reply down to its status and one word: the reason of a refusal, or else the ticket's
  // new status. Without headers of its own it decides as the administrator.
  const decide = async (id: string, what: string, body?: object, headers: Record<string, string> = ADMIN) => {
    const reply = await gateway.send('POST', `/approvals/${id}/${what}`, body, headers);
    return [reply.status, reply.body.reason ?? reply.body.data.status];
  };
  const first = await hold();
  // Neither a nameless caller nor a signed-in operator may approve, and their attempts must leave
  // the engine untouched.
  assert.deepEqual(await decide(first, 'approve', {}, {}), [403, 'approver_required']);
  assert.deepEqual(await decide(first, 'approve', {}, signIn(gateway, 'wu', 'operator')), [403, 'approver_required']);
  assert.equal(engine.writes().length, 0);
  assert.deepEqual(await decide(first, 'approve', { comment: '好' }, signIn(gateway, 'li', 'admin')), [
    200,
    'executed',
  ]);
  assert.deepEqual(engine.writes()[0]!.body.properties, { APumpStartStopControl: 1 });
  // A decided ticket can't be approved again, so the write count stays at one.
  assert.deepEqual(await decide(first, 'approve'), [409, 'not_pending']);
  assert.equal(engine.writes().length, 1);

  const second = await hold();
  // A comment of blanks alone doesn't count as a reason for rejecting.
  assert.deepEqual(await decide(second, 'reject', { comment: '  ' }), [400, 'comment_required']);
  assert.deepEqual(await decide(second, 'reject', { comment: ' 不行 ' }), [200, 'rejected']);
  // For an unknown ticket the two decisions differ: reject answers 409, approve 404.
  assert.deepEqual(await decide('ap_0', 'reject', { comment: '不' }), [409, 'not_found']);
  assert.deepEqual(await decide('ap_0', 'approve'), [404, 'not_found']);

  const third = await hold();
  // The approval is spent even though the execution fails. Once the engine works again, a new
  // attempt gets 409 and isn't executed; the ticket stays approved, as the list below shows.
  engine.failing = 500;
  assert.deepEqual(await decide(third, 'approve'), [502, 'execute_failed']);
  engine.failing = 0;
  assert.deepEqual(await decide(third, 'approve'), [409, 'not_pending']);
  const { approvals, stats } = (await gateway.get('/approvals')).body.data;
  assert.deepEqual(
    approvals.map((ticket: { status: string; approvedBy: string }) => [ticket.status, ticket.approvedBy]),
    [
      ['approved', 'admin-token'],
      ['rejected', 'admin-token'],
      ['executed', 'li'],
    ],
  );
  assert.deepEqual(stats, (await gateway.get('/approvals/stats')).body.data);
  assert.equal((await gateway.get('/approvals?status=rejected')).body.data.count, 1);
  assert.equal(engine.writes().length, 1);
});

test('two gateways that approve the same tickets execute each once', async (t) => {
  // One ticket directory for both gateways, so each sees the tickets that the other is deciding.
  const ledger = { APPROVAL_DIR: tempDir(t) };
  const { engine, settings, gateway } = await startPlane(t, ledger);
  const other = await startGateway(t, settings);
  const key = await keyFor(gateway);
  const tickets: string[] = [];
  // Values 0 to 9 mark the writes. They stay single digits because sort() below compares as text,
  // where 10 would come before 2.
  for (let value = 0; value < 10; value++) {
    const held = await gateway.send('POST', '/cap/device.set_property/invoke', { ...WRITE, value }, key);
    tickets.push(held.body.data.approvalId);
  }
  // Twenty approvals at once, two for each ticket. Exactly one of each pair may win, hence ten
  // times 200 and ten times 409.
  const replies = await Promise.all(
    tickets.flatMap((id) => [gateway, other].map((one) => one.send('POST', `/approvals/${id}/approve`, {}, ADMIN))),
  );
  assert.deepEqual(replies.map(({ status }) => status).sort(), [...Array(10).fill(200), ...Array(10).fill(409)]);
  const written = engine.writes().map(({ body }) => (body.properties as Record<string, number>).APumpStartStopControl);
  assert.deepEqual(
    written.sort(),
    tickets.map((_, value) => value),
  );
});

test('a call outside its hours is refused with the reason', async (t) => {
  // A module loaded into the gateway through NODE_OPTIONS replaces its Date.now. Rounding down to
  // the UTC day and adding ten hours gives 10:00 UTC, which is 18:00 in Shanghai at whatever hour
  // the test runs.
  const clock = path.join(tempDir(t), 'evening.mjs');
  fs.writeFileSync(
    clock,
    `const now = Date.now, day = 86_400_000; // 18:00 in UTC+8
     Date.now = () => Math.floor(now() / day) * day + 10 * 3_600_000;`,
  );
  const { engine, gateway } = await startPlane(t, { NODE_OPTIONS: `--import=${clock}` });
  const key = await keyFor(gateway, 'app-night');
  const reply = await gateway.send('POST', '/cap/device.get_properties/invoke', { deviceCode: PUMP }, key);
  const { code, reason, message } = reply.body;
  assert.deepEqual([reply.status, code, reason], [403, 4403, 'outside_time_window']);
  assert.match(message, /^不在授权时间窗内：当前上海时间 .* 18:00/);
  // The hours are checked before the engine is asked for anything, its catalogue included.
  assert.equal(engine.requests.length, 0);
});

test('who may call, and how a refusal is told', async (t) => {
  const shipped = path.join(import.meta.dirname, '../real/capabilities-06-07.json');
  const catalog = path.join(tempDir(t), 'capabilities.json');
  // A copy of the catalogue in which the first device_set_property becomes pump_switch. A viewer
  // must be refused under that name too, so the role check can't rest on the familiar name alone.
  fs.writeFileSync(catalog, fs.readFileSync(shipped, 'utf8').replace('device_set_property', 'pump_switch'));
  const { gateway } = await startPlane(t, { MOCK_TOKENS: 'one', CAPABILITY_FILE: catalog });
  const key = await keyFor(gateway);
  const viewer = signIn(gateway, 'guest', 'viewer');
  // Still shaped like a key but matching none, which gives 401; a text that isn't a key at all
  // gives 400.
  const elsewhere = { 'x-data-api-key': key['x-data-api-key']!.replace('dev-cloud-gz', 'other') };
  const read = '/cap/device.get_properties/invoke';
  // Each row holds a label, path, body, headers, and the expected status, code and reason.
  // Refusals over the key itself carry the plain status as code, the others 4000 and more.
  const cases: [string, string, object | undefined, Record<string, string>, number, number, string | undefined][] = [
    ['nobody, nothing named', '/cap/invoke', {}, {}, 400, 4400, undefined],
    ['nobody', read, {}, viewer, 401, 401, 'unauthorized_app'],
    ['an app by its own word', read, {}, { 'x-app-id': 'demo-app' }, 401, 401, 'unauthorized_app'],
    ['a text that is no key', read, {}, { 'x-data-api-key': 'abc' }, 400, 400, 'invalid_key'],
    ['an unknown key', read, {}, elsewhere, 401, 401, 'unauthorized_app'],
    ['a viewer who writes', '/cap/invoke', { capId: 'device_set_property' }, viewer, 403, 4403, 'role_viewer'],
    ['a viewer who writes by another name', '/cap/pump_switch/invoke', WRITE, viewer, 403, 4403, 'role_viewer'],
    ['a viewer who controls', '/cap/invoke', { capId: 'fan.control' }, viewer, 403, 4403, 'role_viewer'],
    ['a viewer asking by path', '/cap/fan.control/invoke', {}, viewer, 404, 4404, undefined],
    ['no device', read, undefined, key, 403, 4403, 'device_not_allowed'],
    ['no such capability', '/cap/device.fly/invoke', {}, key, 404, 4404, undefined],
  ];
  for (const [who, target, body, headers, status, code, reason] of cases) {
    // Rows with the viewer's session get a key as well, so that the role is what refuses them. The
    // row "nobody" keeps the session alone and shows that being signed in doesn't replace a key.
    const withKey = headers === viewer && who !== 'nobody' ? { ...key, ...headers } : headers;
    const reply = await gateway.send('POST', target, body, withKey);
    assert.deepEqual([reply.status, reply.body.code, reply.body.reason], [status, code, reason], who);
  }
  // The underscore name finds the capability whose id has a dot.
  assert.equal((await gateway.get('/cap/device_list')).body.data.id, 'device.list');
  assert.deepEqual((await gateway.get('/cap/none')).body, { code: 4404, message: 'capability_not_found: none' });
  assert.equal((await gateway.get('/cap/list')).body.data.count, 5);
  const { count, grants } = (await gateway.get('/cap/grants')).body.data;
  assert.deepEqual([count, grants.at(-1).grantId, grants[0].deviceIds], [8, 'single-read-1', null]);
});

test('an engine that is away is no fault where nothing was set up', async (t) => {
  const nowhere = `http://127.0.0.1:${await freePort()}`;
  // Both rows end in 503 with code 4503. The reason and the message tell a machine that was never
  // set up from one whose engine is away.
  const cases: [Record<string, string>, string | undefined, RegExp][] = [
    [{}, 'data_service_not_configured', /^本机未配置数据服务/],
    [{ DATA_APIKEY: 'some' }, undefined, /^unreachable: engine unreachable/],
  ];
  for (const [env, reason, message] of cases) {
    // The old app-id header is let in here, so the calls need no key, and the audit entry names
    // the way in as legacy.
    const { gateway } = await startPlane(t, { ENGINE_BASE: nowhere, AUTH_LEGACY_APPID: '1', ...env });
    const reply = await gateway.send('POST', '/cap/device.list/invoke', {}, { 'x-app-id': 'demo-app' });
    assert.deepEqual([reply.status, reply.body.code, reply.body.reason], [503, 4503, reason]);
    assert.match(reply.body.message, message);
    assert.equal((await gateway.get('/audit')).body.data.records[0].auth, 'legacy');
  }
});

/**
 * Both settings together let writes through without a ticket. The blanks and the capital letter
 * don't stop the value from being accepted.
 */
const TRUSTED = { CAP_PERMISSION: ' Full ', CAP_PERMISSION_TRUSTED: '1' };

// The connection is dropped after the write has arrived. No data service is set up here either,
// yet the answer may not say so, because the device may have changed; the message asks to check
// it.
test('a write that the engine took without an answer is not called a missing engine', async (t) => {
  const station = engineListener(PUMP);
  const engine = await serve(t, (req, res) => (req.url?.endsWith('/set') ? res.destroy() : station(req, res)));
  const { gateway } = await startPlane(t, { ...TRUSTED, ENGINE_BASE: engine });
  const key = { ...(await keyFor(gateway)), ...signIn(gateway, 'li', 'operator') };
  const { status, body } = await gateway.send('POST', '/cap/device.set_property/invoke', WRITE, key);
  assert.deepEqual([status, body.code, body.kind, body.reason], [503, 4503, 'unreachable', undefined]);
  assert.match(body.message, /^unreachable: engine unreachable: .*；写入可能已生效，请先核对设备状态$/);
  const { outcome, actor } = (await gateway.get('/audit')).body.data.records[0];
  // The actor stays empty although the session of li came with the call.
  assert.deepEqual([outcome, actor], ['error', null]);
});

// Answers 200 where the same call without TRUSTED answers 202 with a ticket.
test('a trusted gateway executes writes at once', async (t) => {
  const { engine, gateway } = await startPlane(t, TRUSTED);
  const reply = await gateway.send('POST', '/cap/device.set_property/invoke', WRITE, await keyFor(gateway));
  assert.deepEqual([reply.status, reply.body.data.executed], [200, false]); // as the engine's double has it
  assert.equal(engine.writes().length, 1);
});
