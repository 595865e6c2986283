/*
 * Follows one app from a folder through the command-line tools, review and release to three
 * running environments and a gateway's workspace, then back to the earlier version. `publish` runs
 * once for each version and returns when the review environment is cleaned up. The page's whole
 * text is its version, so fetching a page tells what a station runs. The stations get 1.1.0 from
 * the release calls, not from its publication.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { PublicVm } from '#contracts/environments';
import { startGateway } from '#tests/gateway';
import { until } from '#tests/support';
import { toolIn } from '../../services/market/tools/tools.fixture.ts';
import { API, admin } from '../market/market.ts';
import { manifest } from '../market/reviews.ts';
import { startJourney, write } from './journey.ts';

test('an app comes from its folder to three stations and a desktop, and back again', async (t) => {
  const { market, environments, keyId, submit, review, stored, folder, client } = await startJourney(t);
  const tool = toolIn(folder);
  // An administrator's call that has to succeed; a refusal shows its body in the failed assertion.
  const change = async (place: string, body: object) => {
    const reply = await market.send('POST', API + place, body, admin);
    assert.equal(reply.status, 200, JSON.stringify(reply.body));
    return reply.body;
  };
  const pageOf = async ({ port }: PublicVm) => (await fetch(`http://127.0.0.1:${port}/index.html`)).text();

  async function publish(version: string): Promise<void> {
    const about = { ...manifest, appId: 'pump-a', version, entry: 'index.html', dataKeyId: keyId };
    write(folder, { 'app/manifest.json': about, 'app/index.html': version });
    await tool('market-pack', '--dir app --out pump.vapp --key keys/private.pem');
    const sent = await tool('market-publish', `--file pump.vapp --url ${market.url}`, { MARKET_TOKEN: 'market-token' });
    assert.match(sent.stdout, /\n201 Created\n/);
    assert.equal((await submit(version)).body.status, 'review');
    // The record may not name its environment yet when the submission answers, so it is polled.
    const { envId } = await until('the review environment', async () => (await stored(version))?.reviewEnv);
    assert.equal(await pageOf((await environments.ask('GET', `/env/vms/${envId}`)).body.data), version);
    assert.equal((await review('approve', { version })).body.status, 'published');
    await until('the end of that environment', async () => (await stored(version))?.reviewEnv?.cleanedAt);
  }

  await publish('1.0.0');
  const stations: PublicVm[] = [];
  for (const name of ['东', '西', '北']) {
    const { id } = await environments.create({ name, appId: 'pump-a', envType: 'prod', confirmProd: true });
    // The answer to the start is kept, for its port is the one that `pageOf` asks.
    stations.push((await environments.ask('POST', `/env/vms/${id}/start`)).body.data);
  }
  // Uses the ports noted at the start, so a station has to answer at the same port after each
  // release.
  const running = () => Promise.all(stations.map(pageOf));
  assert.equal((await change('/apps/pump-a/release', { version: '1.0.0', gray: true })).mode, 'gray');
  assert.deepEqual(await running(), ['1.0.0', '1.0.0', '1.0.0']);

  await publish('1.1.0');
  const gateway = await startGateway(t, client);
  const app = path.join(gateway.workspace, 'apps/pump');
  // Written by hand as 1.0.0, so that the upgrade has a step to take and the rollback something to
  // return to.
  write(app, { 'app.json': { appId: 'pump-a', version: '1.0.0' }, 'index.html': '1.0.0' });
  const desktop = async (step: string) => {
    const { body } = await gateway.send('POST', `/apps/pump/${step}`, {});
    assert.equal(body.data.ok, true, JSON.stringify(body));
    return fs.readFileSync(path.join(app, 'index.html'), 'utf8');
  };
  assert.equal(await desktop('upgrade'), '1.1.0');
  assert.equal(await desktop('rollback'), '1.0.0');

  // Three stations are more than one batch of two holds: a release that ended after its first
  // batch would leave a 1.0.0 in the list.
  await change('/apps/pump-a/release', { version: '1.1.0', gray: true, batchSize: 2 });
  assert.deepEqual(await running(), ['1.1.0', '1.1.0', '1.1.0']);
  await change('/apps/pump-a/release/rollback', { version: '1.0.0' });
  assert.deepEqual(await running(), ['1.0.0', '1.0.0', '1.0.0']);
  // The withdrawn version answers 410, while the market's own page of the app shows 1.0.0, which
  // is still published.
  await change('/offline', { appId: 'pump-a', version: '1.1.0' });
  assert.equal((await market.get('/market/dl/pump-a/1.1.0')).status, 410);
  assert.equal((await market.get('/market/run/pump-a/')).body, '1.0.0');
});
