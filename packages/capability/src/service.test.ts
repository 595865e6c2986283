/*
 * Drives the capability service through its public calls, against a double of the engine that runs
 * for the length of a test. Most of the tests build their service with `startService`, which also
 * hands back the audit records and the approval ledger, so that a test can compare what the caller
 * got with what was logged and what is waiting. Errors come back as values through `outcome`, and
 * one table can then hold successes and refusals side by side. One test runs the service in a
 * child process, because the process has to die in mid-call.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  type AuditSink,
  type CallContext,
  type CallRecord,
  type CapabilityServiceOptions,
  createApprovalLedger,
  createCapabilityService,
  seedDemoAuthz,
} from '#capability';
import { codeRoot, runChild } from '#common';
import type { ApprovalTicket } from '#contracts/capability';
import type { DataGrant } from '#contracts/dataauth';
import { startEngine } from '#tests/doubles/engine';
import { tempDir } from '#tests/support';

const CATALOGUE = path.join(import.meta.dirname, 'catalogue.fixture.json');
const PUMP = 'K0801AB-DUV-01-02';
/**
 * The guard's clock is pinned here, so cases that depend on the hour give the same result on every
 * run. The refusal of `app-night` counts on 18:00 at +08:00 lying outside its hours.
 */
const EVENING = '2026-11-23T18:00:00+08:00';
/**
 * The engine's double holds 0 for this property, so asking for 1 lets the tests tell the current
 * or previous value from the requested one.
 */
const WRITE = { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 };

/**
 * Options given by a test replace the defaults, except `authz`, which is merged on its own: a test
 * that passes only `enabled: false` still keeps the pinned clock.
 */
async function startService(t: TestContext, options: Partial<CapabilityServiceOptions> = {}) {
  const engine = await startEngine(t, { device: PUMP });
  const records: CallRecord[] = [];
  // `push` returns the new length, so the first record gets `trace-1` and the number of the latest
  // trace equals the count of records.
  const audit: AuditSink = { append: (record) => ({ traceId: `trace-${records.push(record)}` }) };
  const approvals = createApprovalLedger(null);
  const service = createCapabilityService({
    engineBase: engine.url,
    capabilityFile: CATALOGUE,
    audit,
    approvals,
    ...options,
    authz: { clock: EVENING, ...options.authz },
  });
  /** How the call ended: its result or its error. */
  // biome-ignore lint/suspicious/noExplicitAny: a test states what it expects of the result
  const outcome = (capabilityId: string, params: object, context: CallContext): Promise<any> =>
    service.invoke(capabilityId, { ...params }, context).catch((error) => error);
  return { engine, records, approvals, service, outcome };
}

/**
 * Wide open but for what the arguments narrow: by default each system, device type and data domain
 * matches. The id `g_1` shows up again in results as `data:g_1`.
 */
function dataGrant(access: string, system = '*'): DataGrant {
  const dataScopes = [{ system, deviceType: '*', dataDomains: ['*'], access }];
  const base = { envId: 'e', expiresAt: null, status: 'active', createdAt: '', createdBy: '' };
  return { ...base, grantId: 'g_1', appId: 'bought-app', dataScopes };
}

test('whatever becomes of a call, one entry tells it', async (t) => {
  const { engine, records, approvals, outcome } = await startService(t);
  const read = { deviceCode: PUMP };
  const props = 'device.get_properties';
  // This caller is known through its data grant, and not through a grant of the demo data.
  const byData = { appId: 'bought-app', keyId: 'k_1', auth: 'key', dataGrant: dataGrant('write') } as const;
  const trusted = { permission: 'full', permissionTrusted: true };
  const registered = { ...trusted, appId: 'demo-app', auth: 'key', dataGrant: null } as const;
  // Spread last, this puts null over a data grant and says there used to be one. The flag matters:
  // `registered` also has a null grant, but without the flag its own rights are enough and the
  // read succeeds.
  const ended = { dataGrant: null, dataGrantEnded: true };
  // Each row holds a label, the capability, its parameters, the caller, the recorded outcome and
  // the recorded reason. A success has no reason.
  const cases: [string, string, object, CallContext, string, string | undefined][] = [
    ['a read', props, read, { appId: 'demo-app' }, 'success', undefined],
    ['a read by tool name', 'device_list', {}, { appId: 'demo-app' }, 'success', undefined],
    ['a write', 'device.set_property', WRITE, { appId: 'demo-app' }, 'approval_required', 'approval_required'],
    ['another device', props, { deviceCode: 'X' }, { appId: 'app-single' }, 'denied', 'device_not_allowed'],
    ['no grant', props, read, { appId: 'app-nogrant' }, 'denied', 'capability_denied'],
    ['an expired grant', props, read, { appId: 'app-expired' }, 'denied', 'capability_denied'],
    ['outside its hours', props, read, { appId: 'app-night' }, 'denied', 'outside_time_window'],
    ['an unknown app', props, read, { appId: 'ghost-app' }, 'denied', 'unauthorized_app'],
    ['nobody', props, read, {}, 'denied', 'unauthorized_app'],
    ['known by its key', props, read, byData, 'success', undefined],
    ['a write known by key', 'device.set_property', WRITE, byData, 'approval_required', 'approval_required'],
    ['beyond its data', props, read, { ...byData, dataGrant: dataGrant('read', 'CCTV') }, 'denied', 'out_of_scope'],
    ['its data grant ended', 'device.list', {}, { ...byData, ...ended }, 'denied', 'unauthorized_app'],
    ['the same, with rights of its own', props, read, { ...registered, ...ended }, 'denied', 'out_of_scope'],
    ['rights of its own and never a data grant', props, read, registered, 'success', undefined],
    ['no such capability', 'device.fly', {}, { appId: 'demo-app' }, 'error', 'capability_not_found'],
    ['a read, read-only', 'device.list', {}, { appId: 'demo-app', permission: 'readonly' }, 'success', undefined],
    [
      'a write, read-only',
      'device.set_property',
      WRITE,
      { appId: 'demo-app', permission: 'ReadOnly' },
      'denied',
      'permission_readonly',
    ],
  ];
  for (const [who, capabilityId, params, context, ending, reason] of cases) {
    // The count is taken anew for each row because all rows share one service. Comparing with
    // `before + 1` catches a call that logs twice as well as one that logs nothing.
    const before = records.length;
    const result = await outcome(capabilityId, params, context);
    assert.equal(records.length, before + 1, who);
    const record = records.at(-1)!;
    assert.deepEqual([record.outcome, record.reason], [ending, reason], who);
    // Holds for the calls that ran: the trace id handed to the caller is that of the entry just
    // written.
    if (ending === 'success') assert.equal(result.traceId, `trace-${records.length}`, who);
    if (ending === 'denied') assert.deepEqual([result.name, result.reason], ['AuthzError', reason], who);
    if (ending === 'approval_required') assert.equal(approvals.get(result.approvalId)?.status, 'pending', who);
  }
  // The table has writes that are held and one that is denied, and none of them may get as far as
  // the engine.
  assert.equal(engine.writes().length, 0);
  // `WRITE` carries the value 1, so a log that kept the parameters whole would contain this text.
  assert.ok(!JSON.stringify(records).includes('"value":1'), 'no value is recorded');
});

test('a grant may name devices as the engine does; where only the engine could tell, its silence is no refusal', async (t) => {
  // The scope speaks of a system and a device type, while a call names just a device code. Whether
  // `PUMP` falls under it is something the engine has to tell.
  const drainage = { system: 'BAS', deviceType: 'GPS', dataDomains: ['realtimeProperties'] };
  const holder = (scope: object) => ({ appId: 'bought-app', dataGrant: { ...dataGrant('read'), dataScopes: [scope] } });
  const [whole, part] = [holder(drainage), holder({ ...drainage, dataDomains: ['runStatus'] })];
  const [read, other] = ['device.get_properties', 'device.get_attributes'];
  // Nothing is expected to answer at this address, so a request to the engine fails as
  // unreachable.
  const away = { engineBase: 'http://127.0.0.1:1' };
  // With the engine away, reading properties ends in an error, since the device's place stays
  // unknown. Attributes are still refused, because the grant's data domains rule them out whatever
  // the device is; `part` shows the same for properties. The trailing space in `success ` comes
  // from joining the outcome with an empty reason.
  const cases: [string, string, object, string, object?][] = [
    [read, PUMP, {}, 'success '],
    [read, 'X', {}, 'denied out_of_scope'],
    [other, PUMP, {}, 'denied out_of_scope'],
    [read, PUMP, away, 'error unreachable'],
    [other, PUMP, away, 'denied out_of_scope'],
    [read, PUMP, away, 'denied out_of_scope', part],
  ];
  for (const [capabilityId, deviceCode, options, expected, context = whole] of cases) {
    // A fresh service for each row, because `engineBase` is fixed when the service is built. It
    // also means `records` holds this one call and nothing else.
    const { records, outcome } = await startService(t, options);
    await outcome(capabilityId, { deviceCode }, context);
    const told = records.map((record) => `${record.outcome} ${record.reason ?? ''}`);
    assert.deepEqual(told, [expected], `${capabilityId} ${deviceCode}`);
  }
});

test('a held write says what waits for whom', async (t) => {
  const { approvals, records, outcome } = await startService(t);
  const held = await outcome('device_set_property', WRITE, { appId: 'demo-app', actor: 'li' });
  // The approval id is made by the ledger, so it is taken out before the comparison. The strict
  // `deepEqual` then also proves that a held result has no further fields, such as a `traceId`.
  const { approvalId, ...rest } = held;
  assert.deepEqual(rest, {
    capability: { id: 'device.set_property', title: '写设备属性', access: 'write', sensitivity: 'P1' },
    appId: 'demo-app',
    requiresApproval: true,
    reason: 'approval_required',
    message: '该操作需要审批，未下发',
    requested: WRITE,
    matchedGrantId: 'demo-write-1',
    executed: false,
  });
  // The call used the tool name, yet the ticket stores the catalogue id, which `executeApproved`
  // looks up later. Unlike the audit entry, the ticket keeps the parameters with their value, as
  // they are what gets run.
  const { capabilityId, deviceCode, params, actor } = approvals.get(approvalId)!;
  assert.deepEqual([capabilityId, deviceCode, params, actor], ['device.set_property', PUMP, WRITE, 'li']);
  assert.equal(records[0]!.approvalId, approvalId);

  const byData = { appId: 'bought-app', dataGrant: dataGrant('write') };
  const { message, matchedGrantId } = await outcome('device.set_property', WRITE, byData);
  assert.deepEqual([message, matchedGrantId], ['该操作需要审批，未下发', 'data:g_1']);
});

test('a write runs at once only where the server’s own configuration says so', async (t) => {
  const { engine, approvals, records, outcome } = await startService(t);
  // `permission: 'full'` alone is just a claim by the caller, so the write is held. The same claim
  // with `permissionTrusted` lets it through.
  const claimed = await outcome('device.set_property', WRITE, { appId: 'demo-app', permission: 'full' });
  assert.equal(claimed.requiresApproval, true);
  const trusted = { appId: 'demo-app', permission: 'full', permissionTrusted: true };
  const done = await outcome('device.set_property', WRITE, trusted);
  // the engine's double takes a write and says that no device carried it out
  assert.deepEqual([done.executed, done.previousValue, done.requestedValue], [false, 0, 1]);
  // The first write the engine sees is the trusted one; the claimed one stopped at the ledger.
  assert.deepEqual(engine.writes()[0]!.body.properties, { APumpStartStopControl: 1 });
  assert.equal(records.at(-1)!.autoApproved, true);
  // The single ticket belongs to the claimed write. An automatic approval creates none.
  assert.equal(approvals.stats().total, 1);
});

test('an approved write reaches the engine; when the engine fails, the ticket stays approved', async (t) => {
  const { engine, approvals, records, service, outcome } = await startService(t);
  // Goes the whole way for a new ticket: a held call, then a decision by `wu`. The assertion on
  // `ok` also narrows the type, so that `record` can be read.
  const approve = async (): Promise<ApprovalTicket> => {
    const { approvalId } = await outcome('device.set_property', WRITE, { appId: 'demo-app' });
    const decided = approvals.approve(approvalId, { by: 'wu' });
    assert.ok(decided.ok);
    return decided.record;
  };
  // The double's usual answer is that no device carried the write out. This one reports one device
  // accepted, which makes `executed` true; undefined leaves other requests to the double.
  engine.interfere = ({ path }) => (path.endsWith('/properties/set') ? { errorCode: 0, accepted: 1 } : undefined);
  const first = await approve();
  const { executed, approvalId, executedFromApproval, traceId } = await service.executeApproved(first);
  // It is `trace-2` because holding the call already wrote the first entry. One approved write
  // thus leaves two entries, one when it is held and one when it runs.
  assert.deepEqual([executed, approvalId, executedFromApproval, traceId], [true, first.id, true, 'trace-2']);
  assert.equal(engine.writes().length, 1);
  assert.equal(approvals.get(first.id)!.status, 'executed');
  const { auth, outcome: ending, approvedBy } = records.at(-1)!;
  assert.deepEqual([auth, ending, approvedBy], ['approval', 'success', 'wu']);

  const second = await approve();
  // Set after the approval, so the failure strikes the execution and not the steps before it.
  engine.failing = 500;
  await assert.rejects(service.executeApproved(second), { kind: 'bad_response' });
  // The ticket is closed only after a successful run, so a failed one leaves it approved.
  assert.equal(approvals.get(second.id)!.status, 'approved');
  assert.deepEqual([records.at(-1)!.outcome, records.at(-1)!.reason], ['error', 'bad_response']);
});

test('a process that ends in the middle of a write still records who wrote', async (t) => {
  const engine = await startEngine(t, { device: PUMP });
  // The child replaces `fetch` so that the process exits at the moment the write would be sent;
  // requests before it go through to the double. Its audit sink prints each entry to stdout, where
  // the parent reads it.
  const script = `const { createCapabilityService } = await import('#capability');
    const { fetch } = globalThis;
    globalThis.fetch = (url, options) => String(url).endsWith('/set') ? process.exit() : fetch(url, options);
    const audit = { append: (record) => void console.log(JSON.stringify(record)) };
    const context = { appId: 'demo-app', actor: 'li', permission: 'full', permissionTrusted: true };
    const service = createCapabilityService({ audit, capabilityFile: ${JSON.stringify(CATALOGUE)} });
    await service.invoke('device.set_property', ${JSON.stringify(WRITE)}, context);`;
  // The script passes no `engineBase`, so the child learns the double's address from the
  // environment.
  const env = { ...process.env, ENGINE_BASE: engine.url };
  const { stdout } = await runChild(process.execPath, ['--input-type=module', '-e', script], { env, cwd: codeRoot });
  // Parsing the whole output as one JSON value also checks the count: a second printed entry would
  // make this throw.
  const { capabilityId, deviceCode, actor, outcome, reason } = JSON.parse(stdout);
  assert.deepEqual(
    [capabilityId, deviceCode, actor, outcome, reason],
    ['device.set_property', PUMP, 'li', 'error', 'interrupted'],
  );
});

test('with authorization off everybody is served, and a write is only checked', async (t) => {
  const { engine, records, outcome } = await startService(t, { authz: { enabled: false } });
  // `ghost-app` is refused when authorization is on. Here it is served, and `decision` is null
  // because no permit was asked for. The empty `projectCode` does not empty the list.
  const list = await outcome('device.list', { systemCode: 'BAS', projectCode: '' }, { appId: 'ghost-app' });
  assert.deepEqual([list.count, list.onlineCount, list.decision], [4, 1, null]);
  // Three codes are asked for and two come back: an unknown code is left out without an error. An
  // empty list of codes means no filter and gives all 8.
  const codes = ['WaterLevel', 'APumpStatus', 'Missing'];
  assert.equal((await outcome('device.get_properties', { deviceCode: PUMP, codes }, {})).count, 2);
  assert.equal((await outcome('device.get_properties', { deviceCode: PUMP, codes: [] }, {})).count, 8);
  assert.equal((await outcome('device.get_attributes', { deviceCode: PUMP }, {})).count, 2);
  assert.equal((await outcome('device.get_operation_status', { deviceCode: PUMP }, {})).state.mode, 'auto');
  const write = await outcome('device.set_property', WRITE, {});
  // Without a permit the handler reads the current value and stops short of the write, so
  // switching authorization off does not open the way to the equipment.
  assert.deepEqual([write.executed, write.reason, write.currentValue], [false, 'write_requires_approval', 0]);
  assert.equal(engine.writes().length, 0);

  // A property that can be read may still refuse a write, as `WaterLevel` does. That differs from
  // a property or device the engine does not know, and from a call without parameters.
  const failures: [object, string][] = [
    [{ ...WRITE, code: 'WaterLevel' }, 'forbidden'],
    [{ ...WRITE, code: 'Missing' }, 'not_found'],
    [{ ...WRITE, deviceCode: 'X' }, 'not_found'],
    [{}, 'bad_request'],
  ];
  for (const [params, kind] of failures) {
    assert.equal((await outcome('device.set_property', params, {})).kind, kind);
    assert.equal(records.at(-1)!.reason, kind);
  }
});

test('a catalogue may announce what cannot be called yet', async (t) => {
  const file = path.join(tempDir(t), 'capabilities.json');
  const entry = { id: 'train.position', title: '列车位置', access: 'read', sensitivity: 'P2' };
  // The file starts with a byte order mark, which plain `JSON.parse` rejects, so this also checks
  // that the catalogue reader copes with one. Neither entry names a tool; both names are derived
  // from the ids.
  fs.writeFileSync(file, `\uFEFF${JSON.stringify({ capabilities: [entry, { id: 'device.list', access: 'read' }] })}`);
  const { service, records, outcome } = await startService(t, { capabilityFile: file });
  const { count, capabilities } = service.list();
  assert.equal(count, 2);
  assert.deepEqual(
    capabilities.map(({ tool, implemented }) => [tool, implemented]),
    [
      ['train_position', false],
      ['device_list', true],
    ],
  );
  assert.equal((await outcome('train_position', {}, { appId: 'demo-app' })).kind, 'not_implemented');
  // Called by tool name, recorded under its id.
  assert.deepEqual([records[0]!.reason, records[0]!.capabilityId], ['not_implemented', 'train.position']);
  // The catalogue was read successfully before, but a deleted file must raise an error and not be
  // answered from the cache.
  fs.rmSync(file);
  assert.throws(() => service.list(), { code: 'ENOENT' });
});

test('a log that fails changes no call', async (t) => {
  const warnings: string[] = [];
  const audit: AuditSink = {
    // The sink rejects after the call has done its work. The caller still gets the four devices,
    // the failure goes to `onWarn`, and the `traceId` key is absent, not undefined.
    append: () => Promise.reject(new Error('disk full')),
    onWarn: (message) => warnings.push(message),
  };
  const { outcome } = await startService(t, { audit });
  const result = await outcome('device.list', {}, { appId: 'demo-app' });
  assert.deepEqual([result.count, 'traceId' in result], [4, false]);
  assert.deepEqual(warnings, ['审计异常（业务未受影响）: disk full']);
});

test('an allowed call counts against its quota, a held one does not', async (t) => {
  const data = seedDemoAuthz();
  // Each demo grant gets a limit of 2, so the first two calls pass and the third is refused.
  const grants = data.grants.map((grant) => ({ ...grant, maxInvocations: 2 }));
  const { service, outcome } = await startService(t, { authz: { data: { ...data, grants } } });
  const call = () => outcome('device.list', {}, { appId: 'demo-app' });
  const results = [await call(), await call(), await call()];
  assert.deepEqual(
    results.map(({ reason }) => reason),
    [undefined, undefined, 'quota_exceeded'],
  );
  await outcome('device.set_property', WRITE, { appId: 'demo-app' });
  // Being held uses up nothing, although the grant was matched.
  assert.equal(service.guard.store.getUsage('demo-write-1').total, 0);
  // The window points to a calendar `other`, and the data passed below brings no calendar with it.
  // The error comes from building the service, before a call is made.
  const elsewhere = { from: '00:00', to: '04:00', rule: 'every_day', calendarId: 'other' };
  assert.throws(
    () =>
      createCapabilityService({
        capabilityFile: CATALOGUE,
        authz: { data: { grants: [{ ...grants[0], timeWindow: elsewhere }] } },
      }),
    { name: 'AuthorizationConfigError' },
  );
});
