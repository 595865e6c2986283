/*
 * Drives the catalogue through one engine double, step after step: slow counting, a forced
 * rebuild, stale counts, refusals, silence and an empty reply. The steps depend on their order,
 * since the catalogue, the running build and the point cache outlive each call. What callers get
 * is checked together with how many requests reached the engine.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { readJson } from '#common';
import { startEngine } from '#tests/doubles/engine';
import { setEnv, tempDir, until } from '#tests/support';
import { lastRealError, realCatalog } from './catalog-real.ts';
import { engineTree } from './engine-tree.fixture.ts';
import type { PointsCache } from './points-cache.ts';

test('the catalogue asks the engine gently, answers in time, and says when it knows nothing', async (t) => {
  // 30 and 10 devices with 8 points each make the 320 points expected below.
  const engine = await startEngine(t, { projects: engineTree({ STA: { BAS: 30 }, STB: { FAS: 10 } }), complete: true });
  const folder = tempDir(t);
  const cacheFile = path.join(folder, 'points.json');
  setEnv(t, { ENGINE_BASE: engine.url, DAVUDOV_INSTALL_DIR: folder, CATALOG_POINTS_FILE: cacheFile });
  const asked = (ending: string) => engine.requests.filter((request) => request.path.endsWith(ending)).length;
  const points = (catalog: Awaited<ReturnType<typeof realCatalog>>) => {
    const { assets, pointsFailed, pointsCached, pointsPartial } = catalog.summary.catalog;
    return [assets, pointsFailed, pointsCached, pointsPartial];
  };

  // While the points are being counted, whoever can't wait gets what is known.
  let [running, most] = [0, 0];
  const gate = Promise.withResolvers<void>();
  engine.interfere = async ({ path: operation }) => {
    if (!operation.endsWith('/engine/properties')) return;
    most = Math.max(most, ++running);
    // Once more than 20 property requests are on record the rest wait here, so all four workers
    // end up held and the build can't finish before `gate` opens.
    if (asked('/engine/properties') > 20) await gate.promise;
    running--;
  };
  const patient = [realCatalog(), realCatalog()];
  await until('some devices are slow', () => running === 4);
  // A limit of 0 ms joins the running build but doesn't wait for it, so it gets the counts made so
  // far.
  const early = points(await realCatalog(false, 0));
  assert.ok(Number(early[0]) > 0 && Number(early[0]) < 320 && early[1] === 0 && early[3], String(early));
  // Both are forced while a build is running, so they share the one that follows it. They must be
  // called before the gate opens.
  const reloaded = [realCatalog(true), realCatalog(true)];
  gate.resolve();
  const [first, second] = await Promise.all(patient);
  assert.deepEqual([points(first!), first === second, most], [[320, 0, 0, false], true, 4]);
  const [third, fourth] = await Promise.all(reloaded);
  assert.deepEqual([points(third!), third === fourth, third !== first], [[320, 0, 40, false], true, true]);
  assert.equal(await realCatalog(), third);
  // Two builds read the catalogue twice, but the second took its 40 counts from the cache, so each
  // device was asked once.
  assert.deepEqual([asked('/engine/catalog'), asked('/engine/properties')], [2, 40]);
  assert.equal(Object.keys(readJson<PointsCache>(cacheFile, { version: 0, devices: {} }).devices).length, 40);

  // Past its time a count still serves for a device that doesn't answer.
  setEnv(t, { CATALOG_POINTS_TTL_HOURS: '0', REAL_PROPS_RETRIES: '1' });
  // With a lifetime of 0 hours the counts are stale and each device is asked again. The 10 devices
  // of `FAS` fail and keep their old 8 points each, so the sum stays 320.
  engine.interfere = ({ path: operation, body }) =>
    operation.endsWith('/engine/properties') && body.systemCode === 'FAS' ? 500 : undefined;
  assert.deepEqual(points(await realCatalog(true)), [320, 10, 0, true]);

  for (const [answer, message] of [
    [503, 'engine /engine/catalog HTTP 503'],
    [
      { errorCode: 1006, errorMessage: 'engine_not_primary' },
      'engine /engine/catalog errorCode=1006 engine_not_primary',
    ],
  ] as const) {
    engine.interfere = () => answer;
    await assert.rejects(realCatalog(true), { message });
  }
  const silence = Promise.withResolvers<void>();
  engine.interfere = () => silence.promise;
  // The engine hasn't named a device within the 50 ms, so there is nothing partial to serve and
  // the call fails.
  await assert.rejects(realCatalog(true, 50), /unreachable: timeout/);
  silence.resolve();
  engine.interfere = () => ({ errorCode: 0, projects: [] });
  // The build that ran out of time is still going. This call waits for it to end and then starts
  // its own, which meets the empty list.
  const empty = await realCatalog(true);
  assert.deepEqual([empty.summary.note, empty.summary.available], ['engine_returned_empty', true]);
  assert.equal(lastRealError(), null);
});
