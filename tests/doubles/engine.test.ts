import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fetchJson } from '#common';
import { startEngine } from './engine.ts';

test('the engine’s double keeps to the engine’s rules', async (t) => {
  const { url } = await startEngine(t);
  const cases: [string, string, string | undefined, number, object][] = [
    ['GET', '/engine/catalog', undefined, 405, { code: 405, message: 'method_not_allowed' }],
    ['POST', '/engine/catalog', '{', 400, { code: 400, message: 'invalid_json' }],
    ['POST', '/engine/catalog', '{}', 200, { code: 0, errorCode: 1001, errorMessage: 'msgId_required' }],
    ['POST', '/engine/service/call', '{"msgId":"1"}', 404, { code: 404, message: 'no_route: /engine/service/call' }],
    [
      'POST',
      '/any/prefix/engine/properties/set?x=1',
      '{"msgId":"1"}',
      200,
      { code: 0, errorCode: 0, message: 'success', accepted: 1, executed: false },
    ],
  ];
  for (const [method, path, body, status, expected] of cases) {
    const reply = await fetch(url + path, { method, body });
    assert.deepEqual([reply.status, await reply.json()], [status, expected]);
  }
});

test('on demand the double also sends what some engines leave out', async (t) => {
  const { url } = await startEngine(t, { complete: true });
  const body = { msgId: '1' };
  const pump = (await fetchJson(`${url}/engine/properties`, { body })).json.deviceProperties[0].properties[1];
  assert.deepEqual([pump.quality, pump.enumItems[1]], [{ code: 'good' }, { value: 1, name: '运行' }]);
  assert.ok((await fetchJson(`${url}/engine/device/operation/query`, { body })).json.device);
  const { json } = await fetchJson(`${url}/Collector/GetRunStatus`);
  assert.match(json.engineStatus.lastTime, /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d \d{3}$/);
});
