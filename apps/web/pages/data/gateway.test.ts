/*
 * Runs the gateway client against a local HTTP server, which notes method, address and body of
 * each request, and compares these with what was expected.
 */
import assert from 'node:assert/strict';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { call } from '#contracts/call';
import { serve } from '#tests/support';
import { askGateway, findGateway, path } from './gateway.ts';

test('a value stays one piece of its path, and only JSON counts as an answer', async (t) => {
  const asked: string[] = [];
  const address = await serve(t, async (req, res) => {
    asked.push(`${req.method} ${req.url} ${await text(req)}`.trim());
    res.end(req.url === '/page' ? '<html>' : '{"code":0,"data":{"n":1}}');
  });
  // The slash at the end is deliberate: `gateway()` has to take it off, or the noted paths would
  // begin with two.
  findGateway(() => `${address}/`);
  const id = '../a?b#水';
  const rename = call<{ title: string }, { n: number }>('POST', '/sessions/:id/rename');
  const list = call<{ limit?: number; q?: string; from?: number }>('GET', '/sessions');
  const reply = await askGateway(rename, { id }, { title: '泵' });
  assert.deepEqual([reply.ok, reply.data], [true, { n: 1 }]);
  // Neither the undefined `from` here nor the empty `q` below may show up in the query.
  await askGateway(list, {}, { limit: 40, q: 'a&b', from: undefined });
  await askGateway(list, {}, { q: '' });
  await askGateway(call('DELETE', '/sessions/:id'), { id: 7 });
  await askGateway(path`/sessions/${id}/export?limit=${40}`);
  assert.deepEqual(asked, [
    'POST /sessions/..%2Fa%3Fb%23%E6%B0%B4/rename {"title":"泵"}',
    'GET /sessions?limit=40&q=a%26b',
    'GET /sessions',
    'DELETE /sessions/7',
    'GET /sessions/..%2Fa%3Fb%23%E6%B0%B4/export?limit=40',
  ]);
  // The answer `<html>` comes with status 200, so only its unreadable body can make `ok` false.
  assert.equal((await askGateway('/page')).ok, false);
});
