/*
 * Runs a gateway against an engine double and reads devices, models, values, the catalogue and
 * health through its routes. The first half has a working engine with one failing device; the
 * second replaces `interfere` to provoke errors. The last health check relies on the refusal that
 * the final case leaves in place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DeviceProperty, RealDevice } from '#contracts/catalog';
import { startEngine } from '#tests/doubles/engine';
import { startGateway } from '#tests/gateway';
import { until } from '#tests/support';
import { engineTree } from './engine-tree.fixture.ts';

test('without a data service the client’s own gateway shows the engine’s devices and the catalogue', async (t) => {
  const engine = await startEngine(t, { projects: engineTree({ STA: { BAS: 5 } }), complete: true });
  const gateway = await startGateway(t, { ENGINE_BASE: engine.url, DATA_BASE: '', REAL_PROPS_CONCURRENCY: '2' });
  const get = async (target: string) => (await gateway.get(target)).body;

  // `running` counts the property requests in progress and `most` keeps their peak, which must
  // equal the configured 2.
  let [running, most] = [0, 0];
  engine.interfere = async ({ path, body }) => {
    if (!path.endsWith('/engine/properties')) return;
    most = Math.max(most, ++running);
    // The first device answers only after a second request has overlapped with it. If devices were
    // asked one by one, this wait would not be met. Later requests pass at once, because `most`
    // never falls.
    if (body.deviceCode === 'STA-BAS-1') await until('another device is asked too', () => most > 1);
    running--;
    return body.deviceCode === 'STA-BAS-2' ? new Promise((_, refuse) => refuse(new Error('cut off'))) : undefined;
  };
  const { count, devices } = (await get('/real/devices')).data as {
    count: number;
    devices: (RealDevice & { properties: DeviceProperty[]; error?: string })[];
  };
  assert.deepEqual([count, most], [5, 2]);
  // The order of the catalogue holds although the first device answers late, and the failure of
  // the second leaves the other four with their 8 properties.
  assert.deepEqual(
    devices.map(({ deviceCode, properties, error }) => [deviceCode, properties.length, Boolean(error)]),
    [1, 2, 3, 4, 5].map((at) => [`STA-BAS-${at}`, at === 2 ? 0 : 8, at === 2]),
  );
  // Without values no device is asked, so `properties` stays empty and the field `errorCode` isn't
  // even there.
  const plain = (await get('/real/devices?props=0')).data.devices[0];
  assert.deepEqual([plain.properties, 'errorCode' in plain], [[], false]);

  const model = (await get('/real/devices/STA-BAS-1/model')).data;
  assert.deepEqual(model.summary, {
    properties: 8,
    goodQuality: 8,
    readWrite: 1,
    services: 0,
    attributes: 2,
    errorCodes: { properties: 0, attributes: 0, service: 0, operation: 0 },
  });
  assert.equal(model.operation.state.running, true);
  const values = (await get('/real/devices/STA-BAS-1/properties')).data.properties;
  assert.deepEqual([values[1].enumItems[1].name, values[1].quality], ['运行', 'good']);
  assert.equal((await get('/catalog/v1/systems')).data.rows[0].devices, 5);
  assert.deepEqual((await get('/connectors')).data.connectors, []);

  // Each case gives the path, what the engine answers, and the expected code and message. The
  // first one fails by its lower-case letters alone, since codes are compared exactly.
  const cases: [string, unknown, number, string][] = [
    ['/real/devices/sta-bas-1/model', undefined, 4404, 'device_not_found'],
    ['/real/devices', 500, 5001, 'engine_unreachable: 500'],
    // A refusal in a reply of success is no empty list.
    ['/real/devices', { errorCode: 1006, errorMessage: 'not primary' }, 5001, 'engine_refused: not primary'],
  ];
  for (const [target, answer, errorCode, message] of cases) {
    engine.interfere = () => answer;
    const reply = await get(target);
    assert.deepEqual([reply.errorCode, reply.message], [errorCode, message]);
  }
  // The engine still answers with `errorCode` 1006 here, which counts as not reachable although
  // the HTTP request succeeds.
  assert.equal((await get('/real/health')).data.reachable, false);
});
