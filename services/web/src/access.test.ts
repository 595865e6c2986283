/*
 * Starts the web service for each test and sends it requests, with and without an access token
 * configured. The first test follows one login: the cookie it yields is carried to later requests,
 * and then to the service restarted under another token. The others look at what an open service
 * shows and refuses, and at how a configured address gets into the page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cookieOf } from '#tests/market/market';
import { startWebClient, TOKEN } from '#tests/web-client';

const LOGIN = `/login?token=${encodeURIComponent(TOKEN)}`;

test('only who knows the token gets anything', async (t) => {
  const web = await startWebClient(t, { WEB_AUTH_TOKEN: TOKEN, DATA_BASE: 'http://127.0.0.1:1' });
  const places = ['/', '/shell.html', '/web-chat.html', '/services', '/web/sessions', '/data/v1/keys', '/config/model'];
  for (const address of places) {
    // The cookie here holds the token itself. That must not do, because the service compares the
    // cookie with a signature made from the token.
    const { status, body } = await web.get(address, { cookie: `davudov_web=${encodeURIComponent(TOKEN)}` });
    assert.deepEqual([status, body], [401, '需要访问令牌：打开 /login?token=<WEB_AUTH_TOKEN>'], address);
  }
  const signedIn = await web.get(LOGIN);
  assert.deepEqual([signedIn.status, signedIn.headers.get('location')], [302, '/shell.html']);
  assert.match(signedIn.headers.get('set-cookie')!, /^davudov_web=[0-9a-f]{64}; Path=\/; HttpOnly; SameSite=Lax$/);
  const pass = cookieOf(signedIn);
  assert.equal((await web.get('/services', pass)).status, 200);
  assert.equal((await web.get('/services', { 'x-web-token': TOKEN })).status, 200);
  // The pass sent along is still valid, yet a missing or wrong token is refused and the cookie is
  // cleared as well.
  for (const address of ['/login', '/login?token=wrong']) {
    const refused = await web.get(address, pass);
    const body = { code: 401, reason: 'invalid_token', message: '访问令牌不正确' };
    assert.deepEqual(refused, { status: 401, body });
    assert.equal(refused.headers.get('set-cookie'), 'davudov_web=; Path=/; Max-Age=0');
  }
  // The signature depends on the token, so a new token ends the cookies given out under the old
  // one.
  const changed = await web.restart({ WEB_AUTH_TOKEN: 'another token' });
  assert.equal((await changed.get('/services', pass)).status, 401);
  assert.ok(![...web.output, ...changed.output].some((line) => line.includes(TOKEN)));
});

test('without a token the pages are open, and say what is set up', async (t) => {
  const web = await startWebClient(t, {
    DATA_BASE: 'http://127.0.0.1:1/',
    DATA_APIKEY: 'k',
    WEB_ENVIRONMENT_ID: 'sta',
  });
  // With no token configured there is nothing to log in with, so the login is refused although the
  // pages are open.
  assert.equal((await web.get(LOGIN)).status, 401);
  assert.deepEqual((await web.get('/services')).body.data, {
    configured: true,
    environmentId: 'sta',
    mode: 'web',
    data: { base: '/data', hasApiKey: true },
    center: { base: '' },
    env: { base: '', hasToken: false },
    chat: { enabled: true, model: 'station-model' },
  });
  assert.deepEqual((await web.get('/brand')).body, { code: 0, message: 'success', data: {} });
  assert.match((await web.get('/shell.html')).body, /data-web-shell="1"/);
  assert.equal((await web.get('/css/tokens.css')).headers.get('content-type'), 'text/css; charset=utf-8');
  // Two of these are broken percent encodings, which must end in the same 404 and not in a
  // failure. The last two hide slashes as %2f, so the client's URL parsing leaves them as they are
  // and the service has to deal with them.
  const missing = [
    '/css/',
    '/none.html',
    '/chat/stream',
    '/%',
    '/%E0%A4%A',
    '/..%2f..%2fpackage.json',
    '/%2Fetc/passwd',
  ];
  for (const address of missing) {
    const { status, body } = await web.get(address);
    assert.deepEqual([status, body.message], [404, '页面不存在'], address);
  }
  for (const [method, address] of [
    ['POST', '/config/model'],
    ['GET', '/config/runtime'],
    ['POST', '/chat'],
  ] as const) {
    const { status, body } = await web.send(method, address);
    assert.deepEqual([status, body.reason], [501, 'web_no_runtime'], address);
  }
});

test('the address of the market is written into the frame as text', async (t) => {
  const web = await startWebClient(t, { WEB_MARKET_URL: 'https://market.example/?a="><b>' });
  // An unescaped quote would end the attribute, and the tag after it would become part of the
  // page.
  assert.match((await web.get('/shell.html')).body, /content="https:\/\/market\.example\/\?a=&quot;&gt;&lt;b&gt;"/);
  await assert.rejects(
    web.restart({ WEB_MARKET_URL: 'javascript:alert(1)' }),
    /WEB_MARKET_URL 需为 http 或 https 地址/,
  );
});
