import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve } from '#tests/support';
import { askGateway, findGateway, path } from './gateway.ts';

test('a value stays one piece of its path, and only JSON counts as an answer', async (t) => {
  const asked: string[] = [];
  const address = await serve(t, (req, res) => {
    asked.push(req.url!);
    res.end(req.url === '/page' ? '<html>' : '{"code":0,"data":{"n":1}}');
  });
  findGateway(() => `${address}/`);
  const reply = await askGateway<{ n: number }>(path`/sessions/${'../a?b#水'}/rename?limit=${40}`);
  assert.deepEqual([reply.ok, reply.data], [true, { n: 1 }]);
  assert.deepEqual(asked, ['/sessions/..%2Fa%3Fb%23%E6%B0%B4/rename?limit=40']);
  assert.equal((await askGateway('/page')).ok, false);
});
