import assert from 'node:assert/strict';
import { test } from 'node:test';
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
