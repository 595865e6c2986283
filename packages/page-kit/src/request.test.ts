/*
 * Runs `request` and `readEvents` against small local servers whose replies are refused, broken,
 * late, overtaken or cut off. Both resolve with a record in each of these cases, so the tests
 * compare fields and expect no throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureText, latest, readEvents, request } from '#kit';
import { serve } from '#tests/support';

test('a reply is a record whatever went wrong', async (t) => {
  // Status 0 makes the server hold the request without ever answering.
  const answers: Record<string, [status: number, body: string]> = {
    '/ok': [200, '{"code":0,"data":{"n":1}}'],
    '/refused': [200, '{"code":4409,"message":"已经有了"}'],
    '/failed': [500, '<html>'],
    '/slow': [0, ''],
  };
  const base = await serve(t, (req, res) => {
    const [status, body] = answers[req.url!]!;
    if (status) res.writeHead(status).end(body);
  });
  // A success status isn't enough: code 4409 under HTTP 200 is a refusal. `<html>` is no JSON and
  // so gives no message, which leaves the caller's words with the status.
  const cases: [string, ok: boolean, status: number, error: string, text: string][] = [
    ['/ok', true, 200, '', ''],
    ['/refused', false, 200, '', '已经有了'],
    ['/failed', false, 500, '', '保存失败（HTTP 500）'],
    ['/slow', false, 0, 'timeout', '网关不可达，稍后再试'],
  ];
  for (const [path, ok, status, error, text] of cases) {
    const reply = await request(base + path, { timeoutMs: path === '/slow' ? 50 : 5000 });
    assert.deepEqual([reply.ok, reply.status, reply.error], [ok, status, error], path);
    if (!ok) assert.equal(failureText(reply, '保存失败'), text);
  }
  assert.equal((await request(`${base}/slow`, { timeoutMs: 50 })).message, '0.05 秒内没有应答');
  const newest = latest();
  const overtaken = request(`${base}/slow`, { signal: newest() });
  // Asking for a newer signal aborts the one before it.
  newest();
  assert.equal((await overtaken).error, 'aborted');
  assert.equal((await request('http://127.0.0.1:1/')).error, 'unreachable');
});

test('events come whole and in order, however the stream is cut', async (t) => {
  // The ping and the broken JSON are passed over. The last event lacks its closing blank line and
  // stays in the buffer, so 1 and 2 arrive and 3 doesn't.
  const text = 'data: {"n":1,"text":"水\\n泵"}\n\n: ping\n\ndata: {broken\n\ndata: {"n":2}\n\ndata: {"n":3}';
  const base = await serve(t, async (req, res) => {
    if (req.url === '/refused') return res.writeHead(409).end('{"message":"busy"}');
    res.writeHead(200, { 'content-type': 'text/event-stream' });
    // Written byte by byte, so that a cut may fall inside a three-byte character or between the
    // two newlines that end a frame.
    for (const byte of Buffer.from(text)) res.write(Buffer.from([byte]));
    if (req.url === '/cut') setTimeout(() => res.destroy(), 20);
    else if (req.url !== '/silent') res.end();
  });
  const events: unknown[] = [];
  const whole = await readEvents(`${base}/`, (event) => events.push(event));
  assert.deepEqual(events, [{ n: 1, text: '水\n泵' }, { n: 2 }]);
  assert.equal(whole.ok, true);
  assert.deepEqual(await ended('/cut'), [false, 0, 'unreachable']);
  assert.deepEqual(await ended('/silent'), [false, 0, 'timeout']);
  assert.deepEqual(await ended('/refused'), [false, 409, '']);

  async function ended(path: string) {
    const { ok, status, error } = await readEvents(base + path, () => {}, { silenceMs: path === '/silent' ? 200 : 0 });
    return [ok, status, error];
  }
});
