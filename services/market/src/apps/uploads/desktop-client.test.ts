/*
 * Follows one app through its life on the market: adopted by a user's client, submitted, refused a
 * second time, claimed in vain by another developer and finally removed. The steps share one
 * market and build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { clientOf, developer } from '#tests/market/people';
import { packed, startSigningMarket } from '#tests/market/uploads';
import { writeApp } from '../../../../mock/src/apps/apps.fixture.ts';
import { readMeta } from '../../store.ts';

test('a desktop client publishes the apps of its user', async (t) => {
  const market = await startSigningMarket(t, { coSign: true });
  const [li, wang] = [await developer(market, 'li@example.com'), await developer(market, 'wang@example.com')];
  const gateway = await clientOf(t, market, li);
  writeApp(gateway, 'pump', { 'app.json': { name: '水泵' }, 'index.html': '<h1>水泵</h1>' });
  // Pairs the status code with the most telling part of the answer: a refusal's reason, else the
  // version's status, else the list of removed versions.
  const ask = async (method: string, place: string, body: object = {}) => {
    const reply = await gateway.send(method, `/apps/pump/${place}`, body);
    return [reply.status, reply.body.reason ?? reply.body.data?.status ?? reply.body.data?.versions];
  };
  await gateway.send('POST', '/apps/pump/adopt', { appId: 'pump-a', version: '0.0.1' });

  // the market took it, but its answer never arrived
  await market.put('pump-a/0.0.1', packed('pump-a', '0.0.1'), { cookie: li.cookie });
  // The client must cope with finding its version already stored, and carry on to the submission.
  assert.deepEqual(await ask('POST', 'submit', { note: '第一次发布' }), [200, 'review']);
  const meta = await readMeta(market.dataRoot, 'pump-a', '0.0.1');
  assert.deepEqual([meta?.ownerId, meta?.signedBy, meta?.status], [li.id, 'market', 'review']);
  const sent = fs.readFileSync(path.join(gateway.workspace, 'dist/pump-a-0.0.1.vapp'));
  // The stored package is, byte for byte, the one in the client's own `dist` folder.
  assert.ok(fs.readFileSync(path.join(market.dataRoot, 'artifacts/pump-a/0.0.1.vapp')).equals(sent));
  assert.deepEqual(await ask('POST', 'submit', { note: '第一次发布' }), [409, 'version_locked']);

  const other = await clientOf(t, market, wang);
  writeApp(other, 'pump', { 'app.json': { name: '水泵' }, 'index.html': '<h1>水泵</h1>' });
  const taken = await other.send('POST', '/apps/pump/adopt', { appId: 'pump-a', version: '0.0.2' });
  assert.equal(taken.status, 409, JSON.stringify(taken.body));
  // A version in review was never published, so it doesn't keep the app from being removed.
  assert.deepEqual(await ask('DELETE', 'market-record'), [200, ['0.0.1(review)']]);
  assert.equal(await readMeta(market.dataRoot, 'pump-a', '0.0.1'), null);
});
