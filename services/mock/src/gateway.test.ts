import assert from 'node:assert/strict';
import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';
import { serve, tempDir, until } from '#tests/support';

/** A request whose `Host` is chosen freely, which `fetch` doesn't allow. */
function ask(url: string, headers: Record<string, string>, method = 'GET'): Promise<{ status: number; body: string }> {
  return new Promise((resolve, reject) => {
    const req = http.request(url, { method, headers }, async (res) => {
      let body = '';
      for await (const chunk of res) body += chunk;
      resolve({ status: res.statusCode!, body });
    });
    req.on('error', reject).end();
  });
}

test('the gateway answers its fixed paths, preflights and what it does not know', async (t) => {
  const gateway = await startGateway(t);
  assert.equal((await gateway.get('/health')).body.data.status, 'up');
  assert.equal((await gateway.send('POST', '/services')).body.data.configured, false);
  const health = (await gateway.get('/services/health')).body.data;
  assert.deepEqual([health.configured, health.reachable, health.services], [false, true, []]);
  assert.deepEqual(await gateway.send('POST', '/services/health'), {
    status: 404,
    body: { code: 404, message: 'no_route: POST /services/health' },
  });
  const preflight = await fetch(`${gateway.url}/anything`, {
    method: 'OPTIONS',
    headers: { 'access-control-request-headers': 'x-app-id,x-davudov-token' },
  });
  assert.equal(preflight.status, 204);
  assert.equal(preflight.headers.get('access-control-allow-headers'), 'x-app-id,x-davudov-token');
});

test('only own pages, own programs and listed tokens are admitted', async (t) => {
  const gateway = await startGateway(t, { MOCK_TOKENS: ' one , two,' });
  const { host } = new URL(gateway.url);
  const cases: [string, Record<string, string>, number][] = [
    ['a program of this machine', {}, 200],
    ['the page server', { origin: 'http://127.0.0.1:18090' }, 200],
    ['a website that the user has open', { origin: 'https://somewhere.example' }, 401],
    ['a file opened in the browser', { origin: 'null' }, 401],
    ['a website whose name points here', { host: 'rebound.example' }, 401],
    ['a wrong token', { authorization: 'AppToken three' }, 401],
    ['a listed token from a website', { authorization: 'bearer two', origin: 'https://somewhere.example' }, 200],
  ];
  for (const [who, headers, status] of cases) {
    assert.equal((await ask(`${gateway.url}/sessions`, { host, ...headers })).status, status, who);
    const open = status === 200 || who === 'a wrong token' ? 200 : 401;
    for (const path of ['/about', '/services']) {
      assert.equal((await ask(gateway.url + path, { host, ...headers })).status, open, `${who} at ${path}`);
    }
  }
});

test('the data plane goes to the data service with a key that no website can borrow', async (t) => {
  const seen: { url?: string; key?: unknown }[] = [];
  const service = await serve(t, (req, res) => {
    seen.push({ url: req.url, key: req.headers['x-data-api-key'] });
    if (req.url === '/real/moved') return void res.writeHead(307, { location: '/elsewhere' }).end();
    const capabilities = [{ id: 'pump.status', tool: 'pump_status' }];
    res.end(JSON.stringify({ code: 0, message: 'success', data: { capabilities } }));
  });
  const gateway = await startGateway(t, { DATA_BASE: `${service}/ignored`, DATA_APIKEY: 'client' });
  assert.equal((await ask(`${gateway.url}/data/v1/me`, { origin: 'https://somewhere.example' })).status, 401);
  assert.equal(seen.length, 0);
  assert.equal((await gateway.get('/cap/pump_status')).body.data.id, 'pump.status');
  assert.deepEqual((await gateway.get('/cap/fan')).body, { code: 4404, message: 'capability_not_found: fan' });
  await gateway.get('/real/points?page=2', { 'x-data-api-key': 'own' });
  assert.deepEqual(seen.at(-1), { url: '/real/points?page=2', key: 'own' });
  assert.equal((await gateway.get('/real/moved')).body.reason, 'bad_upstream_response');
  assert.equal(seen.at(-1)!.url, '/real/moved', 'a redirect does not carry the key elsewhere');
  assert.equal((await gateway.send('POST', '/cap/invoke', {})).body.reason, 'capId_required');
  for (const path of ['/dataauth/keys', '/apps/a/grants', '/cap', '/audit/x']) {
    assert.equal((await gateway.get(path)).status, 410, path);
  }
});

test('a fault that nobody caught ends no other request', async (t) => {
  const preload = path.join(tempDir(t), 'faulty.mjs');
  fs.writeFileSync(
    preload,
    `import http from 'node:http';
     const { emit } = http.Server.prototype;
     http.Server.prototype.emit = function (event, req, ...rest) {
       if (event === 'request' && req.url === '/health?faulty') {
         Promise.reject(new Error('loose promise'));
         process.nextTick(() => { throw new Error('loose callback'); });
       }
       return emit.call(this, event, req, ...rest);
     };`,
  );
  const gateway = await startGateway(t, { NODE_OPTIONS: `--import=${preload}` });
  await gateway.get('/health?faulty');
  assert.equal((await gateway.get('/health')).status, 200);
  await until('both faults in the log', () =>
    ['loose promise', 'loose callback'].every((fault) => gateway.output.some((line) => line.includes(fault))),
  );
});
