import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codeRoot, fetchJson, runChild } from '#common';
import { freePort, serve } from '#tests/support';

test('a key that cannot be sent in a header is not repeated in the error', async () => {
  const reply = await fetchJson('http://127.0.0.1:9/', { headers: { 'x-key': 'secret\nkey' } });
  assert.deepEqual([reply.ok, reply.status, reply.error], [false, 0, 'invalid_header']);
  assert.ok(!reply.detail.includes('secret'));

  const named = await fetchJson('http://robot:secret@127.0.0.1:1/hook/secret');
  assert.match(named.detail, /includes credentials$/);
  assert.ok(!named.error.includes('secret'));
});

test('a failure is told by its code and in words', async (t) => {
  const port = await freePort();
  const refused = await fetchJson(`http://127.0.0.1:${port}/`);
  assert.deepEqual([refused.error, refused.detail], ['ECONNREFUSED', `connect ECONNREFUSED 127.0.0.1:${port}`]);
  const cut = await serve(t, (_, res) => {
    res.writeHead(200, { 'content-length': 9 }).write('half', () => res.destroy());
  });
  const half = await fetchJson(cut);
  assert.deepEqual([half.ok, half.status, half.text, half.detail], [false, 200, '', 'other side closed']);
  const silent = await fetchJson(await serve(t, () => {}), { timeoutMs: 30 });
  assert.deepEqual([silent.status, silent.error], [0, 'timeout']);
});

test('a redirect is followed, unless the caller wants to see it', async (t) => {
  const moved = await serve(t, ({ url }, res) => {
    res.writeHead(url === '/old' ? 302 : 200, { location: '/new' }).end(url);
  });
  assert.equal((await fetchJson(`${moved}/old`)).text, '/new');
  assert.deepEqual((await fetchJson(`${moved}/old`, { redirect: 'manual' })).status, 302);
});

test('a program that only uses the helpers does not load the HTTP client', async () => {
  const program = "await import('#common'); console.log(process.moduleLoadList.some((name) => /undici/.test(name)))";
  const { stdout } = await runChild(process.execPath, ['--input-type=module', '-e', program], { cwd: codeRoot });
  assert.equal(stdout.trim(), 'false');
});
