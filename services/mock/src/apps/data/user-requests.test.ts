/*
 * Runs the gateway's `/data-requests` routes against a double of the data service. The first test
 * follows a request from filing to listing and to its refusal after sign-out; the second starts
 * gateways that lack a key or a reachable service.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDataService } from '#tests/doubles/data-service';
import { startGateway } from '#tests/gateway';
import { freePort } from '#tests/support';
import { startPublisher } from '../apps.fixture.ts';

const WISH = { appId: 'pump', system: 'BAS', category: 'fault', purpose: '值守', days: 30 };

test('a user asks for data under their own name and the client’s key', async (t) => {
  const data = await startDataService(t);
  const { key, keyId } = data.issue('client', [], 'dev');
  const { gateway } = await startPublisher(t, { DATA_BASE: `${data.url}/`, DATA_API_KEY: key });
  const file = async (body: object) => {
    // All three headers come from the caller. The assertions below hold only if the gateway sends
    // its own key and the signed-in user's address instead.
    const own = { 'x-data-api-key': 'somebody', 'x-user-email': 'somebody@x', 'x-davudov-app': 'pump' };
    return gateway.send('POST', '/data-requests', body, own);
  };
  // `status` and `requester` must not get through: the reply still says `pending` and `dev@x`.
  const filed = await file({ ...WISH, status: 'approved', requester: 'boss@x' });
  const { id, ...request } = filed.body.data;
  assert.deepEqual([filed.status, request], [201, { ...WISH, requester: 'dev@x', status: 'pending' }]);
  assert.deepEqual(data.requests, [`POST /data/v1/requests ${keyId}`]);
  assert.equal((await file({})).body.message, 'system/category/purpose 必填');
  const mine = async () => (await gateway.get('/data-requests/me')).body.data.requests;
  // Another user's request, put straight into the double, has to stay out of the list.
  data.wanted.push({ id: 'req_other', requester: 'other@x' });
  assert.deepEqual(await mine(), [{ id, ...request }]);

  await gateway.send('POST', '/auth/logout');
  const { status, body } = await file(WISH);
  assert.deepEqual([status, body.code], [401, 401]);
  assert.equal(body.message, 'login_required（申请数据服务需要先登录Tarnello 账号）');
});

test('without a key or a data service, a request for data says what is missing', async (t) => {
  const cases: [Record<string, string>, number, RegExp][] = [
    [{}, 503, /^数据服务未配置 DATAAPIKEY（设置 → 工程与服务）$/],
    [{ DATA_APIKEY: 'k', DATA_BASE: `http://127.0.0.1:${await freePort()}` }, 502, /^数据服务不可达：.*ECONNREFUSED/],
  ];
  for (const [env, status, message] of cases) {
    // With no key the refusal comes before any connection, hence 503. With a key, nothing listens
    // on the free port, hence 502.
    const reply = await (await startGateway(t, env)).get('/data-requests/me');
    assert.deepEqual([reply.status, reply.body.code], [status, status]);
    assert.match(reply.body.message, message);
  }
});
