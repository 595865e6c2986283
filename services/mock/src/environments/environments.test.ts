/*
 * Runs whole gateways against doubles of the environment service and the market, and checks what a
 * caller gets back. The first test follows calls to an app's back end, both straight to a local
 * port and by way of a service on another machine. The other two follow `/env` requests to the
 * market: who may see or change what, and whose failure an error is said to be. Steps within a
 * test share the doubles' state, so their order matters.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot, Refusal } from '#common';
import { type EnvironmentRecord, startEnvironments } from '#tests/doubles/environments';
import { startUpstream, type UpstreamReply } from '#tests/doubles/upstream';
import { startGateway } from '#tests/gateway';
import { startProgram } from '#tests/service';
import { freePort, serve } from '#tests/support';
import { startPublisher } from '../apps/apps.fixture.ts';

const vm = (id: string, appId: string, rest: Partial<EnvironmentRecord> = {}): EnvironmentRecord => ({
  id,
  name: id,
  appId,
  appVersion: '0.0.1',
  envType: 'test',
  status: 'running',
  port: null,
  ownerId: null,
  ...rest,
});

/** A back end as the template ships it. */
async function startBackend(t: TestContext, appId: string): Promise<number> {
  const port = await freePort();
  const folder = path.join(codeRoot, 'templates/apps/cs-station-panel');
  const settings = { PATH: process.env.PATH, PORT: String(port), HOST: '127.0.0.1', APP_ID: appId };
  const program = startProgram(path.join(folder, 'server.mjs'), settings, folder);
  t.after(program.kill);
  // Waits until the program says that it listens; a request sent earlier could find the port
  // closed.
  await program.line(/ on 127\.0\.0\.1:/);
  return port;
}

test('an app’s back end is reached wherever it runs, and never as somebody else', async (t) => {
  const environments = await startEnvironments(t);
  const port = await startBackend(t, 'panel');
  const seen: unknown[] = [];
  // The handler names `gateway` before its declaration, which works only because no request
  // arrives until the gateway has started.
  const odd = await serve(t, (req, res) => {
    seen.push([req.method, req.url, req.headers.cookie, req.headers['x-davudov-token']]);
    if (req.url === '/away') res.writeHead(302, { location: `${gateway.url}/sessions` }).end();
    else res.writeHead(500, { 'content-type': 'text/html' }).end('<h1>坏了</h1>');
  });
  // Nobody listens on this port, so a call to it fails to connect.
  const gone = await freePort();
  // For `panel` the order counts: `findBackend` takes the first match, and must skip `a`, which is
  // stopped, and `b`, whose null port becomes 0, to arrive at `c`.
  environments.vms = [
    vm('a', 'panel', { status: 'stopped', port: gone }),
    vm('b', 'panel'),
    vm('c', 'panel', { port }),
    vm('d', 'odd', { port: Number(new URL(odd).port) }),
    vm('e', 'gone', { port: gone }),
  ];
  const env = { ENV_TOKEN: environments.token };
  const gateway = await startGateway(t, { ...env, ENV_BASE: environments.url });
  // An empty rest of the path stands for `health`, so all three places reach the same answer.
  for (const place of ['', '/', '/health']) {
    const { status, body } = await gateway.get(`/apps/panel/api${place}`);
    assert.deepEqual([status, body.ok, body.appId], [200, true, 'panel'], place);
  }
  // The type named by the back end replaces the JSON type that `relay` sets beforehand.
  assert.match((await gateway.get('/apps/panel/api/detail.html?device=1')).headers.get('content-type')!, /^text\/html/);
  assert.equal((await gateway.send('POST', '/apps/panel/api/api/cap', {})).status, 404, 'only reading passes');

  const failed = await gateway.get('/apps/odd/api/a%2Fb//c?x=1&x=2', { cookie: 'qz_user=1', 'x-davudov-token': '2' });
  assert.deepEqual([failed.status, failed.body], [500, '<h1>坏了</h1>']);
  // The escaped slash, the double slash and the repeated parameter arrive untouched, while cookie
  // and token are held back. The single entry also shows that a call answered with 500 is not sent
  // again.
  assert.deepEqual(seen, [['GET', '/a%2Fb//c?x=1&x=2', undefined, undefined]]);
  const away = await gateway.get('/apps/odd/api/away');
  assert.deepEqual([away.status, away.body], [302, ''], 'the gateway follows nobody back to itself');

  const refusal = async (from: typeof gateway, app: string) => {
    const { status, body } = await from.get(`/apps/${app}/api/x`);
    return [status, body.code, body.reason, body.vmId, body.port];
  };
  // The machine and port come along only when a back end was found and did not answer; for
  // `nobody` the search itself fails, so there is no place to name.
  assert.deepEqual(await refusal(gateway, 'gone'), [502, 4502, 'app_backend_unreachable', 'e', gone]);
  assert.deepEqual(await refusal(gateway, 'nobody'), [502, 4502, 'app_backend_not_deployed', undefined, undefined]);

  // On another machine only the service itself reaches the back end.
  const remote = environments.url.replace('127.0.0.1', '0.0.0.0');
  const distant = await startGateway(t, { ...env, ENV_BASE: remote });
  assert.equal((await distant.get('/apps/panel/api')).body.appId, 'panel');
  assert.ok(environments.requests.at(-1)!.startsWith('GET /env/apps/panel/api/health'));
  // The code is 502 here and not 4502 as above, because the refusal is the service's own, passed
  // on as it came.
  assert.deepEqual((await refusal(distant, 'nobody')).slice(0, 3), [502, 502, 'app_backend_not_deployed']);
  const stranger = await startGateway(t, { ENV_BASE: remote });
  assert.deepEqual((await refusal(stranger, 'panel')).slice(0, 3), [401, 401, 'env_token_invalid']);
});

test('people see and change their own environments, and read why a change failed', async (t) => {
  const environments = await startEnvironments(t);
  const { gateway, market, signIn } = await startPublisher(t, {}, { environments });
  environments.vms = [
    vm('mine', 'pump', { ownerId: 'dev@x', status: 'stopped' }),
    vm('other', 'fan', { ownerId: 'x' }),
  ];
  const ask = async (method: string, place: string, body?: unknown) => {
    // The body is spread last, so a `status` field in it would hide the HTTP status.
    const reply = await gateway.send(method, `/env${place}`, body);
    assert.equal(reply.headers.get('cache-control'), 'no-store');
    return { status: reply.status, ...reply.body };
  };
  const rows = async () => (await ask('GET', '/my-envs')).rows.map(({ envId }: { envId: string }) => envId);
  assert.deepEqual(await rows(), ['mine']);
  // Somebody else's environment looks the same as one that doesn't exist.
  assert.equal((await ask('GET', '/my-envs/other')).error, 'env_not_found');
  assert.equal((await ask('POST', '/my-envs/mine/start')).env.status, 'running');
  assert.equal((await ask('POST', '/my-envs', { appId: 'pump' })).error, 'approval_required');
  assert.equal((await ask('GET', '/my-apps')).owner, 'dev@x');

  // Each row gives the reason thrown by the service, the error the page reads and the status. All
  // must be among `ENV_SIDE_ERRORS`; otherwise `judged` would turn these statuses of 500 and more
  // into `market_unreachable` and the message would be lost.
  const faults: [reason: string, said: string, status: number][] = [
    ['start_failed', 'start_failed', 500],
    ['driver_unavailable', 'driver_unavailable', 503],
    ['internal_error', 'env_start_failed', 500],
  ];
  for (const [reason, said, status] of faults) {
    environments.work = () => {
      throw new Refusal(reason, '启动失败：端口被占用');
    };
    const failed = await ask('POST', '/my-envs/mine/start');
    assert.deepEqual([failed.status, failed.error, failed.message], [status, said, '启动失败：端口被占用']);
  }
  // The count taken before shows that an unknown action is turned down without asking the market.
  const asked = market.requests.length;
  const unknown = await ask('POST', '/my-envs/mine/restart');
  assert.deepEqual([unknown.status, unknown.reason, market.requests.length], [404, 'not_found', asked]);
  assert.equal((await gateway.get('/env/vms')).status, 404);

  const wish = { name: '联调', appId: 'pump', reason: '联调水泵后端' };
  const { request } = await ask('POST', '/my-env-requests', wish);
  // The steps run in the order written: the request is cancelled first, and resubmitting then
  // makes it pending again under the same id, so one request is listed below.
  for (const [step, status] of Object.entries({ cancel: 'cancelled', resubmit: 'pending' })) {
    assert.equal((await ask('POST', `/my-env-requests/${request.id}/${step}`)).request.status, status);
  }
  assert.equal((await ask('POST', `/my-env-requests/${request.id}/abandon`)).status, 409);
  assert.equal((await ask('GET', '/my-env-requests')).requests.length, 1);

  // The market now answers the old cookie with 401; `askCenter` drops that session, signs in again
  // and repeats the question.
  market.endSessions();
  assert.deepEqual(await rows(), ['mine'], 'an ended session is replaced once');
  await gateway.send('POST', '/auth/logout');
  const signedOut = await ask('GET', '/my-envs');
  assert.deepEqual([signedOut.status, signedOut.error], [401, 'login_required']);

  // Some are no developers, and have a right to environments all the same.
  signIn('viewer@x');
  // The developer sign-in is refused with 403, so `withoutSession` asks again with the account's
  // own token, and the market grants what a viewer may see.
  market.accounts.set('token-of-viewer@x', { email: 'viewer@x', developer: false, env: 'viewer' });
  assert.deepEqual(await rows(), ['mine', 'other']);
  assert.equal((await ask('POST', '/my-envs/mine/stop')).error, 'env_readonly');
  // With the `env` right gone, the account's token opens nothing either. If the market answers it
  // with 401, the status and reason of the refused sign-in are what the page gets.
  market.accounts.set('token-of-viewer@x', { email: 'viewer@x', developer: false });
  const nobody = await ask('GET', '/my-envs');
  assert.deepEqual([nobody.status, nobody.reason], [403, 'dev_forbidden']);
  assert.match(nobody.message, /开发者/);
});

test('a market that fails is not taken for an environment that does', async (t) => {
  const market = await startUpstream(t);
  const { gateway } = await startPublisher(t, { CENTER_BASE: market.url });
  const list = 'GET /market/api/v1/center/my-envs';
  // Signing in succeeds in every case, so whatever goes wrong comes from the list alone.
  const session = { headers: { 'set-cookie': 'qz_dev=1; Path=/' }, body: { ok: true } };
  market.replies['POST /market/api/v1/dev/sso'] = session;
  // A 500 with an unlisted error becomes 502, whereas a listed one keeps its status, as 503 does.
  // A reply of 200 without JSON is a bad response, and 401 means that the new session was rejected
  // too.
  const cases: [UpstreamReply, number, string][] = [
    [{ status: 500, body: { error: 'internal_error' } }, 502, 'market_unreachable'],
    [{ status: 503, body: { error: 'env_not_configured' } }, 503, 'env_not_configured'],
    [{ status: 502, body: { reason: 'env_deploy_failed', error: 'env_deploy_failed' } }, 502, 'env_deploy_failed'],
    [{ body: '<h1>' }, 502, 'market_bad_response'],
    [{ status: 401, body: {} }, 401, 'login_required'],
  ];
  for (const [reply, status, error] of cases) {
    market.replies[list] = reply;
    // Emptied in place for each case, so that the attempts counted below belong to this one.
    market.requests.length = 0;
    const answer = await gateway.get('/env/my-envs?scope=all');
    assert.deepEqual([answer.status, answer.body.error], [status, error]);
    // Sign-in requests land in the same list and must not count as attempts.
    const asked = market.requests.filter(({ path }) => path.endsWith('my-envs'));
    assert.deepEqual(asked[0]?.query, { scope: 'all' });
    assert.equal(asked.length, status === 401 ? 2 : 1, 'never a third attempt');
  }
  // Without a market address `askCenter` gives up before it looks for a session.
  const alone = await startGateway(t);
  const { status, body } = await alone.get('/env/my-envs');
  assert.deepEqual([status, body.reason], [502, 'market_unreachable']);
});
