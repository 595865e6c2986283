/*
 * Runs the market together with simulated production environments and checks that reconciling
 * moves the online version as production moves. Both tests deploy or release through the services'
 * own addresses, trigger a reconcile, then read the release back over HTTP.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { admin } from '#tests/market/market';
import { startProduction } from '#tests/market/production';
import { mutateCatalog } from '../../catalog.ts';

test('the online version follows what really runs in production', async (t) => {
  const { market, environments, publish, produce } = await startProduction(t, { simulated: true });
  for (const version of ['0.9.0', '1.0.0']) await publish(version);
  const vm = await produce('东');
  const deploy = (version: string) => environments.ask('POST', `/env/vms/${vm}/deploy`, { appId: 'pump', version });
  const follow = async () => {
    await market.send('POST', '/market/api/v1/center/listings/reconcile', {}, admin);
    const { version, listingState } = (await market.get('/market/api/v1/apps/pump/release')).body;
    return `${version} ${listingState}`;
  };
  // Newest, published and running, 1.0.0 fails on completeness alone. Filling in the catalog below
  // is what lets it go online.
  await deploy('1.0.0');
  assert.equal(await follow(), 'null unlisted', 'nobody could read what it is');
  await mutateCatalog(market.dataRoot, (catalog) => {
    catalog.apps.pump = { tagIds: [catalog.tags[0]!.id], changelog: '新' };
  });
  assert.equal(await follow(), '1.0.0 listed');
  // Going back to 0.9.0 counts as a rollback, because production now differs from the online
  // 1.0.0.
  await deploy('0.9.0');
  assert.equal(await follow(), '0.9.0 listed');
  // With the environments unreachable there is nothing to decide by, so the last known version
  // stays.
  await environments.kill();
  assert.equal(await follow(), '0.9.0 listed');
});

test('one production environment that is behind moves nothing while another runs what is online', async (t) => {
  const { market, environments, publish, produce } = await startProduction(t, { simulated: true });
  for (const version of ['0.9.0', '1.0.0', '1.1.0']) await publish(version);
  const [east, west] = [await produce('东'), await produce('西')];
  const release = (version: string, path = '') =>
    market.send('POST', `/market/api/v1/apps/pump/release${path}`, { version, gray: true }, admin);
  const follow = async () => {
    await market.send('POST', '/market/api/v1/center/listings/reconcile', {}, admin);
    return (await market.get('/market/api/v1/apps/pump/release/status')).body;
  };
  await release('1.0.0');
  // East is stopped while 1.1.0 goes out and so keeps 1.0.0. Once started again it is a running
  // production environment that is behind, which on its own would look like a rollback.
  await environments.ask('POST', `/env/vms/${east}/stop`);
  await release('1.1.0');
  await environments.ask('POST', `/env/vms/${east}/start`); // as it was before that release
  const behind = await follow();
  // The releaser is checked too: following production clears releasedBy, so its survival shows
  // that the listing wasn't touched.
  assert.deepEqual([behind.online.version, behind.online.releasedBy, behind.driftCount], ['1.1.0', 'token', 1]);

  assert.equal((await release('1.0.0', '/rollback')).status, 200, 'as after a rollback that broke off');
  for (const [vm, expected] of [
    [east, '1.0.0'],
    [west, '0.9.0'],
  ]) {
    // After the first pass west still runs 1.0.0, so that stays online. After the second nobody
    // runs it any more, and 0.9.0 takes over.
    await environments.ask('POST', `/env/vms/${vm}/deploy`, { appId: 'pump', version: '0.9.0' });
    assert.equal((await follow()).online.version, expected);
  }
});
