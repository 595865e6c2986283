import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fetchJson } from '#common';

test('a key that cannot be sent in a header is not repeated in the error', async () => {
  const reply = await fetchJson('http://127.0.0.1:9/', { headers: { 'x-key': 'secret\nkey' } });
  assert.deepEqual([reply.ok, reply.status, reply.error], [false, 0, 'invalid_header']);
});
