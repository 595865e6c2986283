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
  await deploy('1.0.0');
  assert.equal(await follow(), 'null unlisted', 'nobody could read what it is');
  await mutateCatalog(market.dataRoot, (catalog) => {
    catalog.apps.pump = { tagIds: [catalog.tags[0]!.id], changelog: '新' };
  });
  assert.equal(await follow(), '1.0.0 listed');
  await deploy('0.9.0');
  assert.equal(await follow(), '0.9.0 listed');
  await environments.kill();
  assert.equal(await follow(), '0.9.0 listed');
});
