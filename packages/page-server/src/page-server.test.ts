import assert from 'node:assert/strict';
import fs from 'node:fs';
import { type IncomingMessage, type RequestOptions, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { replaceJson } from '#common';
import { serve, setEnv, tempDir } from '#tests/support';
import { withGateway } from './pages.ts';
import { startPageServer } from './server.ts';

interface Answer {
  status: number;
  headers: IncomingMessage['headers'];
  text: string;
}

/** Asks over the bare protocol, which `fetch` would tidy up. */
function ask(
  base: string,
  target: string,
  headers: Record<string, string> = {},
  more: RequestOptions = {},
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    // Only host and port come from `base`. `target` goes into the request line as written, so
    // `/..%2fsecret.txt` or `//elsewhere/market` arrives undisturbed.
    const { hostname, port } = new URL(base);
    const req = request({ hostname, port, path: target, headers, ...more }, async (res) => {
      const text = Buffer.concat(await Array.fromAsync(res as AsyncIterable<Buffer>)).toString();
      resolve({ status: res.statusCode ?? 0, headers: res.headers, text });
    });
    req.on('error', reject).end();
  });
}

/**
 * Starts a server with a home folder of its own and returns its address. Settings that the
 * surrounding shell may hold are unset first, and `env` is spread last so that a test can put
 * single ones back.
 */
async function pageServer(t: TestContext, env: Record<string, string | undefined> = {}): Promise<string> {
  const home = tempDir(t);
  setEnv(t, {
    DAVUDOV_INSTALL_DIR: home,
    DAVUDOV_USERDATA: path.join(home, 'user'),
    DAVUDOV_SERVICES_FILE: undefined,
    MARKET_BASE: undefined,
    ENV_BASE: undefined,
    DATA_BASE: undefined,
    WEB_HOST: undefined,
    DATA_API_KEY: undefined,
    DATA_APIKEY: undefined,
    ...env,
  });
  // The pages lie one level below `home`, which makes `secret.txt` a neighbour of the folder: a
  // path that climbs one step would reach it.
  const root = path.join(home, 'pages');
  fs.mkdirSync(path.join(root, 'css'), { recursive: true });
  fs.writeFileSync(path.join(root, 'index.html'), '<html><head><title>一</title></head></html>');
  fs.writeFileSync(path.join(root, 'chat.html'), '<p>chat');
  fs.writeFileSync(path.join(root, 'market.svg'), '<svg/>');
  fs.writeFileSync(path.join(root, 'old.jpeg'), 'x');
  fs.writeFileSync(path.join(home, 'secret.txt'), 'secret');
  const server = await startPageServer({ port: 0, root, gateway: 'http://127.0.0.1:18080' });
  // `close()` waits for connections that are still in use, so these are cut first.
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Writes the whole file anew with one profile, the active one; a second call drops the profile
 * before. It needs the user folder that `pageServer` sets, so it can't come earlier.
 */
function useProfile(name: string, profile: object): void {
  const file = path.join(process.env.DAVUDOV_USERDATA!, 'config/services.json');
  replaceJson(file, { version: 2, active: name, profiles: { [name]: profile } });
}

test('pages are sent with the gateway address, and nothing from outside their folder', async (t) => {
  const base = await pageServer(t);
  const script = '<script>window.DAVUDOV_API = "http://127.0.0.1:18080";</script>\n';
  // The script goes before `</head>`, or in front of everything where there is none, as in
  // `chat.html`. `.jpeg` is missing from `TYPES` and falls back to bytes. `/css` is a folder and
  // can't be read as a file, `%zz` can't be decoded, and `..%2f` becomes a step upwards only when
  // `fileOf` decodes it.
  const cases: [string, number, string, string][] = [
    ['/', 200, 'text/html; charset=utf-8', `<html><head><title>一</title>${script}</head></html>`],
    ['/chat.html?session=x', 200, 'text/html; charset=utf-8', `${script}<p>chat`],
    ['/market.svg', 200, 'image/svg+xml', '<svg/>'],
    ['/old.jpeg', 200, 'application/octet-stream', 'x'],
    ['/css', 404, 'text/plain; charset=utf-8', '404'],
    ['/..%2fsecret.txt', 404, 'text/plain; charset=utf-8', '404'],
    ['/%2e%2e/secret.txt', 404, 'text/plain; charset=utf-8', '404'],
    ['/%zz', 404, 'text/plain; charset=utf-8', '404'],
    ['//elsewhere/market', 404, 'text/plain; charset=utf-8', '404'],
  ];
  for (const [target, status, type, text] of cases) {
    const answer = await ask(base, target);
    assert.deepEqual([answer.status, answer.headers['content-type'], answer.text], [status, type, text], target);
  }
  // The folder holds no icon; `sendIcon` answers before a file is looked for.
  const icon = await ask(base, '/favicon.ico');
  assert.deepEqual([icon.status, icon.headers['content-type']], [200, 'image/png']);
  // A page that sets the address itself comes back unchanged, even with two spaces before the
  // equals sign.
  const own = '<script>window.DAVUDOV_API  = "/here"</script>';
  assert.equal(withGateway(own, 'http://x'), own);
});

test('only for whoever opened the address itself does a page act on what stands in it', async (t) => {
  const base = await pageServer(t);
  const link = '/chat.html?q=rm&session=x&src=%2Fchat.html%3Fq%3Drm&market=%2F';
  // A row counts only if `isUser` agrees and the browser says `none` or sends none of the three
  // headers. The row with a foreign `host` says `none` too, so there it is `isUser` that must
  // refuse.
  const cases: [who: string, headers: Record<string, string>, counts: boolean][] = [
    ['a program', {}, true],
    ['somebody who typed it', { 'sec-fetch-site': 'none' }, true],
    ['a page of the client, which somebody else told where to lead', { 'sec-fetch-site': 'same-origin' }, false],
    ['the same in an older browser', { referer: `${base}/market/user/` }, false],
    ['a form of it', { origin: base }, false],
    ['a website', { 'sec-fetch-site': 'cross-site' }, false],
    ['one whose name leads here', { 'sec-fetch-site': 'none', host: 'elsewhere.example' }, false],
    ['a page of another program', { 'sec-fetch-site': 'same-site' }, false],
    ['the same in an older browser', { referer: 'http://127.0.0.1:5/' }, false],
  ];
  for (const [who, headers, counts] of cases) {
    const { status, headers: reply } = await ask(base, link, headers);
    // `q`, `src` and `market` are struck from the address and `session` stays, hence `?session=x`.
    assert.deepEqual([status, reply.location], counts ? [200, undefined] : [302, '?session=x'], who);
  }
  // A location that repeated this path would begin with `//elsewhere`, which browsers read as a
  // host. A bare query keeps them where they are.
  const crafted = await ask(base, `//elsewhere${link}`, { 'sec-fetch-site': 'cross-site' });
  assert.equal(crafted.headers.location, '?session=x', 'never leads to another host');
});

test('calls go to the services of the active profile, with credentials that pages never hold', async (t) => {
  const upstream = await serve(t, (req, res) => {
    res.writeHead(req.url === '/data/none' ? 404 : 200, { 'x-up': 'yes' });
    const { host, 'x-env-token': token, 'x-data-api-key': key, 'x-forwarded-host': forwarded } = req.headers;
    // `JSON.stringify` leaves out undefined values, so a header that didn't arrive is simply
    // absent from the objects compared below.
    res.end(JSON.stringify({ method: req.method, url: req.url, host, token, key, forwarded }));
  });
  const { host } = new URL(upstream);
  const base = await pageServer(t);
  const forwarded = new URL(base).host;
  // No market is configured yet, so `targetAt` returns null and the server answers by itself.
  assert.deepEqual(JSON.parse((await ask(base, '/market/')).text), { code: 400, message: 'bad upstream url' });

  // The trailing slash does no harm, because `targetAt` replaces the whole path of the base.
  useProfile('one', { data: { base: `${upstream}/`, apiKey: 'k1' }, env: { base: upstream, token: 't1' } });
  const seen = async (target: string, headers = {}, method = 'GET') =>
    JSON.parse((await ask(base, target, headers, { method })).text);
  const call = { method: 'GET', host, forwarded };
  assert.deepEqual(await seen('/data/v1/a%20b?x=1&y'), { ...call, url: '/data/v1/a%20b?x=1&y', key: 'k1' });
  // Credentials are spread after the other headers and win over a key that the page sends.
  assert.deepEqual(await seen('/catalog', { 'x-data-api-key': 'page' }), { ...call, url: '/catalog', key: 'k1' });
  // The request line may carry a full address; its host is ignored and only path and query are
  // used.
  assert.deepEqual(await seen('http://elsewhere/env/a', {}, 'DELETE'), {
    ...call,
    method: 'DELETE',
    url: '/env/a',
    token: 't1',
  });
  assert.equal((await ask(base, '/data/none')).status, 404);

  // This profile has no data key and the service gives none out. Empty credentials are left out,
  // so the page's own header passes.
  useProfile('two', { data: { base: upstream }, env: { base: upstream, token: 't2' } });
  assert.equal((await seen('/env/')).token, 't2');
  assert.equal((await seen('/data/', { 'x-data-api-key': 'page' })).key, 'page');
});

test('credentials and cookies serve the user alone, and the market’s cookies go to the market', async (t) => {
  const upstream = await serve(t, (req, res) => {
    const { cookie, 'x-env-token': token, 'x-user-email': email } = req.headers;
    // Every reply tries to sign somebody in, which shows for each row whether `holdBack` removes
    // the cookie.
    res.writeHead(200, { 'set-cookie': 'qz_user=new' }).end(JSON.stringify({ cookie, token, email }));
  });
  const base = await pageServer(t, { MARKET_BASE: upstream });
  useProfile('one', { data: { base: upstream }, env: { base: upstream, token: 't1' } });
  const cookie = 'a=1; qz_user=u; qz_dev=d; qz_admin=x; qz_env_admin=y; b=2';
  const cases: [who: string, headers: Record<string, string>, isUser: boolean, from?: string][] = [
    ['the pages', { origin: base }, true],
    ['the market’s pages, which send no referrer', { 'sec-fetch-site': 'same-origin' }, true],
    ['a program', {}, true],
    ['another local page', { origin: 'http://127.0.0.1:18080' }, false],
    ['its picture', { 'sec-fetch-site': 'same-site' }, false],
    ['a website', { origin: 'https://elsewhere.example' }, false],
    ['one whose name leads here', { host: 'elsewhere.example' }, false],
    ['another machine', {}, false, '127.0.0.2'],
  ];
  for (const [who, headers, isUser, localAddress] of cases) {
    const get = async (target: string) => {
      const sent = { cookie, 'x-user-email': 'boss@x', ...headers };
      const { text, headers: reply } = await ask(base, target, sent, { localAddress });
      assert.equal(Boolean(reply['set-cookie']), isUser, who);
      return JSON.parse(text);
    };
    // The user's header loses the four market cookies and keeps `a=1; b=2`. For the others the
    // whole header is dropped, and `x-user-email` is dropped for both.
    assert.deepEqual(await get('/env/vms'), isUser ? { cookie: 'a=1; b=2', token: 't1' } : {}, who);
    // These sign-ins carry no owner mark, so the market gets all of them.
    assert.deepEqual(await get('/market/api/v1/me'), isUser ? { cookie } : {}, who);
  }
});

test('published apps run at their market, not among the client’s pages', async (t) => {
  const base = await pageServer(t, { MARKET_BASE: 'http://market.example/ignored' });
  const { status, headers } = await ask(base, '/market/run/pump-a/?x=1');
  // The redirect is sent before any connection is made, so the host needn't exist. `/ignored`
  // gives way to the path asked for.
  assert.deepEqual([status, headers.location], [302, 'http://market.example/market/run/pump-a/?x=1']);
});

test('a page that a hosted app answers with is none of the client’s', async (t) => {
  const page = { 'content-type': 'text/html', 'content-security-policy': "default-src 'self'" };
  const upstream = await serve(t, (_req, res) => res.writeHead(200, page).end('<script>act()</script>'));
  const base = await pageServer(t, { ENV_BASE: upstream });
  const policyOf = async (target: string) => (await ask(base, target)).headers['content-security-policy'];
  // The second path enters `/env/apps/` only once its `..` is resolved; the rule has to look at
  // the resolved path.
  for (const target of ['/env/apps/pump/api/', '/env/console/../apps/pump/api/a.html'])
    assert.equal(await policyOf(target), 'sandbox', target);
  assert.equal(await policyOf('/env/console/'), "default-src 'self'");
});

test('a key that a data service gave out stays with that service', async (t) => {
  const service = () =>
    serve(t, (req, res) => {
      const claim = req.url === '/data/v1/keys/base';
      res.end(claim ? '{"data":{"key":"base"}}' : String(req.headers['x-data-api-key']));
    });
  const [first, second] = [await service(), await service()];
  const base = await pageServer(t, { DATA_BASE: first });
  const seen = async () => (await ask(base, '/data/v1/x')).text;
  assert.equal(await seen(), 'base');
  setEnv(t, { DATA_BASE: second });
  // The text is `String(undefined)`: the key from the first service was not sent to the second.
  assert.equal(await seen(), 'undefined');
});

test('services are reached through the proxy of the machine, what lies on this machine without it', async (t) => {
  // A proxy is asked with the full address, a service with the path alone, so the echoed `req.url`
  // shows which way was taken.
  const proxy = await serve(t, (req, res) => res.end(`proxy: ${req.url}`));
  const here = await serve(t, (req, res) => res.end(`here: ${req.url}`));
  // `connections()` reads the environment when it builds its agents, not for each request, so this
  // must come before the server starts.
  setEnv(t, {
    NODE_USE_ENV_PROXY: '1',
    HTTP_PROXY: proxy,
    http_proxy: proxy,
    NO_PROXY: '127.0.0.1',
    no_proxy: '127.0.0.1',
  });
  const base = await pageServer(t, { MARKET_BASE: 'http://market.test:8091', ENV_BASE: here });
  assert.equal((await ask(base, '/market/api/x')).text, 'proxy: http://market.test:8091/market/api/x');
  assert.equal((await ask(base, '/env/x')).text, 'here: /env/x');
});

test('an unreachable service is named with a hint', async (t) => {
  const base = await pageServer(t, { ENV_BASE: 'http://127.0.0.1:1' });
  const { status, text } = await ask(base, '/env/x');
  assert.equal(status, 502);
  assert.match(JSON.parse(text).message, /^\/env 上游不可达：http:\/\/127\.0\.0\.1:1（ECONNREFUSED）。先起环境托管：/);
});

test('the market is kept for a while, never a login, and never another market', async (t) => {
  // Only `Date` is faked, since the cache reckons ages with it; real timers and sockets go on
  // working.
  t.mock.timers.enable({ apis: ['Date'], now: 1e12 });
  const market = (name: string) =>
    serve(t, (req, res) => {
      const status = req.url?.includes('none') ? 404 : 200;
      res.writeHead(status, { 'set-cookie': 'login=1', 'content-type': 'text/plain' });
      // 5 << 20 is 5,242,880 bytes, more than the cache keeps, so `big.js` misses twice. In other
      // replies the number rises with each request that really reaches a market.
      res.end(req.url?.includes('big') ? Buffer.alloc(5 << 20) : `${name} ${++served}`);
    });
  let served = 0;
  const [first, second] = [await market('first'), await market('second')];
  const base = await pageServer(t, { MARKET_BASE: first });
  const get = async (target: string) => {
    const { status, text, headers } = await ask(base, target);
    return [status, text.length > 99 ? 'long' : text, headers['x-davudov-cache'], headers['set-cookie']?.length ?? 0];
  };
  assert.deepEqual(await get('/market/'), [200, 'first 1', 'miss', 1]);
  // The copy still says `first 1`, and `replay` has removed its login cookie.
  assert.deepEqual(await get('/market/'), [200, 'first 1', 'hit', 0]);
  assert.deepEqual(await get('/market/api/v1/apps'), [200, 'first 2', undefined, 1]);
  // Only replies with status 200 are stored, so the second request reaches the market again and
  // gets number 4.
  assert.deepEqual(await get('/market/none.js'), [404, 'first 3', 'miss', 1]);
  assert.deepEqual(await get('/market/none.js'), [404, 'first 4', 'miss', 1]);
  assert.deepEqual(await get('/market/big.js'), [200, 'long', 'miss', 1]);
  assert.deepEqual(await get('/market/big.js'), [200, 'long', 'miss', 1]);

  setEnv(t, { MARKET_BASE: second });
  // The cache key holds the full target address, so the first market's copy isn't found for the
  // second.
  assert.deepEqual(await get('/market/'), [200, 'second 5', 'miss', 1]);
  setEnv(t, { MARKET_BASE: first });
  t.mock.timers.setTime(1e12 + 16_000);
  // The first market's copy is 16 seconds old by now and no longer fresh; otherwise this would be
  // `first 1` and a hit.
  assert.deepEqual(await get('/market/'), [200, 'first 6', 'miss', 1]);
});

test('a sign-in goes to the market that gave it, whichever project the client works for', async (t) => {
  const told: string[] = [];
  const market = (name: string) =>
    serve(t, (req, res) => {
      told.push(req.headers.cookie ?? '');
      const given = /qz_\w+/.exec(req.url!)?.[0];
      res.writeHead(200, given ? { 'set-cookie': `${given}=${name}; Path=/` } : {}).end('{}');
    });
  const [first, second] = [await market('first'), await market('second')];
  const base = await pageServer(t);
  // Plays the browser's cookie jar. It starts with a sign-in that has no owner mark.
  const held = new Map([['qz_user', 'of an older client']]);
  const visit = async (market: string, asked = '/market/api/v1/') => {
    setEnv(t, { MARKET_BASE: market, DATA_BASE: market });
    const cookie = [...held].map((pair) => pair.join('=')).join('; ');
    const reply = await fetch(base + asked, { headers: { cookie } });
    for (const text of reply.headers.getSetCookie()) {
      const [, name, value] = /^(\w+)=([^;]*)/.exec(text)!;
      if (text.includes('Max-Age=0')) held.delete(name!);
      else held.set(name!, value!);
    }
    return told.pop();
  };
  // Without a mark the sign-in is passed on, and the reply marks it as the first market's. From
  // then on the second gets nothing.
  assert.equal(await visit(first), 'qz_user=of an older client');
  assert.equal(await visit(second), '');
  await visit(first, '/market/user/?qz_user');
  await visit(first, '/market/api/v1/dev/sso?qz_dev');
  assert.equal(await visit(second), '');
  assert.equal(await visit(first), 'qz_user=first; qz_dev=first');
  // A sign-in through `/data` counts as well: the mark moves to the second market and the first
  // one's `qz_dev` is cleared, so only `qz_user=second` is left.
  await visit(second, '/data/admin/login?qz_user');
  assert.equal(await visit(first), '');
  assert.equal(await visit(second), 'qz_user=second');
});

test('an old copy of the market stands in while it is away, for an hour', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1e12 });
  let away = false;
  const market = await serve(t, (_req, res) => (away ? res.destroy() : res.end('front')));
  const base = await pageServer(t, { MARKET_BASE: market });
  await ask(base, '/market/');
  away = true;
  // After 20 minutes the copy is no longer fresh but may still stand in. Serving it doesn't renew
  // its age, so after two hours the fault shows as 502.
  t.mock.timers.setTime(1e12 + 20 * 60_000);
  const stale = await ask(base, '/market/');
  assert.deepEqual([stale.status, stale.text, stale.headers['x-davudov-cache']], [200, 'front', 'stale']);
  t.mock.timers.setTime(1e12 + 2 * 3_600_000);
  assert.equal((await ask(base, '/market/')).status, 502);
});

test('an installation without a data key claims the read-only one before its first call', async (t) => {
  const data = await serve(t, (req, res) => {
    const claim = req.url === '/data/v1/keys/base';
    // The claim is answered 50 ms late and other calls at once. A first call that didn't wait for
    // the key would arrive without it and read `undefined`.
    setTimeout(
      () => res.end(claim ? '{"data":{"key":"base"}}' : String(req.headers['x-data-api-key'])),
      claim ? 50 : 0,
    );
  });
  const base = await pageServer(t, { DATA_BASE: data });
  assert.equal((await ask(base, '/data/v1/x')).text, 'base');
});
