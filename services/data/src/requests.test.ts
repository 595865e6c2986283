/*
 * Drives requests for data over HTTP, from filing to decision, and checks what becomes of the
 * app's grant, the audit and the list on disk. Each test starts its own service, or two over one
 * list. `file` asks with an app's key in a person's name, and `decide` answers as administrator.
 * Two tests also write to the service's files directly, to get a revoked grant and a torn line.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { DataRequest } from '#contracts/data-service';
import type { DataScope } from '#contracts/dataauth';
import { tempDir } from '#tests/support';
import { admin, PUMP, startData, type TestDataService } from './data-service.fixture.ts';

const REQUESTS = '/data/v1/requests';
const WANTED = { system: 'BAS', category: 'runStatus', purpose: '值守大屏' };

/** Files a request as the client's gateway does: with the key of all clients, in one person's name. */
async function file(service: TestDataService, app: Record<string, string>, wanted: object): Promise<DataRequest> {
  // `wanted` overrides the usual fields, but the person is always li@x, being spread last. As 201
  // is required here, a test of refusals has to send its request itself.
  const reply = await service.send('POST', REQUESTS, { ...WANTED, ...wanted }, { ...app, 'x-user-email': 'li@x' });
  assert.equal(reply.status, 201, JSON.stringify(reply.body));
  return reply.body.data;
}

const decide = (service: TestDataService, id: string, how: 'approve' | 'reject', body?: unknown) =>
  service.send('POST', `${REQUESTS}/${id}/${how}`, body, admin);

test('an app asks for data, an administrator approves, the app reads', async (t) => {
  const service = await startData(t);
  // The desktop's key files the requests below in the name of pump-card, whose own key is the one
  // that reads.
  const client = (await service.issue('desktop', { kind: 'dev' })).app;
  const elsewhere = { system: 'CCTV', dataDomains: ['*'], access: 'read' };
  const { app } = await service.issue('pump-card', { dataScopes: [elsewhere], ttlDays: 30 });
  const read = async () =>
    (await service.send('POST', '/data/v1/capabilities/device.get_properties/invoke', { deviceCode: PUMP }, app))
      .status;
  // The key was issued with CCTV only, which doesn't open the pump.
  assert.equal(await read(), 403);
  // Each domain on its own, as one page asks, and several by their titles, as another does.
  const asked = [{ category: 'runStatus' }, { category: 'level' }, { category: '潜污泵·电流/负载、风机·故障与告警' }];
  const requests = await Promise.all(asked.map((wanted) => file(service, client, { appId: 'pump-card', ...wanted })));
  // The three approvals run at once and change the same grant, so each must build on what the
  // others added.
  const decisions = await Promise.all(requests.map(({ id }) => decide(service, id, 'approve', { actor: '王工' })));
  assert.deepEqual(
    decisions.map(({ status, body }) => [status, body.data.request.status, body.data.request.decidedBy]),
    Array(3).fill([200, 'approved', '王工']),
  );
  assert.equal(await read(), 200);
  const grant = (await service.get('/data/v1/grants/me', app)).body.data;
  const domains = grant.dataScopes.map((scope: DataScope) => scope.dataDomains!.join('+'));
  // "*" is the CCTV scope from issuing. The request with two titles became one scope with two
  // domains.
  assert.deepEqual(domains.sort(), ['*', 'current+fault', 'level', 'runStatus']);
  assert.ok(grant.expiresAt);
  const audited = (await service.get('/data/v1/audit?capabilityId=data:request:approve', admin)).body.data.records;
  // The audit names the app that gets the data, not the desktop that asked.
  assert.deepEqual([audited.length, audited[0].appId, audited[0].actor], [3, 'pump-card', '王工']);
});

test('an approval adds to the grant, takes nothing away, prolongs nothing and revives nothing that has ended', async (t) => {
  const service = await startData(t, { DATA_INTERNAL_TOKEN: 'internal' });
  // Both scopes cover reading of BAS faults, but one spans every system and the other allows
  // writing. A narrower approval must replace neither.
  const other: DataScope = { system: '*', dataDomains: ['*'], access: 'read' };
  const whole: DataScope = { system: 'BAS', dataDomains: ['runStatus', 'fault'], access: 'write' };
  const { app, keyId } = await service.issue('pump-card', { dataScopes: [whole, other], ttlDays: 7 });
  const byApp = async () =>
    (await service.get('/data/v1/grants/by-app/pump-card', { 'x-data-internal': 'internal' })).body.data;
  const { grantId } = await byApp();
  const { id } = await file(service, app, { category: 'fault', days: 7 });
  const fault = { system: 'BAS', dataDomains: ['fault'], access: 'read' };
  // The second approval replaces the scope added by the first, so `fault` stands in the grant
  // once.
  for (let times = 0; times < 2; times++) await decide(service, id, 'approve');
  assert.deepEqual([(await byApp()).grantId, (await byApp()).dataScopes], [grantId, [whole, other, fault]]);

  // The reason comes back without its outer spaces, and with no actor given the decision is booked
  // under a default name.
  const rejected = await decide(service, id, 'reject', { reason: ' 用不到 ' });
  const { status, progress, reason, decidedBy } = rejected.body.data.request;
  assert.deepEqual([status, progress, reason, decidedBy], ['rejected', 0, '用不到', 'market-admin']);
  // Rejecting after an approval changes the request but leaves the grant as it was.
  assert.deepEqual((await byApp()).dataScopes, [whole, other, fault]);

  const ledger = path.join(service.folder, 'var/dataauth/grants.jsonl');
  // The first line is the grant as issued, the last the grant after the approvals. Their ends must
  // be equal, although the request asked for 7 days.
  const [first, last] = [0, -1].map((at) => JSON.parse(fs.readFileSync(ledger, 'utf8').trim().split('\n').at(at)!));
  assert.equal(last.expiresAt, first.expiresAt);
  // A later line for the same grant overrides the earlier ones, so this revokes it without any
  // call.
  fs.appendFileSync(ledger, `${JSON.stringify({ ...last, status: 'revoked' })}\n`);
  assert.deepEqual([(await byApp()).status, (await byApp()).dataScopes], ['revoked', []]);
  const check = (await service.get(`/data/v1/keys/${keyId}`, admin)).body.data;
  assert.deepEqual([check.grant.status, check.grant.dataScopes], ['revoked', []]);
  // A body with nothing usable in it doesn't stop an approval. As the old grant has ended, a new
  // one starts with only what was requested: `whole` and `other` don't come back.
  await decide(service, id, 'approve', 'not json');
  assert.deepEqual((await byApp()).dataScopes, [fault]);
  assert.notEqual((await byApp()).grantId, grantId);
});

test('people see their own requests, and wrong ones are not taken', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('desktop', { kind: 'dev' });
  // Each case gives the changed fields, the changed headers, the status and the message. A blank
  // e-mail counts as nobody signed in, and a blank purpose as none.
  const cases: [object, Record<string, string>, number, string][] = [
    [{}, { 'x-user-email': ' ' }, 401, 'login_required（申请数据服务需要先登录Tarnello 账号）'],
    [{ appId: 'A' }, {}, 400, 'appId 不合法：A（小写字母开头，2–39 位 a-z0-9-）'],
    [{ purpose: ' ' }, {}, 400, 'system/category/purpose 必填'],
  ];
  for (const [wanted, headers, code, message] of cases) {
    const sent = { ...app, 'x-user-email': 'li@x', ...headers };
    const reply = await service.send('POST', REQUESTS, { ...WANTED, ...wanted }, sent);
    assert.deepEqual(reply, { status: code, body: { code, message, data: null } });
  }
  assert.equal((await service.send('POST', REQUESTS, WANTED)).body.reason, 'unauthorized_app');
  const days = [];
  // Text and 0 fall back to 30 days, -5 is raised to 1, 1000 is cut to 365, and a fraction stays.
  // Filing one after another keeps the answers in this order.
  for (const given of ['soon', 0, -5, 1000, 2.5]) days.push((await file(service, app, { days: given })).days);
  assert.deepEqual(days, [30, 30, 1, 365, 2.5]);

  // With the five above this makes 33, three more than a caller is shown.
  for (let n = 0; n < 28; n++) await file(service, app, { purpose: `no. ${n}` });
  const mine = async (email?: string) => {
    const headers = { ...app, ...(email && { 'x-user-email': email }) };
    return (await service.get(`${REQUESTS}/me`, headers)).body.data.requests as DataRequest[];
  };
  assert.deepEqual([(await mine('li@x')).length, (await mine('li@x'))[0]!.purpose], [30, 'no. 27']);
  // With no person named, the app's requests are shown whoever filed them, up to the same 30.
  assert.deepEqual([(await mine('wu@x')).length, (await mine()).length], [0, 30]);
  assert.equal((await service.get(REQUESTS, admin)).body.data.count, 33);
  assert.equal((await decide(service, 'req_none', 'approve')).body.reason, 'request_not_found');
});

test('a damaged list of requests is kept before it is rewritten', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('desktop', { kind: 'dev' });
  const { id } = await file(service, app, {});
  const list = path.join(service.folder, 'var/data/requests.jsonl');
  // Half a record with no line end, as a write that broke off leaves it. The request filed next
  // must still get a line of its own.
  fs.appendFileSync(list, '{"id":"req_torn","sys');
  await file(service, app, {});
  // A decision rewrites the whole list, which would lose the torn line if the file weren't set
  // aside first.
  assert.equal((await decide(service, id, 'reject')).status, 200);
  const kept = fs.readdirSync(path.dirname(list)).find((name) => name.startsWith('requests.jsonl.damaged-'));
  assert.match(fs.readFileSync(path.join(path.dirname(list), kept!), 'utf8'), /req_torn/);
  // The two whole requests remain; the torn one isn't counted.
  assert.equal((await service.get(REQUESTS, admin)).body.data.count, 2);
});

test('two services over one list of requests undo none of each other’s decisions', async (t) => {
  // The two services share only this path, so they must agree through the file itself.
  const shared = { DATA_REQUESTS_FILE: path.join(tempDir(t), 'requests.jsonl') };
  const services = await Promise.all([startData(t, shared), startData(t, shared)]);
  const apps = await Promise.all(
    services.map(async (service) => (await service.issue('desktop', { kind: 'dev' })).app),
  );
  // Forty requests go to each service, all at once. Each rejection reads and rewrites the whole
  // list, so without a common lock one service would overwrite what the other had just filed or
  // decided.
  await Promise.all(
    Array.from({ length: 80 }, async (_, at) => {
      const service = services[at % 2]!;
      const { id } = await file(service, apps[at % 2]!, {});
      await decide(service, id, 'reject');
    }),
  );
  // The first service must also show what went through the second.
  const { requests } = (await services[0]!.get(REQUESTS, admin)).body.data;
  const decided = requests.filter(({ status }: DataRequest) => status === 'rejected').length;
  assert.deepEqual([requests.length, decided], [80, 80]);
});
