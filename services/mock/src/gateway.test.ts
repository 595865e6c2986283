/*
 * Starts gateways with chosen settings and calls them over HTTP, checking statuses, bodies,
 * headers, folder modes and log output. Each test passes its context `t` to the helpers and works
 * on gateways of its own. Most calls go through the gateway's `get` and `send` or through `fetch`;
 * where the sender's identity decides the answer, `ask` sets the headers and the local address
 * itself. Tests that need a data service start one first, because its address is part of the
 * gateway's settings.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';
import { test } from 'node:test';
import { startDataService } from '#tests/doubles/data-service';
import { startGateway } from '#tests/gateway';
import { serve, tempDir, until } from '#tests/support';

/** A request whose `Host` and sender are chosen freely, which `fetch` doesn't allow. */
function ask(url: string, headers: Record<string, string>, from?: string): Promise<{ status: number; body: string }> {
  return new Promise((resolve, reject) => {
    // Without `from`, `localAddress` is undefined and the system picks the sender's address.
    const req = http.request(url, { headers, localAddress: from }, async (res) => {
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
  // With no data service configured, `reachable` is still true and the list of services is empty.
  assert.deepEqual([health.configured, health.reachable, health.services], [false, true, []]);
  // `/services/health` was just answered for GET, so the method is part of the route: POST to it
  // counts as unknown.
  assert.deepEqual(await gateway.send('POST', '/services/health'), {
    status: 404,
    body: { code: 404, message: 'no_route: POST /services/health' },
  });
  // No route is needed for a preflight: the path is made up, and the requested header names come
  // back as the allowed ones.
  const preflight = await fetch(`${gateway.url}/anything`, {
    method: 'OPTIONS',
    headers: { 'access-control-request-headers': 'x-app-id,x-davudov-token' },
  });
  assert.equal(preflight.status, 204);
  assert.equal(preflight.headers.get('access-control-allow-headers'), 'x-app-id,x-davudov-token');
});

test('only the user and listed tokens are admitted, and other pages of this machine get no more than data', async (t) => {
  const gateway = await startGateway(t, { MOCK_TOKENS: ' one , two,', WEB_PORT: '18090' });
  const { host, origin } = new URL(gateway.url);
  const site = 'https://somewhere.example';
  const elsewhere = '127.0.0.2'; // no less foreign to the gateway than any address in the network
  // The three numbers are the statuses expected for the path groups `user`, `anyone` and `data`
  // below; `from` is the sender's address.
  type Case = [who: string, headers: Record<string, string>, user: number, anyone: number, data: number, from?: string];
  // A wrong token is not the same as none: from this machine it turns `data` from 200 into 401,
  // though `anyone` stays open. A listed token outweighs a foreign origin or address.
  const cases: Case[] = [
    ['a program of this machine', {}, 200, 200, 200],
    ['the client’s page', { origin: 'http://localhost:18090' }, 200, 200, 200],
    ['another program’s page', { origin: 'http://127.0.0.1:5000' }, 401, 401, 200],
    ['an app', { referer: `${origin}/apps/a/file?path=index.html` }, 401, 401, 200],
    ['an app that hides', { 'sec-fetch-site': 'same-origin' }, 401, 401, 200],
    ['a website that the user has open', { origin: site }, 401, 401, 401],
    ['its picture', { 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'image' }, 401, 401, 401],
    ['a website whose name points here', { host: 'rebound.example' }, 401, 401, 401],
    ['a wrong token', { authorization: 'AppToken three' }, 401, 200, 401],
    ['a listed token from a website', { authorization: 'bearer two', origin: site }, 200, 200, 200],
    ['another machine', {}, 401, 401, 401, elsewhere],
    ['its listed token', { authorization: 'bearer two' }, 200, 200, 200, elsewhere],
  ];
  const paths = {
    user: ['/sessions', '/auth/status', '/approvals'],
    anyone: ['/about', '/services'],
    data: ['/cap/list'],
  };
  for (const [who, headers, user, anyone, data, from] of cases) {
    const expected = { user, anyone, data };
    for (const [kind, list] of Object.entries(paths) as [keyof typeof paths, string[]][]) {
      for (const path of list) {
        // The case's own headers come last, so `rebound.example` replaces the gateway's real host
        // while the connection still goes to the gateway.
        const { status } = await ask(gateway.url + path, { host, ...headers }, from);
        assert.equal(status, expected[kind], `${who} at ${path}`);
      }
    }
    // The health path answers everyone, even the senders that got 401 for all six paths above.
    assert.equal((await ask(`${gateway.url}/health`, { host, ...headers }, from)).status, 200, who);
  }
});

test('other accounts of the machine can’t read what was said', async (t) => {
  const gateway = await startGateway(t);
  const folders = [path.join(gateway.userData, 'chat'), path.join(gateway.install, 'var/sessions')];
  // The mask drops the file type bits and leaves the permissions.
  const modes = () => folders.map((folder) => fs.statSync(folder).mode & 0o777);
  assert.deepEqual(modes(), [0o700, 0o700]);
  for (const folder of folders) fs.chmodSync(folder, 0o755); // as earlier versions left them
  // The first check covers folders that the gateway has just created. This one covers folders that
  // already exist, whose mode has to be changed at the start, since creating them again would not
  // touch it.
  await gateway.restart();
  assert.deepEqual(modes(), [0o700, 0o700]);
});

test('an app can look up nothing that the browser was told', async (t) => {
  const data = await startDataService(t);
  const config = { DATA_BASE: data.url, DATA_APIKEY: data.issue('client', ['pump']).key };
  // The second gateway has a data service, so the headers are also checked on an answer that comes
  // through the data plane.
  const [gateway, connected] = [await startGateway(t), await startGateway(t, config)];
  const told = ['/', '/health', '/services', '/sessions', '/auth/status', '/cap/list', '/brand', '/no-such-place'];
  for (const address of [...told.map((path) => gateway.url + path), `${connected.url}/data/v1/capabilities`]) {
    const { headers } = await fetch(address);
    const [cache, policy] = ['cache-control', 'content-security-policy'].map((name) => headers.get(name));
    // `no-store` keeps the answer out of the browser's cache, and `sandbox` gives it an opaque
    // origin when it is opened as a page. The unknown path must carry both too.
    assert.deepEqual([cache, policy], ['no-store', 'sandbox'], address);
  }
});

test('from the market only the whole window comes back', async (t) => {
  const gateway = await startGateway(t, { WEB_PORT: '18090' });
  const callback = `${gateway.url}/auth/market-callback?registered=1`;
  const market = { referer: 'https://market.example/', 'sec-fetch-site': 'cross-site' };
  // `document` stands for a navigation of the whole window. An image or a frame on the market's
  // page sends the same referer and must not reach the callback.
  const statuses = ['document', 'image', 'iframe'].map(async (dest) => {
    const { status } = await ask(callback, { ...market, 'sec-fetch-dest': dest });
    return status;
  });
  assert.deepEqual(await Promise.all(statuses), [200, 401, 401]);
});

test('the data plane goes to the data service with a key that no website can borrow', async (t) => {
  const seen: { url?: string; key?: unknown }[] = [];
  const service = await serve(t, (req, res) => {
    seen.push({ url: req.url, key: req.headers['x-data-api-key'] });
    // The redirect stays on the same service, so following it would show up in `seen` as
    // `/elsewhere`.
    if (req.url === '/real/moved') return void res.writeHead(307, { location: '/elsewhere' }).end();
    const capabilities = [{ id: 'pump.status', tool: 'pump_status' }];
    res.end(JSON.stringify({ code: 0, message: 'success', data: { capabilities } }));
  });
  // The path of `DATA_BASE` is dropped: the service sees `/real/points`, not
  // `/ignored/real/points`.
  const gateway = await startGateway(t, { DATA_BASE: `${service}/ignored`, DATA_APIKEY: 'client' });
  assert.equal((await ask(`${gateway.url}/data/v1/me`, { origin: 'https://somewhere.example' })).status, 401);
  // The website was refused before anything was forwarded; a 401 alone would not prove that.
  assert.equal(seen.length, 0);
  // The capability is found by its tool name, `pump_status`, though its id is `pump.status`.
  assert.equal((await gateway.get('/cap/pump_status')).body.data.id, 'pump.status');
  assert.deepEqual((await gateway.get('/cap/fan')).body, { code: 4404, message: 'capability_not_found: fan' });
  await gateway.get('/real/points?page=2', { 'x-data-api-key': 'own' });
  // A key that the caller sends itself goes through in place of the configured `client`.
  assert.deepEqual(seen.at(-1), { url: '/real/points?page=2', key: 'own' });
  assert.equal((await gateway.get('/real/moved')).body.reason, 'bad_upstream_response');
  assert.equal(seen.at(-1)!.url, '/real/moved', 'a redirect does not carry the key elsewhere');
  assert.equal((await gateway.send('POST', '/cap/invoke', {})).body.reason, 'capId_required');
  // These paths answer 410, unlike the 404 of a path that was never known.
  for (const path of ['/dataauth/keys', '/apps/a/grants', '/cap', '/audit/x']) {
    assert.equal((await gateway.get(path)).status, 410, path);
  }
});

test('a fault that nobody caught ends no other request', async (t) => {
  const preload = path.join(tempDir(t), 'faulty.mjs');
  // Loaded ahead of the gateway's own code, this patches the server so that one marked request
  // causes an unhandled rejection and an uncaught exception. Node ends the process on either by
  // default. The request itself is still passed on and answered.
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
  // The log arrives on its own time, so the test waits for both messages instead of looking once.
  await until('both faults in the log', () =>
    ['loose promise', 'loose callback'].every((fault) => gateway.output.some((line) => line.includes(fault))),
  );
});
