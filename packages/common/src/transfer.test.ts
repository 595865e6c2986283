/*
 * Drives `transfer` against small local servers. The first test shows that the silence limit
 * bounds each pause and not the whole exchange; the second walks through the ways a request can
 * fail and checks that each comes back as a result instead of a throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { transfer } from '#common';
import { freePort, serve } from '#tests/support';

test('a large file may take any time, as long as something moves', async (t) => {
  const silenceMs = 10_000;
  const sent = Buffer.alloc(16 << 20, 'x');
  const url = await serve(t, async (req, res) => {
    let received = 0;
    for await (const piece of req) {
      received += piece.length;
      // True when this piece crosses a 1 MiB boundary. 16 MiB thus give about 16 pauses of 833 ms,
      // some 13 s together: longer than the 10 s limit, though no single pause comes near it.
      if (received % (1 << 20) < piece.length) await wait(silenceMs / 12);
    }
    res.setHeader('set-cookie', ['a=1', 'b=2']);
    for (const part of ['{"received":', String(received), '}']) {
      res.write(part);
      await wait(silenceMs / 12);
    }
    res.end();
  });
  const began = Date.now();
  const reply = await transfer(url, { method: 'PUT', body: sent, silenceMs });
  assert.deepEqual([reply.ok, reply.json, reply.error], [true, { received: sent.length }, '']);
  assert.deepEqual(reply.headers.getSetCookie(), ['a=1', 'b=2']);
  assert.ok(Date.now() - began > silenceMs);
});

test('silence, a cut line and a reply that is too large are told as faults', async (t) => {
  const silenceMs = 60_000;
  const url = await serve(t, ({ url }, res) => {
    if (url === '/silent') return;
    res.writeHead(url === '/refused' ? 409 : 200, { 'content-length': 9 });
    if (url === '/cut') res.write('half', () => res.destroy());
    else if (url === '/stuck') res.write('half');
    else res.end('{"a":"b"}');
  });
  const ask = async (path: string, silenceMs = 60_000) => {
    const { ok, status, error, text } = await transfer(url + path, { silenceMs, maxBytes: 9 });
    return [ok, status, error, text];
  };
  assert.deepEqual(await ask('/silent', 300), [false, 0, 'timeout', '']);
  // The status survives because the headers came before the line went quiet; the four bytes of the
  // body are dropped.
  assert.deepEqual(await ask('/stuck', 10_000), [false, 200, 'timeout', '']);
  assert.deepEqual(await ask('/cut'), [false, 200, 'ECONNRESET', '']);
  // A refusal is an answer, so `error` stays empty. The nine bytes just fit `maxBytes`.
  assert.deepEqual(await ask('/refused'), [false, 409, '', '{"a":"b"}']);
  const large = await transfer(`${url}/whole`, { silenceMs, maxBytes: 8 });
  assert.deepEqual([large.ok, large.error], [false, 'too_large']);
  const nobody = await transfer(`http://127.0.0.1:${await freePort()}`, { body: { a: 1 }, silenceMs });
  assert.equal(nobody.error, 'ECONNREFUSED');
  assert.equal((await transfer('/market', { silenceMs })).error, 'ERR_INVALID_URL');
});
