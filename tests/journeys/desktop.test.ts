/*
 * Takes an app from a template on one gateway through a data key, submission and approval to an
 * upgrade on a second gateway with another user. A small proxy stands between both gateways and
 * the market, so that the market can die in the middle of a submission. The steps build on each
 * other: `theirs` begins with a copy of 0.0.1 and is refused 0.0.2 before sign-in and while the
 * stored package is damaged.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { proxyRequest } from '#server';
import { startGateway, type TestGateway } from '#tests/gateway';
import { serve, until } from '#tests/support';
import * as users from '../../services/market/src/users.ts';
import { asked } from '../market/data.ts';
import { API, admin, said } from '../market/market.ts';
import { developer, type TestDeveloper } from '../market/people.ts';
import { startJourney } from './journey.ts';

test('an app is built on data that was asked for, published, and reaches those who were granted it', async (t) => {
  const { market, data, client } = await startJourney(t, { MARKET_DOWNLOAD_POLICY: 'users' });
  const key = { appId: 'client', kind: 'dev' };
  const issued = await data.send('POST', '/data/v1/keys', key, { 'x-data-admin': 'data-token' });
  // The base key is issued by the running service itself, so it can enter the settings only with a
  // restart.
  await data.restart({ DATA_BASE_KEY: issued.body.data.key });
  let crashes = 1;
  const front = await serve(t, async (req, res) => {
    // The count goes down only for submissions: the first finds 1 and kills the market, later ones
    // find 0 or less and pass. `market.url` is read for each request.
    if (req.url === `${API}/submissions` && crashes-- > 0) await market.kill();
    if (await proxyRequest(req, res, new URL(req.url!, market.url))) res.writeHead(502).end();
  });
  const [li, wang] = [await developer(market, 'li@example.com'), await developer(market, 'wang@example.com')];

  async function signIn(gateway: TestGateway, { token }: TestDeveloper): Promise<void> {
    // The person's token goes to the market alone; the gateway is handed the code that the market
    // gives for it.
    const { body } = await market.send('POST', `${API}/sso/code`, {}, { 'x-davudov-token': token });
    assert.match((await gateway.get(`/auth/market-callback?code=${body.code}`)).body, /登录成功/);
  }
  const startClient = () => startGateway(t, { ...client, MARKET_BASE: front, DATA_BASE: data.url });
  const [mine, theirs] = [await startClient(), await startClient()];
  await signIn(mine, li);
  const account = (await mine.get('/auth/status')).body.data;
  assert.deepEqual([account.source, account.dataKey], ['market', true]);

  await mine.send('POST', '/apps/from-template', { template: 'pump-card', name: 'pump' });
  const adopt = (version: string) => mine.send('POST', '/apps/pump/adopt', { appId: 'fan-a', version });
  const submit = () => mine.send('POST', '/apps/pump/submit', { note: '给值班室用' });
  const decide = async (place: string, body: object = {}) => {
    const reply = await market.send('POST', API + place, body, admin);
    assert.equal(reply.status, 200, JSON.stringify(reply.body));
  };
  assert.equal((await adopt('0.0.1')).status, 200);
  // The request alone brings no key: an administrator approves it, and only then can the refresh
  // write one into the app. The call after that names the app in a header and has to be answered
  // under the app's token.
  const { request } = (await mine.send('POST', '/apps/pump/data-key/requests', asked('fan-a'))).body;
  await decide(`/app-key-requests/${request.id}/approve`);
  assert.equal((await mine.send('POST', '/apps/pump/data-key/refresh')).body.data.written, true);
  assert.equal((await mine.get('/data/v1/me', { 'x-davudov-app': 'pump' })).headers.get('x-davudov-auth'), 'app-token');

  // This submission meets the crash. The same version is sent again after the restart and must be
  // accepted, so the failed attempt may leave nothing in its way.
  assert.notEqual((await submit()).status, 200);
  await market.restart();
  const sent = await submit();
  assert.deepEqual([sent.status, sent.body.data?.status], [200, 'review'], JSON.stringify(sent.body));
  await decide('/review', { appId: 'fan-a', version: '0.0.1', decision: 'approve' });
  assert.equal((await mine.get('/apps/updates')).body.data.apps[0].updateAvailable, false);

  const copy = path.join(theirs.workspace, 'apps/pump');
  // Copied before the page is changed; a later copy would already hold 0.0.2's page.
  fs.cpSync(path.join(mine.workspace, 'apps/pump'), copy, { recursive: true });
  fs.writeFileSync(path.join(mine.workspace, 'apps/pump/index.html'), '<h1>0.0.2</h1>');
  assert.equal((await adopt('0.0.2')).status, 200);
  assert.equal((await submit()).status, 200);
  await decide('/review', { appId: 'fan-a', version: '0.0.2', decision: 'approve' });

  const upgrade = async () => {
    const { reason, toVersion } = (await theirs.send('POST', '/apps/pump/upgrade', {})).body.data;
    // A failure gives its reason and a success the version reached, so one string tells the
    // outcome.
    return reason ?? toVersion;
  };
  const before = fs.readFileSync(path.join(copy, 'index.html'), 'utf8');
  assert.equal(await upgrade(), 'download_http_401');
  await signIn(theirs, wang);
  await users.setGrants(market.dataRoot, wang.userId, { appIds: ['fan-a'] });
  const stored = path.join(market.dataRoot, 'artifacts/fan-a/0.0.2.vapp');
  const bytes = fs.readFileSync(stored);
  // Flips the lowest bit of one byte, so the length stays and only a check of the content can
  // notice. `with` makes a copy, which leaves `bytes` intact for the repair below.
  fs.writeFileSync(stored, bytes.with(99, bytes[99]! ^ 1));
  assert.equal(await upgrade(), 'signature_invalid');
  assert.equal(fs.readFileSync(path.join(copy, 'index.html'), 'utf8'), before);
  fs.writeFileSync(stored, bytes);
  assert.equal(await upgrade(), '0.0.2');
  assert.equal(fs.readFileSync(path.join(copy, 'index.html'), 'utf8'), '<h1>0.0.2</h1>');

  await mine.send('POST', '/auth/logout');
  const me = () => said(market.get(`${API}/users/me`, { 'x-davudov-token': li.token }));
  // The session may end at the market a little after the logout has answered, so this is polled.
  await until('the end of the session', async () => (await me()).startsWith('401'));
  assert.equal(await said(mine.get('/env/my-envs')), '401 login_required');
  await signIn(mine, wang);
  await adopt('0.0.3');
  // Same gateway and same folder, but another person: the app's id belongs to the one who
  // published it first.
  assert.equal((await submit()).body.reason, 'app_id_taken');
});
