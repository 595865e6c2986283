/*
 * Runs the panel template as a real program and questions it over HTTP. Each start gets a port of
 * its own and ends with its test. For the data route a test upstream records what the panel passes
 * on, and its prepared reply is swapped between questions to bring out one failure after another.
 * The phone card is only read: patterns are matched against its source text.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { createConnection } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { codeRoot } from '#common';
import { startUpstream } from './doubles/upstream.ts';
import { asking, startProgram } from './service.ts';
import { freePort } from './support.ts';

const PANEL = path.join(codeRoot, 'templates/apps/cs-station-panel');

async function startPanel(t: TestContext, env: Record<string, string> = {}) {
  const port = await freePort();
  const settings = { PATH: process.env.PATH, PORT: String(port), HOST: '127.0.0.1', ...env };
  const program = startProgram(path.join(PANEL, 'server.mjs'), settings, PANEL);
  // Registered before the wait below, so a panel that doesn't print its line in time is still
  // killed when the test ends.
  t.after(program.kill);
  // A request sent before this line appears could meet a port where nobody listens yet.
  await program.line(/\[cs-station-panel\] .+ on 127\.0\.0\.1:\d+/);
  return { program, port, ...asking(`http://127.0.0.1:${port}`) };
}

test('the duty panel tells how it is, and serves its pages and nothing else', async (t) => {
  const { program, port, get, send } = await startPanel(t, { APP_ID: 'east', APP_VERSION: '2.0.0' });
  const about = { ok: true, appId: 'east', version: '2.0.0', type: 'cs' };
  // The time changes from call to call, so it is split off from the exact comparison and only has
  // to parse as a date.
  const { at, ...health } = (await get('/health')).body;
  assert.deepEqual(health, { ...about, pages: ['index.html', 'detail.html'], capApi: 'not_configured' });
  assert.ok(Date.parse(at));
  assert.deepEqual((await get('/api/summary')).body, { ...about, pages: 2 });
  assert.match((await get('/')).body, /<title>泵站值守台 · 总览<\/title>/);
  assert.equal((await get('/detail.html?device=x')).headers.get('content-type'), 'text/html; charset=utf-8');
  const head = await send('HEAD', '/index.html');
  assert.deepEqual([head.status, head.body], [200, '']);
  // Names other than the two pages, an encoded `../` and an encoded zero byte must all get the
  // same 404, which repeats the path still encoded.
  for (const name of [
    '/server.mjs',
    '/app.json',
    '/README.md',
    '/x.html',
    '/%2e%2e%2fpump-card%2findex.html',
    '/a%00.html',
  ]) {
    assert.deepEqual(await get(name), { status: 404, body: { error: 'not_found', path: name } });
  }
  assert.deepEqual(await send('POST', '/health', {}), {
    status: 405,
    body: { error: 'method_not_allowed', method: 'POST' },
  });
  // `%zz` is no valid escape, so decoding it throws. `Connection: close` has the server end the
  // stream, and `text` resolves only at that end.
  const damaged = createConnection(port, '127.0.0.1');
  damaged.end('GET /%zz HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n');
  assert.match(await text(damaged), /^HTTP\/1\.1 500 [\s\S]+"reason":"URI malformed"/);
  // Exit code 0 also shows that the damaged request didn't bring the program down.
  assert.equal(await program.stop(), 0);
});

test('the duty panel asks for data in its pages’ place, and tells them why it has none', async (t) => {
  const data = await startUpstream(t, { 'POST /cap/invoke': { body: { code: 0, data: { devices: [] } } } });
  const alone = await startPanel(t);
  assert.deepEqual(await alone.send('POST', '/api/cap', { capId: 'device.list' }), {
    status: 503,
    body: {
      ok: false,
      reason: 'cap_api_not_configured',
      hint: '设置 CAP_API_BASE（例如 http://127.0.0.1:18080）后重启本应用',
    },
  });
  const { send } = await startPanel(t, { CAP_API_BASE: `${data.url}//`, DATA_API_KEY: 'qzkey_x' });
  const ask = async (body: unknown) => {
    const reply = await send('POST', '/api/cap', body);
    // One slot serves both outcomes: the reason of a failure, or the data when there is no reason.
    return [reply.status, reply.body.reason ?? reply.body.data, reply.body.hint];
  };
  // The spaces around the id have to be gone in the recorded body, and the `params` left out here
  // must arrive as an empty object.
  assert.deepEqual(await ask({ capId: ' device.list ' }), [200, { devices: [] }, undefined]);
  const [request] = data.requests;
  assert.deepEqual(
    [request!.headers['x-data-api-key'], request!.body],
    ['qzkey_x', { capId: 'device.list', params: {} }],
  );
  assert.deepEqual(await ask({}), [400, 'capId_required', undefined]);
  assert.deepEqual(await ask('x'.repeat(65 * 1024)), [500, 'body_too_large', undefined]);
  data.replies['POST /cap/invoke'] = { status: 401, body: 'x'.repeat(300) };
  // Of the 300 characters that the upstream answers, the hint keeps the first 200.
  assert.deepEqual(await ask({ capId: 'a' }), [502, 'capability_http_401', 'x'.repeat(200)]);
  data.replies['POST /cap/invoke'] = { body: '<html>' };
  assert.deepEqual(await ask({ capId: 'a' }), [500, 'capability_bad_json', undefined]);
});

test('the phone card asks the same capability as the web card, and holds no token', () => {
  const card = fs.readFileSync(path.join(codeRoot, 'templates/apps/arkts-pump-card/Index.ets'), 'utf8');
  assert.match(card, /@Entry\s+@Component\s+struct Index \{/);
  assert.match(card, /capId: 'device_get_properties'/);
  assert.match(card, /PLATFORM_TOKEN: string = ''/);
  assert.match(card, /finally \{\s+request\.destroy\(\);/);
  // What the language doesn't take, though a script would.
  assert.doesNotMatch(card, /\bany\b|\bvar\b|\bunknown\b|\.\.\.|(const|let) [[{]/);
});
