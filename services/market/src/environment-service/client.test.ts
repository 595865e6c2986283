import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { API, admin, said, startMarket } from '#tests/market/market';
import { publish } from '#tests/market/versions';
import { serve } from '#tests/support';

test('whatever answers in place of the environment service, nobody is told that something was done', async (t) => {
  // The server below reads this variable at each request, and the loop assigns to it directly, so
  // one running market meets every reply in turn.
  let reply = { status: 200, body: '' };
  const url = await serve(t, (req, res) => {
    req.resume();
    res.writeHead(reply.status, { location: '/' }).end(reply.body);
  });
  const market = await startMarket(t, { MARKET_ENV_BASE: url });
  await publish(market);
  const wish = { name: '联调', appId: 'pump-a', reason: '试一下新版本' };
  // Made once and approved anew in all five rounds: a failed approval must leave the request open,
  // or the next round would get another refusal.
  const { request } = (await market.send('POST', `${API}/center/my-env-requests`, wish, admin)).body;
  const unread = [
    { status: 200, body: '<h1>欢迎</h1>' },
    { status: 302, body: '' },
  ];
  // Unlike the two above, these are readable JSON, but none holds an array under `vms`.
  const noList = ['{}', '"x"', '{"data":{"vms":{}}}'].map((body) => ({ status: 200, body }));

  for (reply of [...unread, ...noList]) {
    // The same bad list shows under two reasons: `environmentsAway` turns its status 0 into 502
    // `env_unreachable`, while the backfill and the approval pass on `env_bad_payload`.
    const expected: [request: string, expected: string][] = [
      ['GET /center/my-envs', '502 env_unreachable'],
      ['POST /center/envs/backfill', '502 env_bad_payload'],
      ['POST /apps/pump-a/release', '502 env_unreachable'],
      [`POST /env-requests/${request.id}/approve`, '502 env_bad_payload'],
      ['GET /center/apps', '200'],
      ['GET /center/overview', '200'],
    ];
    // Creating an environment reads no list in its reply, and the client takes any JSON with
    // status 200 for a success, so only the unreadable replies must fail here.
    if (unread.includes(reply)) expected.push(['POST /center/my-envs', '502 env_bad_payload']);
    for (const [asked, outcome] of expected) {
      const [method, place] = asked.split(' ') as [string, string];
      const body = method === 'POST' ? { appId: 'pump-a', version: '1.0.0' } : undefined;
      assert.equal(await said(market.send(method, API + place, body, admin)), outcome, `${asked} ${reply.body}`);
    }
  }
  // One damaged entry must not spoil the list: the null is dropped and the other environment gives
  // the single row.
  reply = { status: 200, body: '{"data":{"vms":[null,{"id":"vm_1","appId":"pump-a","snapshots":[]}]}}' };
  assert.equal((await market.get(`${API}/center/my-envs`, admin)).body.rows.length, 1);
});

test('an environment service that says nothing is waited for once', async (t) => {
  const silent = await startUpstream(t, { 'GET /env/vms': { hang: true } });
  const market = await startMarket(t, { MARKET_ENV_BASE: silent.url, NODE_OPTIONS: '' }); // with the product's own limits
  assert.equal(await said(market.get(`${API}/center/my-envs`, admin)), '502 env_unreachable');
  // A second request would mean a retry, and the page would wait through the limit twice.
  assert.equal(silent.requests.length, 1);
});
