/*
 * Sends requests to a running web client and looks at what arrives behind it. `startWays` starts
 * one local server each for data, environments and market, and all three record into one `seen`
 * array, so a test makes a request and then reads the newest entry to learn who got it and with
 * which headers. The tests cover the choice of upstream, headers dropped or added on the way,
 * foreign pages, published apps and upstreams that can't be reached.
 */
import assert from 'node:assert/strict';
import type { IncomingHttpHeaders } from 'node:http';
import { connect } from 'node:net';
import { type TestContext, test } from 'node:test';
import { freePort, serve } from '#tests/support';
import { startWebClient, TOKEN } from '#tests/web-client';

/**
 * One request as an upstream saw it, after the web client's changes; `address` is the method and
 * target, such as `GET /data/v1/keys`.
 */
interface Seen {
  by: string;
  address: string;
  headers: IncomingHttpHeaders;
}

/** The web client in front of three services that say what reaches them. */
async function startWays(t: TestContext, env: Record<string, string> = {}) {
  const seen: Seen[] = [];
  const upstream = (by: string) =>
    serve(t, (req, res) => {
      seen.push({ by, address: `${req.method} ${req.url}`, headers: req.headers });
      // Every upstream sends a policy and a cookie of its own, so that a test can tell whether the
      // web client keeps, extends or replaces them.
      res.setHeader('content-security-policy', "default-src 'self'");
      res.setHeader('set-cookie', 'qz_user=new; Path=/');
      res.writeHead(req.url!.includes('teapot') ? 418 : 200).end(by);
    });
  const web = await startWebClient(t, {
    DATA_BASE: await upstream('data'),
    DATA_APIKEY: 'data-key',
    ENV_BASE: await upstream('env'),
    ENV_TOKEN: 'env-token',
    CENTER_BASE: await upstream('market'),
    ...env,
  });
  return { web, seen };
}

test('each service gets what is meant for it, and no other', async (t) => {
  const { web, seen } = await startWays(t);
  // One cookie of each sort: `a` may go to every upstream, `davudov_web` is the web client's own
  // and must reach none, and the `qz_` ones are for the market alone.
  const cookie = 'a=1; davudov_web=x; qz_user=u; qz_dev=d';
  const sent = { cookie, 'x-web-token': 'y', 'x-data-api-key': 'own', 'x-user-email': 'boss@example.com' };
  const host = new URL(web.url).host;
  // Under `/env` the method decides too: reading machines goes to the environment service,
  // stopping one to the market. The back office goes to the market even on GET, while an app's API
  // call stays with the environment service even on POST.
  const cases: [string, string, string][] = [
    ['GET', '/data/v1/keys?a=%2F', 'data'],
    ['POST', '/real/devices', 'data'],
    ['GET', '/connectors', 'data'],
    ['POST', '/market/api/v1/dev/sso', 'market'],
    ['GET', '/env/overview', 'env'],
    ['GET', '/env/vms?appId=pump', 'env'],
    ['POST', '/env/apps/a1/api/run', 'env'],
    ['POST', '/apps/a1/api', 'env'],
    ['GET', '/env/admin/', 'market'],
    ['GET', '/env/console/main.js', 'market'],
    ['POST', '/env/vms/vm_1/stop', 'market'],
  ];
  for (const [method, address, by] of cases) {
    const reply = await web.send(method, address, undefined, sent);
    assert.deepEqual([reply.status, reply.body], [200, by], address);
    // Taking the entry out keeps `seen` empty between cases. A request that reached nobody would
    // fail here instead of being compared with an older one.
    const { headers, ...rest } = seen.pop()!;
    // The address must arrive as it was sent, so `%2F` in the query stays escaped.
    assert.deepEqual(rest, { by, address: `${method} ${address}` });
    assert.equal(headers.cookie, by === 'market' ? 'a=1; qz_user=u; qz_dev=d' : 'a=1');
    assert.equal(headers['x-web-token'], undefined);
    assert.equal(headers['x-user-email'], undefined);
    assert.equal(headers['x-data-api-key'], by === 'data' ? 'data-key' : 'own');
    assert.equal(headers['x-env-token'], by === 'env' ? 'env-token' : undefined);
    assert.equal(headers['x-forwarded-host'], host);
  }
  // An upstream's own error status is passed on; it doesn't become a 502.
  assert.equal((await web.get('/data/teapot')).status, 418);
  assert.match((await web.get('/market/user/')).headers.get('set-cookie')!, /^qz_user=new/);
  // The patterns want a slash after `data` and a whole segment `api`, so these addresses fall
  // through to the page routes, which have no such page.
  for (const address of ['/data', '/apps/a1/apix', '/apps/a1']) assert.equal((await web.get(address)).status, 404);
});

test('a caller can’t name another host', async (t) => {
  const { web, seen } = await startWays(t);
  const { port } = new URL(web.url);
  // `prepare` cuts `//evil.example` off the first target. The second has a scheme in front, which
  // `prepare` leaves alone, and still only its path may reach the upstream.
  for (const target of ['//evil.example/data/v1/keys', 'http://evil.example/data/v1/keys']) {
    // A raw socket sends the target exactly as written, where `fetch` would connect to the host it
    // names. `Connection: close` makes the server end the stream, without which collecting the
    // reply would not finish.
    const socket = connect(Number(port), '127.0.0.1');
    socket.write(`GET ${target} HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\nConnection: close\r\n\r\n`);
    const reply = Buffer.concat(await Array.fromAsync(socket as AsyncIterable<Buffer>)).toString();
    assert.match(reply, /^HTTP\/1.1 200 /);
    assert.deepEqual([seen.at(-1)?.by, seen.at(-1)?.address], ['data', 'GET /data/v1/keys']);
  }
});

test('a page from elsewhere gets none of the keys', async (t) => {
  const { web, seen } = await startWays(t);
  const own = web.url;
  // The flag says whether the request counts as the client's own. One without any of these headers
  // does, and `same-origin` outweighs an origin of `null`.
  const cases: [Record<string, string>, boolean][] = [
    [{}, true],
    [{ origin: own }, true],
    [{ 'sec-fetch-site': 'same-origin', origin: 'null' }, true],
    [{ 'sec-fetch-site': 'none' }, true],
    [{ origin: 'https://station.example', 'x-forwarded-host': 'station.example' }, false], // no token guards this one
    [{ origin: 'null' }, false],
    [{ origin: 'http://127.0.0.1:1' }, false],
    [{ 'sec-fetch-site': 'cross-site' }, false],
    [{ 'sec-fetch-site': 'same-site' }, false],
    [{ referer: 'https://evil.example/' }, false],
  ];
  for (const [headers, isOwn] of cases) {
    await web.get('/data/v1/keys', headers);
    // A foreign request still reaches the data service, only without the key. Under `/web/` it is
    // refused outright with 403.
    assert.equal(seen.at(-1)?.headers['x-data-api-key'], isOwn ? 'data-key' : undefined, JSON.stringify(headers));
    const chat = await web.send('POST', '/web/sessions', {}, headers);
    assert.equal(chat.status, isOwn ? 200 : 403, JSON.stringify(headers));
  }
  const guarded = await startWays(t, { WEB_AUTH_TOKEN: TOKEN });
  // The same origin and forwarded host counted as foreign above; with a token configured and sent
  // along, they are accepted as the client's own.
  const proxied = { origin: 'https://station.example', 'x-forwarded-host': 'station.example', 'x-web-token': TOKEN };
  await guarded.web.get('/data/v1/keys', proxied);
  assert.equal(guarded.seen[0]?.headers['x-data-api-key'], 'data-key');
});

test('a published app runs for everybody, and as a stranger here', async (t) => {
  const { web } = await startWays(t, { WEB_AUTH_TOKEN: TOKEN });
  // No token is sent, and `null` is the origin that a browser gives for a sandboxed page.
  const { status, headers } = await web.get('/market/run/pump/main.js', { origin: 'null' });
  assert.equal(status, 200);
  // The comma separates two policies and a browser applies both, so the sandbox adds to what the
  // upstream demands and doesn't loosen it.
  const policy = "default-src 'self', sandbox allow-scripts allow-forms allow-popups allow-downloads";
  assert.equal(headers.get('content-security-policy'), policy);
  assert.equal(headers.get('access-control-allow-origin'), '*');
  const pass = { 'x-web-token': TOKEN };
  assert.equal((await web.get('/apps/a1/api/', pass)).headers.get('content-security-policy'), 'sandbox');
  assert.equal((await web.get('/market/', pass)).headers.get('content-security-policy'), "default-src 'self'");
  // Both `..` and `%2e%2e` climb one level when a URL is parsed, so those two addresses mean
  // `/market/api/v1/users`, which isn't a published app. `/market/run` lacks the slash that the
  // pattern needs.
  const closed = ['/market/', '/market/run', '/market/run/../api/v1/users', '/market/run/%2e%2e/api/v1/users'];
  for (const address of closed) assert.equal((await web.get(address)).status, 401, address);
  assert.equal((await web.send('POST', '/market/run/pump/')).status, 401);
});

test('a service that is away is named', async (t) => {
  // Three ways to be away: nothing listens at the data address, the market isn't set up at all,
  // and the environment base is set but is no URL.
  const web = await startWebClient(t, {
    DATA_BASE: `http://127.0.0.1:${await freePort()}`,
    ENV_BASE: 'no address',
  });
  const says = async (address: string) => {
    const { status, body } = await web.get(address);
    return [status, body.reason, body.message];
  };
  assert.deepEqual(await says('/data/v1/keys'), [502, 'upstream_unreachable', '/data 上游不可达：ECONNREFUSED']);
  assert.deepEqual(await says('/market/'), [503, 'upstream_not_configured', '/market 未配置上游']);
  assert.deepEqual(await says('/env/vms'), [400, 'bad_url', '上游地址非法']);
});
