/*
 * Checks the waiting helpers with a server that opens late and with counted attempts. Pauses of 0
 * keep the tests quick while the number of questions still matters.
 */
import assert from 'node:assert/strict';
import http from 'node:http';
import { test } from 'node:test';
import { freePort } from '#tests/support';
import { comesUp, holdsWithin, inTries } from './waiting.ts';

test('a program may take no connections for long before it comes up', async (t) => {
  const port = await freePort();
  const app = http.createServer((_, res) => res.end('{}'));
  t.after(() => app.close());
  let refusals = 0;
  const hasEnded = () => {
    // `comesUp` asks this after every fetch, so the port opens only after 200 fetches have failed.
    if (++refusals === 200) app.listen(port, '127.0.0.1');
    return false;
  };
  const patience = { limitMs: 60_000, timeoutMs: 800, pauseMs: 0 };
  assert.equal(await comesUp(`http://127.0.0.1:${port}`, { ...patience, hasEnded }), true);
  assert.ok(refusals >= 200);
  const ended = { ...patience, hasEnded: () => true };
  assert.equal(await comesUp(`http://127.0.0.1:${port}`, ended), false, 'another program answers there');
});

test('something is tried no more often than it must be, and waited for no longer', async () => {
  // In the last pair success would come at the ninth try, so the fourth, failed outcome is
  // returned.
  for (const [succeedsAt, tries] of [
    [1, 1],
    [3, 3],
    [9, 4],
  ] as const) {
    let n = 0;
    const outcome = await inTries(4, 0, async () => ({ ok: ++n === succeedsAt, n }));
    assert.deepEqual(outcome, { ok: succeedsAt === tries, n: tries });
  }
  // Even a limit of 0 allows one question.
  assert.equal(await holdsWithin(0, 0, () => true), true);
  assert.equal(await holdsWithin(0, 0, () => false), false);
});
