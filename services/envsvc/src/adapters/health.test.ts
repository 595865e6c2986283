/*
 * Requires `comesUp` to outlast refused connections: the server starts to listen only from inside
 * the 200th call of `hasEnded`, so the 199 calls before it must not end the wait.
 */
import assert from 'node:assert/strict';
import http from 'node:http';
import { test } from 'node:test';
import { freePort } from '#tests/support';
import { comesUp } from './health.ts';

test('a back end may take no connections for long before it comes up', async (t) => {
  const port = await freePort();
  const app = http.createServer((_, res) => res.end('{}'));
  t.after(() => app.close());
  let refusals = 0;
  const hasEnded = () => {
    if (++refusals === 200) app.listen(port, '127.0.0.1');
    return false;
  };
  assert.equal(await comesUp(port, { limitMs: 60_000, timeoutMs: 800, pauseMs: 0, hasEnded }), true);
  assert.ok(refusals >= 200);
});
