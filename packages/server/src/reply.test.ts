/*
 * Lets a client abort its request from inside the handler, opens the event stream only after the
 * response has emitted `close`, and expects `closed` to settle regardless.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openEventStream } from '#server';
import { serve } from '#tests/support';

test('a stream whose reader left before it was opened is over', async (t) => {
  const leaving = new AbortController();
  const over = Promise.withResolvers<void>();
  const url = await serve(t, (_, res) => {
    res.on('close', () => setImmediate(() => openEventStream(res).closed.then(over.resolve)));
    leaving.abort();
  });
  await assert.rejects(fetch(url, { signal: leaving.signal }));
  await over.promise;
});
