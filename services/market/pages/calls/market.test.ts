/*
 * Checks against a local HTTP server what `askMarket` returns and how `whyNot` words a failure.
 * `askInOwnWay` changes state that all calls of the module share, so the order counts: the sender
 * for the test server is set before the first call and replaced at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { marketHealth } from '#contracts/market-apps';
import { issueCode } from '#contracts/market-people';
import { request } from '#kit';
import { serve } from '#tests/support';
import { askInOwnWay, askMarket, whyNot } from './market.ts';

test('the market’s whole reply is the data, and every failure says why', async (t) => {
  // Read anew at each request, so an assignment decides the next reply.
  let answer: [status: number, body: string] = [200, ''];
  const base = await serve(t, (_req, res) => res.writeHead(answer[0]).end(answer[1]));
  askInOwnWay({ send: (address, options) => request(base + address, options) });
  answer = [200, '{"ok":true,"code":"x7","expiresIn":120}']; // elsewhere a code that isn't 0 means a refusal
  assert.equal((await askMarket(issueCode)).data?.code, 'x7');

  const failures: [status: number, body: string, text: string][] = [
    [409, '{"error":"email_taken","message":"邮箱已注册"}', '邮箱已注册'],
    [409, '{"error":"email_taken"}', 'email_taken'],
    [502, '<html>', '注册失败（HTTP 502）'],
    [200, '<html>', '注册失败（HTTP 200）'], // another server listens there
  ];
  for (const [status, body, text] of failures) {
    answer = [status, body];
    const reply = await askMarket(marketHealth);
    assert.deepEqual([reply.ok, reply.data, whyNot(reply, '注册失败')], [false, undefined, text]);
  }
  // Only `send` is replaced; `noAnswer` keeps its default, whose sentence is expected here.
  askInOwnWay({ send: () => request('http://127.0.0.1:1/') });
  assert.equal(whyNot(await askMarket(marketHealth)), '应用市场没有应答，请稍后再试');
});
