/*
 * Brings versions of one app from a gateway's workspace into review, personal and production
 * environments. Each version's back end answers with its own number, so `answers` tells what runs
 * where. 0.0.1 shows the life of a review environment, 0.0.2 is held up while it starts, and 0.0.3
 * exits at once, so that deploying and releasing it must fail. `vms` and `answers` cover the whole
 * service, so environments of one part have to be gone before the next part counts them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicVm } from '#contracts/environments';
import { startGateway } from '#tests/gateway';
import { until } from '#tests/support';
import { API, admin, said } from '../market/market.ts';
import { developer, signIn, slowApp } from '../market/people.ts';
import { manifest } from '../market/reviews.ts';
import { startJourney, write } from './journey.ts';

test('a developer’s app reaches its environments from the client, and a broken version changes none', async (t) => {
  const { market, environments, keyId, review, stored, client } = await startJourney(t);
  const gateway = await startGateway(t, client);
  signIn(gateway, (await developer(market, 'dev@example.com')).token);
  const vms = async (): Promise<PublicVm[]> => (await environments.ask('GET', '/env/vms')).body.data.vms;
  const answers = async () =>
    Promise.all((await vms()).map(async ({ port }) => (await fetch(`http://127.0.0.1:${port}/`)).text()));

  /** Adopts a version whose back end runs `code` first, and submits it. */
  async function submit(version: string, code = '') {
    // `code` runs before the server exists: with `process.exit(1)` the port is never opened.
    const back = `
      import fs from 'node:fs';
      import http from 'node:http';
      ${code}
      http.createServer((req, res) => res.end('${version}')).listen(process.env.PORT, process.env.HOST);`;
    const about = { ...manifest, dataKeyId: keyId };
    write(`${gateway.workspace}/apps/pump`, { 'app.json': about, 'index.html': version, 'index.mjs': back });
    await gateway.send('POST', '/apps/pump/adopt', { appId: 'pump-a', version });
    return gateway.send('POST', '/apps/pump/submit', { note: '换了后台' });
  }
  async function approve(version: string): Promise<void> {
    const { status, body } = await review('approve', { version });
    assert.equal(status, 200, JSON.stringify(body));
    await until('the end of its review', async () => (await stored(version))?.reviewEnv?.cleanedAt);
  }

  const { status, body } = await submit('0.0.1');
  assert.deepEqual([status, body.data?.status], [200, 'review'], JSON.stringify(body));
  await until('the review environment', async () => (await stored('0.0.1'))?.reviewEnv?.ok);
  assert.deepEqual(await answers(), ['0.0.1']);
  await approve('0.0.1');
  assert.deepEqual(await vms(), []);

  const slow = await slowApp(t);
  await submit('0.0.2', slow.code);
  // Waits until the code of 0.0.2 has begun, so that the approval below meets a review that is
  // still starting.
  await slow.begun();
  const wish = { name: '联调', appId: 'pump-a', reason: '试一下新版本' };
  const { request } = (await gateway.send('POST', '/env/my-env-requests', wish)).body;
  // Not awaited yet: the answer may have to wait for the slow app, and then `slow.go()` would
  // never be reached.
  const approval = market.send('POST', `${API}/env-requests/${request.id}/approve`, {}, admin);
  slow.go();
  const { envId } = (await approval).body.request;
  await approve('0.0.2');
  // The end of the review takes away its own environment and must leave the one that was approved
  // meanwhile.
  assert.deepEqual(
    (await vms()).map(({ id }) => id),
    [envId],
  );

  const deploy = (version: string) => said(gateway.send('POST', `/env/my-envs/${envId}/deploy`, { version }));
  assert.equal(await deploy('0.0.2'), '200');
  assert.deepEqual(await answers(), ['0.0.2']);
  await submit('0.0.3', 'process.exit(1);');
  assert.equal(await deploy('0.0.3'), '500 deploy_failed');
  // Approved although it can't run, so that the release below fails because of the app and not for
  // want of an approval.
  await approve('0.0.3');
  // Leaves only the two production environments for the lists below.
  await environments.ask('DELETE', `/env/vms/${envId}`);

  for (const name of ['东', '西']) {
    const { id } = await environments.create({ name, appId: 'pump-a', envType: 'prod', confirmProd: true });
    await environments.ask('POST', `/env/vms/${id}/start`);
  }
  const release = (version: string) =>
    market.send('POST', `${API}/apps/pump-a/release`, { version, gray: true }, admin);
  assert.equal((await release('0.0.2')).status, 200);
  const broken = await release('0.0.3');
  // The plan fails at the first environment, and both go on answering 0.0.2, which is also still
  // the release that the market names.
  assert.deepEqual([broken.body.error, broken.body.failedVmId], ['plan_failed', (await vms())[0]!.id]);
  assert.deepEqual(await answers(), ['0.0.2', '0.0.2']);
  assert.equal((await market.get(`${API}/apps/pump-a/release`)).body.version, '0.0.2');

  // The service now expects a token that its callers don't have. The developer must see an
  // unreachable service and not a 401, which would look like the end of a session that still
  // holds.
  await environments.restart({ ENV_TOKEN: 'another' });
  assert.equal(await said(gateway.get('/env/my-envs')), '502 env_unreachable');
  assert.equal((await gateway.get('/apps/market/session')).body.data.loggedIn, true);
});
