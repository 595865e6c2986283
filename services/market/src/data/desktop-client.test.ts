/*
 * Runs a market, a data service and the desktop gateway together and follows two kinds of key: the
 * client's own, which arrives with the sign-in, and one for a single app, which has to be
 * requested and approved. At the end the client's key is replaced while the gateway keeps running.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';
import { asked, dataAdmin, startDataMarket } from '#tests/market/data';
import { API } from '#tests/market/market';

test('the desktop client gets its data key with the sign-in, and its apps keys of their own', async (t) => {
  const { market, data, decide } = await startDataMarket(t);
  const issue = async () =>
    (await data.send('POST', '/data/v1/keys', { appId: 'client', kind: 'dev' }, dataAdmin)).body.data;
  const first = await issue();
  // The service issues the key itself, so it can be made the base key only afterwards, by a
  // restart.
  const started = await data.restart({ DATA_BASE_KEY: first.key });
  const gateway = await startGateway(t, { CENTER_BASE: market.url, DATA_BASE: data.url });
  const { headers } = await market.person('li@example.com', { market: 'developer' });

  const { body } = await market.send('POST', `${API}/sso/code`, {}, headers);
  // The code from the market is redeemed by the gateway's callback, which signs the user in and
  // brings the data key along.
  const back = await gateway.get(`/auth/market-callback?code=${body.code}`);
  assert.match(back.body, /登录成功/);
  const status = (await gateway.get('/auth/status')).body.data;
  assert.deepEqual([status.source, status.email, status.dataKey], ['market', 'li@example.com', true]);
  // The status merely says that a key is there; this call shows that it works, and for which app.
  assert.equal((await gateway.get('/data/v1/me')).body.data.appId, 'client');

  const folder = path.join(gateway.workspace, 'apps/pump');
  fs.mkdirSync(folder, { recursive: true });
  // The folder is called `pump` and the app id is `pump-a`: the gateway's addresses use the
  // folder, the request uses the id.
  fs.writeFileSync(path.join(folder, 'app.json'), JSON.stringify({ name: '水泵', appId: 'pump-a' }));
  fs.writeFileSync(path.join(folder, 'index.html'), '<h1>水泵</h1>');
  const filed = await gateway.send('POST', '/apps/pump/data-key/requests', asked('pump-a'));
  assert.equal(filed.status, 201, JSON.stringify(filed.body));
  const { keyId } = (await decide(filed.body.request.id, 'approve')).body;
  // Approval alone doesn't bring the key to the desktop; this call fetches and writes it.
  const written = await gateway.send('POST', '/apps/pump/data-key/refresh');
  assert.deepEqual([written.body.data.written, written.body.data.keyId], [true, keyId]);
  // A call that names the app goes out under the app's key, not the client's.
  const read = await gateway.get('/data/v1/me', { 'x-davudov-app': 'pump' });
  assert.deepEqual([read.headers.get('x-davudov-auth'), read.body.data.keyId], ['app-token', keyId]);

  const next = await issue();
  // The new base key is in place before the old one is revoked. The user doesn't sign in again, so
  // the gateway has to pick up the replacement by itself.
  await started.restart({ DATA_BASE_KEY: next.key });
  await data.send('POST', `/data/v1/keys/${first.keyId}/revoke`, {}, dataAdmin);
  assert.equal((await gateway.get('/data/v1/me')).body.data.keyId, next.keyId);
});
