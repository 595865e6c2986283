/*
 * Tests what people may see of environments and do to them, mostly by requests to a started market
 * with an environment service behind it. Each of these tests sets up its own pair with
 * `startProduction`, publishes versions of the app `pump` and compares status and reason of the
 * replies. Many are tables of cases run in order against the same environments, so a case that
 * changes something affects those after it. The last test calls `createEnvActions` directly with a
 * stubbed client, to bring about replies that never came.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicVm } from '#contracts/environments';
import { admin, said } from '#tests/market/market';
import { clientOf, developer, slowApp } from '#tests/market/people';
import { startProduction } from '#tests/market/production';
import { readAudit } from '../../audit.ts';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import { setListing } from '../../listings.ts';
import { createEnvActions } from './actions.ts';
import type { EnvScopeIdentity } from './identity.ts';

const MINE = '/market/api/v1/center/my-envs';

// The steps build on each other: each deploy, snapshot and rollback starts from the version that
// the one before left running, and the delete has to come last.
test('a developer runs the own environments from the client, and no others', async (t) => {
  const { market, environments, publish, answers } = await startProduction(t);
  const dev = await developer(market, 'dev@example.com');
  const slow = 'await new Promise((go) => setTimeout(go, 8000));'; // longer than any read may take
  await publish('1.0.0', slow, { ownerId: dev.id });
  await publish('1.1.0', '', { ownerId: dev.id, status: 'dev' });
  await publish('1.2.0', 'process.exit(1);', { ownerId: dev.id });
  // Made without an owner, yet the list below gives `env` as the source of it. An owner not yet
  // written in shows as `app_backfill_pending`, as in the test of the busy service.
  const { id } = await environments.create({ name: '联调', appId: 'pump' });
  await environments.create({ name: '别人的', appId: 'fan', ownerId: 'dev-other' });
  const client = await clientOf(t, market, dev);
  // Goes to the developer's own environment unless another id is given, which the check on
  // somebody else's uses.
  const act = (action: string, body = {}, env = id) => client.send('POST', `/env/my-envs/${env}/${action}`, body);

  const { body: list } = await client.get('/env/my-envs');
  assert.deepEqual(
    list.rows.map(({ name, owner }: { name: string; owner: { source: string } }) => [name, owner.source]),
    [['联调', 'env']],
  );
  // The caller names a file of the host and a digest. The deploy must still run the package of
  // 1.0.0, which `answers` confirms.
  const deployed = await act('deploy', { version: '1.0.0', artifact: '/etc/passwd', sha256: 'x', buildId: 'x' });
  assert.equal(deployed.status, 200, JSON.stringify(deployed.body));
  assert.deepEqual([deployed.body.env.vm.deployedBy, ...(await answers())], [`dev:${dev.id}`, '1.0.0', null]);

  assert.match((await act('snapshot', { note: '升级前' })).body.env.snapshot.id, /^snap_/);
  assert.equal((await act('deploy', { version: '1.1.0' })).status, 200);
  assert.equal((await answers())[0], '1.1.0');
  // `act` strips `deployedBy` from the body, so the claim to be `admin` leaves no trace. The
  // version restored is the one that ran when the snapshot was taken.
  const { body: back } = await act('rollback', { deployedBy: 'admin' });
  assert.deepEqual([back.env.restored.appVersion, back.env.vm.deployedBy], ['1.0.0', 'rollback']);
  assert.equal((await answers())[0], '1.0.0');
  assert.equal((await act('stop')).body.env.status, 'stopped');
  assert.equal((await act('start')).body.env.status, 'running');

  // The program of 1.2.0 exits at once. The service replies with a reason of its own, so `failure`
  // passes on `deploy_failed` and 500 instead of making up `env_deploy_failed`.
  const broken = await act('deploy', { version: '1.2.0' });
  assert.deepEqual([broken.status, broken.body.error], [500, 'deploy_failed']);
  assert.match(broken.body.message, /^部署后启动失败/);

  // Somebody else's environment is answered with 404 rather than 403, for reading and acting
  // alike, so the reply doesn't tell that it exists.
  const other = (await environments.ask('GET', '/env/vms?appId=fan')).body.data.vms[0].id;
  assert.equal(await said(act('stop', {}, other)), '404 env_not_found');
  assert.equal(await said(client.get(`/env/my-envs/${other}`)), '404 env_not_found');
  assert.equal(await said(client.send('POST', '/env/my-envs', { appId: 'pump' })), '403 approval_required');
  // Refused before anything is sent, so the environment is still there for the confirmed delete.
  assert.equal(await said(act('delete')), '400 confirm_required');
  assert.deepEqual((await act('delete', { confirm: true })).body, { ok: true, deleted: id });
  assert.equal((await client.get('/env/my-envs')).body.summary.total, 0);
  // The unconfirmed delete threw before the audit call in `act`, so this entry is from the
  // confirmed one.
  const [last] = await readAudit(market.dataRoot, { action: 'env.delete' });
  assert.deepEqual([last?.actor, last?.target], [`dev:${dev.id}`, `env:${id}`]);
});

// Ownership has to follow what is published: the same version 1.1.0 gives the developer nothing
// while it is at `dev`, and control once it is published in their name.
test('an upload to an app of the platform gives nobody what runs of it', async (t) => {
  const { market, environments, publish } = await startProduction(t, { simulated: true });
  const dev = await developer(market, 'dev@example.com');
  await publish('1.0.0');
  const { id } = await environments.create({ name: '泵', appId: 'pump', envType: 'prod', confirmProd: true });
  // A function, because the same request is sent twice and must be answered differently. Stopping
  // suits an environment of type `prod`, where a developer may not delete or roll back.
  const stop = () => said(market.send('POST', `${MINE}/${id}/stop`, {}, { cookie: dev.cookie }));
  await publish('1.1.0', '', { ownerId: dev.id, status: 'dev', publishedAt: null });
  assert.equal((await market.get(MINE, { cookie: dev.cookie })).body.summary.total, 0);
  assert.equal(await stop(), '404 env_not_found');
  // Published again without the status `dev` and the empty `publishedAt`, which is all that
  // differs from the upload above.
  await publish('1.1.0', '', { ownerId: dev.id });
  assert.equal(await stop(), '200');
});

test('what a reviewer looks at is not the developer’s to change', async (t) => {
  const { market, environments, publish } = await startProduction(t, { simulated: true });
  const dev = await developer(market, 'dev@example.com');
  await publish('1.0.0', '', { ownerId: dev.id });
  // This `createdBy` is what sets the environment apart: `act` refuses callers of scope `own` on
  // it, though the app is theirs.
  const { id } = await environments.create({ appId: 'pump', envType: 'staging', createdBy: 'market:review' });
  // Version and confirmation go along with each action, so a refusal can't be down to something
  // lacking in the body.
  const act = (action: string, who: Record<string, string>) =>
    market.send('POST', `${MINE}/${id}/${action}`, { version: '1.0.0', confirm: true }, who);
  // These are all the actions that `CALLS` knows; one added there belongs here too.
  for (const action of ['deploy', 'start', 'stop', 'snapshot', 'rollback', 'delete']) {
    const { status, body } = await act(action, { cookie: dev.cookie });
    assert.deepEqual([status, body.error, body.message], [403, 'forbidden', '当前账号没有这个环境的操作权限'], action);
  }
  assert.equal((await market.get(MINE, { cookie: dev.cookie })).body.summary.total, 1, 'they may look at it');
  // The same deploy works for an administrator, so it was the caller that was refused and not the
  // version.
  assert.equal(await said(act('deploy', admin)), '200');
});

test('who asks decides what is shown and what may be done', async (t) => {
  const { market, environments, publish } = await startProduction(t, { simulated: true });
  // One person with two roles: developer by cookie, and keeper of the environments by token.
  // Sending either or both shows which role a request is answered in.
  const owner = await developer(market, 'dev@example.com', { env: 'admin' });
  const viewer = (await market.person('viewer@example.com', { env: 'viewer' })).headers;
  const nobody = (await market.person('nobody@example.com', { market: 'user' })).headers;
  const keeper = { 'x-davudov-token': owner.token };
  const both = { ...keeper, cookie: owner.cookie };
  await publish('1.0.0', '', { ownerId: owner.id });
  const mine = await environments.create({ name: '泵', appId: 'pump', envType: 'prod', confirmProd: true });
  // Has neither app nor owner, so it turns up just in the lists of those who see all.
  const free = await environments.create({ name: '无主' });

  // Expected is either the error or role, scope and names in one line. With both credentials the
  // developer's view comes first, and `?scope=all` switches to the keeper's. The same query with
  // the cookie alone widens nothing.
  const cases: [who: Record<string, string>, query: string, expected: string][] = [
    [{}, '', 'login_required'],
    [nobody, '', 'login_required'],
    [{ cookie: owner.cookie }, '', 'dev own 泵'],
    [both, '', 'dev own 泵'],
    [both, '?scope=all', 'envadmin all 泵 无主'],
    [{ cookie: owner.cookie }, '?scope=all', 'dev own 泵'],
    [viewer, '', 'envviewer all 泵 无主'],
    [admin, '', 'admin all 泵 无主'],
  ];
  for (const [who, query, expected] of cases) {
    const { body, headers } = await market.get(MINE + query, who);
    const names = body.rows?.map(({ name }: { name: string }) => name);
    assert.equal(names ? [body.role, body.scope, ...names].join(' ') : body.error, expected);
    assert.equal(headers.get('cache-control'), 'no-store');
  }

  const dev = { cookie: owner.cookie };
  const app = { appId: 'pump' };
  // The keeper is held to `approval_required` until `?scope=all` is asked for, and then gets as
  // far as the checks of `createEnvironment`. The size of 99999 isn't judged by the market, so
  // `quota_exceeded` is the service's answer passed on. A malformed body gives `bad_json` even to
  // somebody signed out, so it is noticed before the missing sign-in. The overlong body has
  // 1048577 characters, one more than 1 MiB.
  const refusals: [who: Record<string, string>, request: string, body: unknown, expected: string][] = [
    [both, 'POST ', app, '403 approval_required'],
    [both, 'POST ?scope=all', { ...app, envType: 'prod' }, '400 prod_confirm_required'],
    [viewer, 'POST ', app, '403 env_readonly'],
    [viewer, `POST /${mine.id}/stop`, {}, '403 env_readonly'],
    [admin, 'POST ', {}, '400 app_required'],
    [admin, 'POST ', { appId: 'fan' }, '404 app_not_found'],
    [admin, 'POST ', { ...app, envType: 'demo' }, '400 bad_env_type'],
    [admin, 'POST ', { ...app, cpu: 99999 }, '409 quota_exceeded'],
    [dev, `POST /${mine.id}/delete`, { confirm: true }, '403 prod_requires_admin'],
    [dev, `POST /${mine.id}/rollback`, {}, '403 prod_requires_admin'],
    [dev, `POST /${free.id}/start`, {}, '404 env_not_found'],
    [dev, `POST /${mine.id}/restart`, {}, '404 unknown_action'],
    [{}, `POST /${mine.id}/start`, {}, '401 login_required'],
    [{}, `POST /${mine.id}/start`, '{', '400 bad_json'],
    [admin, `POST /${mine.id}/start`, 'x'.repeat((1 << 20) + 1), '413 payload_too_large'],
    [admin, `DELETE /${mine.id}`, undefined, '405 method_not_allowed'],
    [admin, 'GET /a/b/c', undefined, '404 not_found'],
  ];
  for (const [who, request, body, expected] of refusals) {
    // `POST ` with its trailing space splits into the method and an empty place, which makes the
    // request go to `MINE` itself.
    const [method, place] = request.split(' ') as [string, string];
    assert.equal(await said(market.send(method, MINE + place, body, who)), expected, request);
  }

  // The body names just the app, so the rest shows the defaults: type `test`, and the name put
  // together from app name and type. The owner is the app's, while `createdBy` holds who asked.
  const made = await market.send('POST', `${MINE}?scope=all`, app, both);
  const { name, ownerId, createdBy, envType } = made.body.env;
  assert.deepEqual(
    [made.status, name, ownerId, createdBy, envType],
    [201, '泵-test', owner.id, `admin:user:${owner.userId}`, 'test'],
  );
  // Made by the keeper but owned by the developer, who can therefore read it.
  const { body: one } = await market.get(`${MINE}/${made.body.env.id}`, dev);
  assert.deepEqual([one.env.name, one.raw.name, one.snapshots, one.stale], ['泵-test', '泵-test', [], false]);
  // No `confirm` is sent: `act` demands it of scope `own` alone.
  assert.equal((await market.send('POST', `${MINE}/${free.id}/delete`, {}, admin)).status, 200);

  // The service now expects another token than the market sends. That concerns the two services,
  // so the developer must see 502 and not a 401, which would read as a lost session.
  await environments.restart({ ENV_TOKEN: 'another' });
  assert.equal(await said(market.get(MINE, dev)), '502 env_unreachable', 'nobody is signed out by it');
  const alone = await market.restart({ MARKET_ENV_BASE: '' });
  assert.equal(await said(alone.get(MINE, dev)), '503 env_not_configured');
});

test('a version runs where it has come far enough for', async (t) => {
  const { market, environments, publish } = await startProduction(t, { simulated: true });
  const dev = await developer(market, 'dev@example.com');
  // The upload status of each version. What may run in production or as a trial is set apart from
  // it, in the listing further down.
  const states = {
    '1.0.0': 'published',
    '1.1.0': 'published',
    '1.2.0': 'review',
    '1.3.0': 'dev',
    '1.4.0': 'dev',
    '0.9.0': 'offline',
  } as const;
  for (const [version, status] of Object.entries(states)) await publish(version, '', { status, ownerId: dev.id });
  // A web build has nothing to run in an environment. It is refused even in `test`, where the
  // stage doesn't matter.
  await publish('1.5.0', '', { artifactFormat: 'webzip', type: 'web', status: 'dev', ownerId: dev.id });
  const ids: Record<string, string> = {};
  // `confirmProd` is there for the production one; the other two are made with it as well.
  for (const envType of ['test', 'staging', 'prod'])
    ids[envType] = (await environments.create({ appId: 'pump', envType, confirmProd: true })).id;
  const deploy = (envType: string, body: unknown) =>
    said(market.send('POST', `${MINE}/${ids[envType]}/deploy`, body, { cookie: dev.cookie }));

  // Has to come before `setListing`: 1.0.0 is published, but without a listing no version is
  // online yet.
  assert.equal(await deploy('prod', { version: '1.0.0' }), '409 release_required');
  await setListing(market.dataRoot, 'pump', { state: 'listed', currentVersion: '1.0.0', trialVersion: '1.4.0' });
  // Version 1.1.0 is published but not the current one, so staging takes it and production
  // doesn't. Versions 1.3.0 and 1.4.0 are both at `dev`, and being the trial version is what gets
  // the second into staging. An offline version is refused even in `test`.
  const cases: [envType: string, version: string, expected: string][] = [
    ['prod', '1.0.0', '200'],
    ['prod', '1.1.0', '403 version_not_allowed'],
    ['staging', '1.1.0', '200'],
    ['staging', '1.2.0', '200'],
    ['staging', '1.3.0', '403 version_not_allowed'],
    ['staging', '1.4.0', '200'],
    ['test', '1.3.0', '200'],
    ['test', '0.9.0', '403 version_not_allowed'],
    ['test', '1.5.0', '409 web_artifact'],
    ['test', '9.0.0', '404 version_not_found'],
    ['test', '../1', '400 bad_request'],
    ['test', '', '400 version_required'],
  ];
  for (const [envType, version, expected] of cases)
    assert.equal(await deploy(envType, { version }), expected, `${version} to ${envType}`);
  // The environment belongs to `pump`, but an app named in the body wins and is checked, here for
  // its form.
  assert.equal(await deploy('test', { appId: 'Pump_A', version: '1.0.0' }), '400 bad_request');
  // The guest owns the environment but not the app. Owning the one must not be enough to run
  // somebody else's package in it.
  const guest = await developer(market, 'guest@example.com');
  const theirs = await environments.create({ ownerId: guest.id });
  const stolen = market.send(
    'POST',
    `${MINE}/${theirs.id}/deploy`,
    { appId: 'pump', version: '1.0.0' },
    { cookie: guest.cookie },
  );
  assert.equal(await said(stolen), '403 not_app_owner');
});

test('lists don’t wait for owners to be noted while the service is busy', async (t) => {
  const { market, environments, publish } = await startProduction(t);
  const dev = await developer(market, 'dev@example.com');
  // Its start can be held up and let go, which keeps the service busy for as long as the test
  // needs.
  const slow = await slowApp(t);
  await publish('1.0.0', slow.code, { ownerId: dev.id });
  const { id } = await environments.create({ name: '忙', appId: 'pump', ownerId: dev.id });
  // The one without an owner, so that there is something to backfill.
  await environments.create({ name: '旧', appId: 'pump' });
  // Not awaited here, since it can't end before `slow.go()`.
  const busy = market.send('POST', `${MINE}/${id}/deploy`, { version: '1.0.0' }, { cookie: dev.cookie });
  const sources = async () => {
    const { body } = await market.get(MINE, { cookie: dev.cookie });
    return body.rows.map(({ owner }: { owner: { source: string } }) => owner.source);
  };
  const backfill = (query = '') => market.send('POST', `/market/api/v1/center/envs/backfill${query}`, {}, admin);
  // Without this wait the list might be read before the service is busy, and the test would show
  // nothing.
  await slow.begun();
  // The second owner is known from the app but not yet written into the environment, and the list
  // says so instead of waiting for it.
  assert.deepEqual(await sources(), ['env', 'app_backfill_pending']);
  assert.equal((await market.get(`${MINE}/${id}`, { cookie: dev.cookie })).body.stale, false);
  slow.go();
  assert.equal((await busy).status, 200);

  assert.equal(
    await said(market.send('POST', '/market/api/v1/center/envs/backfill', {}, { cookie: dev.cookie })),
    '403 admin_required',
  );
  // A dry run names what it would change but counts nothing as filled. The real run then fills
  // that one, and a further run finds an owner there and leaves it.
  const { changed, ...planned } = (await backfill('?dryRun=1')).body;
  assert.deepEqual([planned.filled, changed.length], [0, 1]);
  assert.equal((await backfill()).body.filled, 1);
  assert.deepEqual(await sources(), ['env', 'env']);
  assert.equal((await backfill()).body.filled, 0);
});

test('work that nobody has seen end is told as what it is', async () => {
  // Status 0 stands for no reply. The raw `socket hang up` must not reach the user, which the
  // patterns below make sure of.
  const none = { ok: false, status: 0, data: null, message: 'socket hang up' };
  const now = { id: 'vm_1', name: '联调', status: 'running', appVersion: '1.1.0' } as PublicVm;
  const cases: [reply: object, message: RegExp][] = [
    [{ reason: 'env_unreachable', timedOut: true }, /^等待超时，.*联调 运行 v1\.1\.0$/],
    [{ reason: 'env_unreachable', timedOut: false }, /^环境服务失去联系/],
  ];
  for (const [reply, message] of cases) {
    // `change` fails as the case says, while `read` still works and gives the state that the
    // message after a timeout tells.
    const environments = {
      change: async () => ({ ...none, ...reply }),
      read: async () => ({ ok: true, data: { vms: [now] } }),
    } as unknown as EnvironmentClient;
    // A start needs no package, so asking for a payload fails the test. The action throws before
    // it would write an audit entry, so the data root isn't used.
    const { act } = createEnvActions('', environments, { deployPayload: () => assert.fail() });
    // With status 0 the reply's own reason gives way to `env_start_failed`, and the status becomes
    // 502.
    await assert.rejects(act({ role: 'admin', scope: 'all' } as EnvScopeIdentity, now, 'start', {}), {
      status: 502,
      reason: 'env_start_failed',
      message,
    });
  }
});
