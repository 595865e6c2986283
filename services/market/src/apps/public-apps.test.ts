/*
 * Starts a market for each test and checks over HTTP what visitors get: the list of apps, its
 * search, the page of one app and the run address. The tests publish versions, then change
 * listings or version records through the store functions or in the files themselves, and ask
 * again. Each request has to show the change although the list keeps finished text per app. Within
 * a test the steps build on the state left by those before.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import { API, admin, said, startMarket } from '#tests/market/market';
import { publish, store } from '#tests/market/versions';
import { fileOf, setListing } from '../listings.ts';
import { metaPath, updateMeta } from '../store.ts';

test('everybody sees the apps, each with the version that is online', async (t) => {
  const market = await startMarket(t, { MARKET_DELIVERY_BASE: 'https://apps.example/' });
  const named = (name: string, description = '') => ({ manifest: { name, description } });
  // Quotes and a line break have to survive the way a row is made: serialized first, then indented
  // by replacing real line breaks. The one inside the description is already escaped by then, so
  // it stays as it is.
  await publish(market, { appId: 'pump-a', ...named('Pump "@"', '三号\n泵房'), uploadedAt: '2027-01-03' });
  await publish(market, {
    appId: 'pump-a',
    version: '1.1.0',
    ...named('Pump "@"', '三号\n泵房'),
    uploadedAt: '2027-01-03',
  });
  await publish(market, { appId: 'valve', ...named('阀门'), uploadedAt: '2027-01-02' });
  const program = { type: 'cs', artifactFormat: 'raw', artifactExt: '.exe' } as const;
  const manifest = { type: 'cs', name: '客户端' };
  // The two dates differ, so the expected `publishedAt` of 2026-01-01 shows that the upload date
  // isn't used for it.
  await store(
    market,
    { appId: 'client', ...program, manifest, uploadedAt: '2027-01-01', publishedAt: '2026-01-01' },
    Buffer.from('MZ'),
  );
  // Points at the older of two published versions, so the list has to follow the listing and not
  // the highest number.
  await setListing(market.dataRoot, 'pump-a', { currentVersion: '1.0.0', state: 'listed' });
  // The suspended state outweighs the version named beside it: the row stays in the list with null
  // as its online version.
  await setListing(market.dataRoot, 'valve', { currentVersion: '1.0.0', state: 'suspended' });

  const list = async (query = '') => (await market.get(`${API}/apps${query}`)).body;
  const all = await list();
  // Taking out these two leaves the other keys, whose order is compared as well. The time differs
  // with each request, so it is only checked to be a date.
  const { apps, generatedAt, ...more } = all;
  assert.deepEqual(Object.keys(more), ['environmentId', 'featuredAppIds', 'announcement', 'categories', 'tags']);
  assert.ok(Date.parse(generatedAt));
  assert.deepEqual(
    apps.map((app: Record<string, unknown>) => [app.appId, app.publishedVersion, app.publishedAt]),
    [
      ['pump-a', '1.0.0', '2027-01-03'],
      ['valve', null, '2027-01-02'],
      ['client', '1.0.0', '2026-01-01'],
    ],
  );
  const [pump, , client] = apps;
  assert.deepEqual([pump.name, pump.versions.length, pump.category.id], ['Pump "@"', 2, 'other']);
  assert.deepEqual([pump.action, pump.runPath], ['run', 'https://apps.example/market/run/pump-a/']);
  assert.deepEqual([client.download.filename, client.download.label], ['client-1.0.0.exe', '下载 Windows 版']);

  // The search is trimmed and lowered, so " PUMP " finds pump-a. A lone space becomes the empty
  // text, which every app contains. 三号 stands only in the description.
  for (const [query, found] of [
    ['?q=%20PUMP%20', ['pump-a']],
    ['?q=三号', ['pump-a']],
    ['?q=%20', ['pump-a', 'valve', 'client']],
    ['?q=none', []],
  ] as const) {
    assert.deepEqual(
      (await list(query)).apps.map(({ appId }: { appId: string }) => appId),
      found,
      query,
    );
  }

  const detail = (await market.get(`${API}/apps/pump-a`)).body;
  // The list replaces the app's own `publishedVersion` by the listed 1.0.0; the single app keeps
  // its own, 1.1.0.
  assert.deepEqual([detail.publishedVersion, detail.ok], ['1.1.0', undefined]);
  assert.deepEqual(detail.versions[0].manifest, { name: 'Pump "@"', description: '三号\n泵房' });
  // Only the single app carries manifests. Setting the key on both sides keeps the strict
  // comparison from failing over a key that one side lacks.
  assert.deepEqual({ ...detail.versions[0], manifest: undefined }, { ...pump.versions[0], manifest: undefined });
  const unknown = await market.get(`${API}/apps/none`);
  assert.deepEqual([unknown.status, unknown.body.error], [404, 'app_not_found']);
});

test('an app whose only version has to go is suspended by hand, and stays away until a release', async (t) => {
  const market = await startMarket(t);
  await publish(market, { publishedAt: '2026-01-01' });
  // Pairs the listed version with the status of the run address, so both have to agree after each
  // step.
  const seen = async () => {
    const { apps } = (await market.get(`${API}/apps`)).body;
    return [apps[0].publishedVersion, (await market.get('/market/run/pump-a/')).status];
  };
  const takeOffline = () => market.send('POST', `${API}/offline`, { appId: 'pump-a', version: '1.0.0' }, admin);
  assert.deepEqual(await seen(), ['1.0.0', 200]);
  assert.equal(await said(takeOffline()), '409 release_pinned');
  // The online version is pinned and can't go offline. Clearing it in the ledger file removes the
  // pin, and the same request then succeeds.
  const ledger = JSON.parse(fs.readFileSync(fileOf(market.dataRoot), 'utf8'));
  Object.assign(ledger['pump-a'], { currentVersion: null, state: 'suspended' });
  fs.writeFileSync(fileOf(market.dataRoot), JSON.stringify(ledger));
  assert.equal((await takeOffline()).status, 200);
  assert.deepEqual(await seen(), [null, 410]);
  // After a restart nothing is left in memory, so the suspension has to come from the files.
  await market.restart();
  assert.deepEqual(await seen(), [null, 410]);

  await publish(market, { version: '1.1.0' });
  const release = { version: '1.1.0', deploy: false };
  assert.equal((await market.send('POST', `${API}/apps/pump-a/release`, release, admin)).status, 200);
  assert.deepEqual(await seen(), ['1.1.0', 200]);
});

test('what changes is seen at once, whoever changes it', async (t) => {
  const market = await startMarket(t);
  // Once no app is left, `?.` ends the whole chain with undefined, which the last assertion
  // expects.
  const downloads = async () => (await market.get(`${API}/apps`)).body.apps[0]?.versions[0].downloads;
  await publish(market);
  // From the second round on, a text kept from the round before would show the old count.
  for (const count of [1, 2, 3]) {
    await updateMeta(market.dataRoot, 'pump-a', '1.0.0', { downloads: count });
    assert.equal(await downloads(), count);
  }
  const file = metaPath(market.dataRoot, 'pump-a', '1.0.0');
  // Goes around `updateMeta`, and 3 to 4 leaves the file as long as it was, so its size doesn't
  // betray the change.
  fs.writeFileSync(file, fs.readFileSync(file, 'utf8').replace('"downloads": 3', '"downloads": 4'));
  assert.equal((await market.get(`${API}/apps/pump-a`)).body.versions[0].downloads, 4);
  assert.equal(await downloads(), 4);
  fs.rmSync(file);
  assert.equal(await downloads(), undefined);
});
