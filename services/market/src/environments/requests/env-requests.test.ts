/*
 * Runs requests for environments through a started market and environment service, from filing to
 * decision. The first two tests follow approvals that collide, break off or fail, and check that a
 * request ends up with one environment of its own. The third walks through roles and refusals in a
 * fixed order, and the last one writes the ledger file directly to check how damaged and old
 * records are treated.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { admin, said } from '#tests/market/market';
import { clientOf, developer, slowApp } from '#tests/market/people';
import { startProduction } from '#tests/market/production';
import { signEnvPass } from '../../envpass.ts';

const MINE = '/market/api/v1/center/my-env-requests';
const QUEUE = '/market/api/v1/env-requests';
/**
 * No type and no sizes, so the defaults apply: test, 1 vCPU, 512 MB and 10 GB.
 */
const WISH = { name: '联调', appId: 'pump', reason: '联调水泵后端' };

test('a request from the client becomes one environment, however often it is approved', async (t) => {
  const { market, environments, publish } = await startProduction(t);
  const owner = await developer(market, 'owner@example.com');
  const slow = await slowApp(t);
  await publish('1.0.0', slow.code, { ownerId: owner.id });
  const client = await clientOf(t, market, owner);
  // Reads id when it is called, so it can't be used before the request below is filed. A refusal
  // has no request in its body, and then the whole body is returned.
  const step = async (action: string, body = {}) => {
    const reply = await client.send('POST', `/env/my-env-requests/${id}/${action}`, body);
    return reply.body.request ?? reply.body;
  };

  const filed = await client.send('POST', '/env/my-env-requests', WISH);
  assert.equal(filed.status, 201, JSON.stringify(filed.body));
  const { id } = filed.body.request;
  assert.equal((await step('cancel')).status, 'cancelled');
  // The 1.5 vCPU are kept as 2. The empty purpose changes nothing, since the reason is taken
  // first.
  const again = await step('resubmit', { ...WISH, envType: 'staging', cpu: 1.5, purpose: '' });
  assert.deepEqual([again.status, again.attempt], ['pending', 2]);
  assert.equal(again.history.at(-1).note, '类型 test→staging、规格 1C/512MB/10G → 2C/512MB/10G');

  const busy = await environments.create({ name: '忙', appId: 'pump', ownerId: owner.id });
  const artifact = path.join(market.dataRoot, 'artifacts/pump/1.0.0.vapp');
  // Not awaited: this deployment keeps the service busy, so that an approval hangs while the test
  // acts on the same request.
  const deploying = environments.ask('POST', `/env/vms/${busy.id}/deploy`, { version: '1.0.0', artifact });
  // Without this wait the approvals could be through before the deployment holds anything up.
  await slow.begun();
  const approve = () => market.send('POST', `${QUEUE}/${id}/approve`, {}, admin);
  const both = [approve(), approve()];
  // Either of the two may be the refused one, so the test takes whichever answers first.
  const refused = await Promise.race(both); // the other one waits for the service
  assert.equal(`${refused.status} ${refused.body.error}`, '409 request_being_decided');
  // The owner can't withdraw the request either while an approval is under way.
  assert.equal((await step('cancel')).error, 'request_being_decided');
  const ends = Promise.allSettled(both);
  // Breaks off the approval that still waits. The mark that the request is being decided doesn't
  // outlive the restart, or the next approval would be refused too.
  await market.restart();
  // The refused approval had its reply before the restart; only the waiting one loses its
  // connection.
  assert.equal((await ends).filter(({ status }) => status === 'rejected').length, 1);
  // Sent while the deployment still holds the service; slow.go() then lets both finish.
  const last = approve();
  slow.go();
  assert.equal((await deploying).status, 200);
  assert.equal((await last).status, 200);
  assert.equal(await said(approve()), '409 already_decided');

  const { body: mine } = await client.get('/env/my-env-requests');
  const [{ status, envId, history }] = mine.requests;
  assert.deepEqual([status, mine.pending, mine.role], ['approved', 0, 'dev']);
  const steps = history.map(({ action }: { action: string }) => action);
  // The approval that broke off has left no step behind.
  assert.deepEqual(steps, ['create', 'cancel', 'resubmit', 'approve']);
  const { rows } = (await client.get('/env/my-envs')).body;
  // Just the busy one and the approved one: the three approvals that were sent before have made a
  // single environment between them.
  assert.deepEqual(
    rows.map(({ envId }: { envId: string }) => envId),
    [busy.id, envId],
  );
  assert.equal((await step('resubmit', WISH)).error, 'not_resubmittable');
});

test('an approval that fails leaves the request for a later one', async (t) => {
  const { market, environments, publish } = await startProduction(t, { simulated: true });
  const owner = await developer(market, 'owner@example.com');
  await publish('1.0.0', '', { ownerId: owner.id });
  const file = async () => (await market.send('POST', MINE, WISH, { cookie: owner.cookie })).body.request;
  const { id } = await file();
  // The defaults are read at each call: the first market and the first request, unless others are
  // given.
  const approve = (from = market, which = id) => from.send('POST', `${QUEUE}/${which}/approve`, {}, admin);

  // With nothing left in the quota the service itself refuses to create anything, and the request
  // stays pending.
  const poor = await environments.restart({ ENV_QUOTA: '{"vcpu":0,"memMB":0,"diskGB":0,"vms":0}' });
  const full = await approve();
  assert.deepEqual([full.status, full.body.error, full.body.request.status], [409, 'quota_exceeded', 'pending']);
  assert.match(full.body.request.lastError, /^配额不足，申请保持待审批：超额/);
  // Now the service gives no reply at all, which is told apart from a refusal.
  await poor.kill();
  assert.equal(await said(approve()), '502 env_unreachable');
  await environments.restart();

  // An approval that broke off after the environment was made, before anybody had noted it.
  const { name, appId, reason: purpose } = WISH;
  // App, name, purpose and the start of createdBy match the request, and it is newer; by these
  // marks an approval recognises what was made for it. The rest of createdBy may differ from the
  // actor.
  const left = await environments.create({ name, appId, purpose, createdBy: 'env-request:admin' });
  const healed = await approve();
  assert.deepEqual([healed.status, healed.body.request.envId, healed.body.request.lastError], [200, left.id, null]);
  // The same wish filed again. The environment above is older than this request and already noted
  // for the first one, so a new one is made.
  const other = await approve(market, (await file()).id);
  assert.notEqual(other.body.env.id, left.id, 'each request has its own');
  const { ownerId, createdBy, envType } = other.body.env;
  assert.deepEqual([ownerId, createdBy, envType], [owner.id, 'env-request:token', 'test']);

  // Filed while the app still exists, as filing for an unknown app is refused.
  const orphan = (await file()).id;
  fs.rmSync(path.join(market.dataRoot, 'artifacts/pump'), { recursive: true });
  assert.equal(await said(approve(market, orphan)), '409 app_not_found');
  // Brings the app back, so that the next refusal can only come from the missing service address.
  await publish('1.0.0');
  const alone = await market.restart({ MARKET_ENV_BASE: '' });
  const { status, body } = await alone.send('POST', `${QUEUE}/${orphan}/approve`, {}, admin);
  assert.deepEqual([status, body.error, body.request.status], [503, 'env_not_configured', 'pending']);
});

test('everybody does what is theirs, and reads why not', async (t) => {
  const pass = 'a secret';
  const { market, publish } = await startProduction(t, { simulated: true, settings: { MARKET_ENV_PASS_SECRET: pass } });
  const [owner, guest] = [await developer(market, 'owner@example.com'), await developer(market, 'guest@example.com')];
  const viewer = (await market.person('viewer@example.com', { env: 'viewer' })).headers;
  await publish('1.0.0', '', { ownerId: owner.id });
  const [mine, theirs] = [{ cookie: owner.cookie }, { cookie: guest.cookie }];
  const file = async () => (await market.send('POST', MINE, WISH, mine)).body.request.id;
  const [id, other] = [await file(), await file()];
  // signEnvPass runs in the test's own process and must sign with the secret that the market was
  // started with.
  process.env.MARKET_ENV_PASS_SECRET = pass;
  t.after(() => delete process.env.MARKET_ENV_PASS_SECRET);
  const issued = signEnvPass({ sub: 'token', env: 'admin' });
  const holder = { cookie: `qz_env_admin=${'token' in issued && issued.token}` };
  const office = '/env/admin/api/env-requests';

  // The order matters, as each step meets what the earlier ones left. The first request is
  // rejected and resubmitted, the other is cancelled and abandoned. The values sit just outside
  // the limits: a reason of five characters where six are needed, or 0.5 vCPU where 1 is the
  // least.
  const steps: [who: Record<string, string>, request: string, body: unknown, expected: string][] = [
    [{}, `GET ${MINE}`, undefined, '401 login_required'],
    [theirs, `POST ${MINE}`, WISH, '403 not_app_owner'],
    [viewer, `POST ${MINE}`, WISH, '403 env_readonly'],
    [mine, `POST ${MINE}`, { ...WISH, appId: 'fan' }, '404 app_not_found'],
    [mine, `POST ${MINE}`, { ...WISH, name: ' ' }, '400 name_required'],
    [mine, `POST ${MINE}`, { ...WISH, envType: 'PROD' }, '400 bad_env_type'],
    [mine, `POST ${MINE}`, { ...WISH, cpu: 0.5 }, '400 bad_spec'],
    [mine, `POST ${MINE}`, { ...WISH, memMB: '' }, '400 bad_spec'],
    [mine, `POST ${MINE}`, { ...WISH, reason: '五个字啊啊' }, '400 reason_required'],
    [theirs, `POST ${MINE}/${id}/cancel`, {}, '404 env_request_not_found'],
    [mine, `POST ${MINE}/${id}/abandon`, {}, '409 not_abandonable'],
    [mine, `POST ${MINE}/${id}/resubmit`, WISH, '409 not_resubmittable'],
    [{}, `GET ${QUEUE}`, undefined, '401 admin_required'],
    [mine, `GET ${QUEUE}`, undefined, '403 admin_required'],
    [mine, `POST ${QUEUE}/${id}/approve`, {}, '403 admin_required'],
    [viewer, `POST ${QUEUE}/${id}/reject`, { reason: '没有理由' }, '403 admin_required'],
    [holder, `POST ${office}/${id}/reject`, { reason: '不行啊' }, '400 reason_required'],
    [holder, `POST ${office}/${id}/reject`, { reason: '先用现有环境' }, '200'],
    [holder, `POST ${office}/${id}/approve`, {}, '409 already_decided'],
    [holder, `POST ${office}/${id}/undo`, {}, '404 not_found'],
    [mine, `POST ${MINE}/${id}/undo`, {}, '404 not_found'],
    [mine, `POST ${MINE}/${id}/cancel`, {}, '409 not_pending'],
    [mine, `POST ${MINE}/${id}/resubmit`, WISH, '200'],
    [mine, `POST ${MINE}/${other}/cancel`, {}, '200'],
    [mine, `POST ${MINE}/${other}/abandon`, {}, '200'],
  ];
  for (const [who, request, body, expected] of steps) {
    const [method, place] = request.split(' ') as [string, string];
    assert.equal(await said(market.send(method, place, body, who)), expected, `${request} ${JSON.stringify(body)}`);
  }

  const { requests } = (await market.get(MINE, mine)).body;
  // The last one changed comes first, and that is the abandoned one.
  const [abandoned, again] = requests;
  assert.deepEqual([abandoned.statusLabel, abandoned.closedReason], ['已废弃', null]);
  // Resubmitting moves the reason of the rejection aside, so that the second round starts without
  // one.
  assert.deepEqual([again.previousRejectReason, again.rejectReason, again.attempt], ['先用现有环境', null, 2]);
  assert.equal(again.history.at(-1).note, '未改字段，仅重新提交');
  // The status is matched regardless of case. The count follows the filter, while the total covers
  // both requests.
  const { body: queue } = await market.get(`${office}?status=Pending`, holder);
  assert.deepEqual([queue.status, queue.count, queue.counts.total, queue.canDecide], ['pending', 1, 2, true]);
  // A status that doesn't exist filters nothing.
  assert.equal((await market.get(`${QUEUE}?status=xyz`, viewer)).body.count, 2);
  assert.deepEqual((await market.get(MINE, theirs)).body.requests, []);
});

test('no request is lost to a damaged file, and old ones gain a history', async (t) => {
  const { market, publish } = await startProduction(t, { simulated: true });
  await publish('1.0.0');
  const file = path.join(market.dataRoot, 'env-requests.json');
  // Like an old record: no history, no updatedAt and no sizes. The number is also its age, as
  // milliseconds since 1970.
  const old = (number: number) => ({
    ...WISH,
    id: `envreq-${number}`,
    status: 'rejected',
    rejectReason: '容量不足',
    requestedBy: 'dev:1',
    createdAt: new Date(number).toISOString(),
    decidedAt: new Date(number).toISOString(),
    decidedBy: 'ops',
  });
  // One more than the 500 that are kept, so the next change has to drop one.
  const whole = JSON.stringify({ requests: Array.from({ length: 501 }, (_, number) => old(number)) });
  const ask = () => market.send('POST', MINE, WISH, admin);
  // Broken JSON, requests that are no list, and a document that is no object.
  for (const damaged of [whole.slice(0, -9), '{"requests":{}}', '[]']) {
    fs.writeFileSync(file, damaged);
    // Pages show an empty list, but filing and approving are refused, and the file stays as it was
    // to the last character.
    assert.equal((await market.get(MINE, admin)).body.count, 0);
    assert.equal(await said(ask()), '500 env_requests_damaged');
    assert.equal(await said(market.send('POST', `${QUEUE}/envreq-7/approve`, {}, admin)), '500 env_requests_damaged');
    assert.equal(fs.readFileSync(file, 'utf8'), damaged);
  }
  fs.writeFileSync(file, whole);
  // Picks the oldest request on purpose: the change makes it the newest.
  const { request } = (await market.send('POST', `${MINE}/envreq-0/abandon`, { note: '不需要了' }, admin)).body;
  const steps = request.history.map(({ action, note }: { action: string; note: string }) => `${action} ${note}`.trim());
  // The first two steps are derived from the record's own fields, the rejection with its reason.
  assert.deepEqual(steps, ['create', 'reject 容量不足', 'abandon 不需要了']);
  const { requests } = (await market.get(MINE, admin)).body;
  // envreq-0 has moved to the front, so envreq-1 was the oldest and is dropped; envreq-2 is now
  // the last.
  assert.deepEqual([requests.length, requests[0].id, requests.at(-1).id], [500, 'envreq-0', 'envreq-2']);
});
