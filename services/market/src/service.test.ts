/*
 * Checks how the market reads its settings and how it answers over HTTP. The first test hands
 * plain objects to `readSettings`; the others start a market with `startMarket`, give it variables
 * where the case needs them, and look at status, headers and body of its replies. Most
 * expectations stand in tables whose rows run one after another against the same market, so no row
 * may leave something behind that a later one would notice.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startMarket } from '#tests/market/market';
import { readSettings } from './settings.ts';

test('settings that are empty or make no sense count as unset', () => {
  const usual = readSettings({});
  // An empty string falls back like a missing variable, and a size counts only when it is above
  // zero. Comparing the whole object also shows that no other setting moved.
  assert.deepEqual(
    readSettings({ MARKET_PORT: '', MARKET_MAX_UPLOAD: '-1', MARKET_RELEASE_MAX_UPLOAD: 'much' }),
    usual,
  );
  // 64 << 20 is 67,108,864 bytes, the usual 64 MiB.
  assert.deepEqual(
    [usual.port, usual.maxUpload, usual.downloadPolicy, usual.devUpload],
    [8091, 64 << 20, 'open', true],
  );

  const {
    admin: first,
    downloadPolicy,
    data,
    devUpload,
  } = readSettings({
    MARKET_CONSOLE_BASIC: 'boss:secret:with colon',
    MARKET_DOWNLOAD_POLICY: 'USERS',
    MARKET_DEV_UPLOAD: '0',
    DATA_BASE: 'http://data.example//',
    DATA_ADMIN_TOKEN: 'shared',
    MARKET_DATA_ADMIN_TOKEN: 'own',
  });
  // Only the first colon separates user and password, so later ones stay in the password. The
  // administrator takes this pair because neither `MARKET_ADMIN_USER` nor `MARKET_ADMIN_PASS` is
  // set.
  assert.deepEqual(first, { user: 'boss', pass: 'secret:with colon' });
  assert.deepEqual([downloadPolicy, devUpload], ['users', false]);
  // Both slashes at the end go, and the market's own token wins over the shared one.
  assert.deepEqual(data, { base: 'http://data.example', token: 'own' });

  const grantsBase = (more: object) =>
    readSettings({ MARKET_DATA_BASE: 'http://data.example', ...more }).review.grantsBase;
  // The data service is asked about grants only when an internal token is set and no folder is
  // named; otherwise the base stays empty and the ledger counts.
  assert.equal(grantsBase({}), '');
  assert.equal(grantsBase({ DATA_INTERNAL_TOKEN: 'x' }), 'http://data.example');
  assert.equal(grantsBase({ DATA_INTERNAL_TOKEN: 'x', DATA_DIR: '/ledger' }), '');
});

test('each request gets one clear answer, whatever it asks for', async (t) => {
  const market = await startMarket(t);
  const tooLong = JSON.stringify({ email: 'x'.repeat(1 << 20) });
  // The JSON around the address takes 12 bytes, so this body is exactly 1,048,576 bytes and still
  // gets read, while `tooLong` has 12 more and fails before its address is looked at.
  const longest = JSON.stringify({ email: 'x'.repeat((1 << 20) - JSON.stringify({ email: '' }).length) });
  const register = '/market/api/v1/users/register';
  const cases: [method: string, path: string, status: number, said: string | null, body?: string][] = [
    ['POST', '/market', 302, '/market/'],
    ['GET', '/', 302, '/market/'],
    ['GET', '/market/keys', 302, '/market/console/#/keys'],
    ['HEAD', '/market/', 404, null],
    ['OPTIONS', '/env/vms', 403, 'cors_disabled'],
    ['GET', '/nowhere', 404, 'not_found'],
    ['GET', '/market/assets/mark-teal.png', 200, null],
    ['GET', '/market/assets/', 404, 'not_found'],
    ['GET', '/market/assets/..%2fsrc%2fserver.ts', 403, 'forbidden'],
    ['GET', '/center/assets/', 403, 'forbidden'],
    ['GET', '/center/assets/retired.html', 404, 'not_found'],
    ['PATCH', '/market/api/v1/users/me', 404, 'not_found'],
    ['GET', '/market/api/v1/users/%zz', 500, 'internal_error'],
    ['POST', register, 400, 'bad_email', ''],
    ['POST', register, 400, 'bad_email', '{"email":'],
    ['POST', register, 400, 'bad_email', 'null'],
    ['POST', register, 400, 'bad_email', longest],
    ['POST', register, 500, 'internal_error', tooLong],
  ];
  for (const [method, target, status, said, body] of cases) {
    const reply = await market.send(method, target, body);
    // A redirect is judged by where it leads, other replies by their error code; null stands for a
    // reply without one, such as an image.
    const found = reply.status === 302 ? reply.headers.get('location') : (reply.body.error ?? null);
    assert.deepEqual([reply.status, found], [status, said], `${method} ${target}`);
    assert.equal(reply.headers.get('x-content-type-options'), status === 302 ? null : 'nosniff', target);
    // With no `MARKET_CORS_ORIGIN`, no reply may invite other origins, not even the one to
    // OPTIONS.
    assert.equal(reply.headers.get('access-control-allow-origin'), null);
  }
  assert.equal((await market.get('/nowhere')).body.message, '未映射路径：GET /nowhere');
  const { apps, writes, trust, environmentId } = (await market.get('/market/api/v1/health')).body;
  assert.deepEqual([apps, writes, trust, environmentId], [0, 'enabled', 'missing', 'dev']);
});

test('pages of other origins change nothing, but for the one that the operator names', async (t) => {
  const market = await startMarket(t, { MARKET_CORS_ORIGIN: 'https://friend.example' });
  // The market's own origin has to be built from the address that it got at the start.
  const host = new URL(market.url).host;
  // The origin `null` passes only when the browser also says same-origin, and a request without an
  // origin fails once the browser calls it cross-site.
  const cases: [who: string, headers: Record<string, string>, isLetIn: boolean][] = [
    ['a program', {}, true],
    ['the market’s own page', { origin: `http://${host}` }, true],
    ['a form of a page that tells no referrer', { origin: 'null', 'sec-fetch-site': 'same-origin' }, true],
    ['its page behind a proxy', { origin: 'https://market.example', 'x-forwarded-host': 'market.example' }, true],
    ['the friend', { origin: 'https://friend.example', 'sec-fetch-site': 'cross-site' }, true],
    ['a website', { origin: 'https://evil.example' }, false],
    ['a program’s page on the same machine', { origin: 'http://127.0.0.1:1', 'sec-fetch-site': 'same-site' }, false],
    ['an app in a sandbox', { origin: 'null' }, false],
    ['a website that hides', { 'sec-fetch-site': 'cross-site' }, false],
  ];
  for (const [who, headers, isLetIn] of cases) {
    // Logging out serves as the probe: it is a POST that answers 200 even without a session, so a
    // 403 can only come from the origin check.
    const { status, body } = await market.send('POST', '/market/api/v1/users/logout', '{}', headers);
    assert.deepEqual([status, body.error], isLetIn ? [200, undefined] : [403, 'foreign_origin'], who);
  }
  const preflight = await market.send('OPTIONS', '/env/vms', undefined, { origin: 'https://evil.example' });
  assert.equal(preflight.status, 204);
  // The reply names the friend whoever asks; the browser compares that with the page's origin and
  // keeps the other website out.
  assert.equal(preflight.headers.get('access-control-allow-origin'), 'https://friend.example');
});

test('the console’s pages can have a gate of their own', async (t) => {
  const market = await startMarket(t, { MARKET_CONSOLE_BASIC: 'boss:secret:2' });
  const ask = async (target: string, password?: string) => {
    // The scheme is in lower case on purpose: HTTP lets clients write it either way.
    const headers = password && { authorization: `basic ${Buffer.from(`boss:${password}`).toString('base64')}` };
    return market.get(target, headers || {});
  };
  // The file doesn't exist, yet the answer is 401: the gate stands before the lookup. With the
  // right password the same path gives 404.
  const closed = await ask('/market/console/assets/none.js');
  assert.deepEqual([closed.status, closed.body], [401, 'Unauthorized']);
  assert.match(closed.headers.get('www-authenticate')!, /^Basic realm="davudov-market-console"/);
  assert.equal((await ask('/market/console/', 'secret')).status, 401);
  assert.equal((await ask('/market/console/assets/none.js', 'secret:2')).status, 404);
  // The API lies outside the gate, so any answer but the gate's own will do.
  assert.notEqual((await ask('/market/api/v1/dev/me')).body, 'Unauthorized');
});

test('the market doesn’t start by halves', async (t) => {
  await assert.rejects(startMarket(t, { MARKET_TRUST_PUB: '/nowhere.pem' }), /无法读取 MARKET_TRUST_PUB/);
  // 99999 is above 65535, the highest port there is.
  await assert.rejects(startMarket(t, { MARKET_PORT: '99999' }), /port|端口/i);
  const market = await startMarket(t);
  assert.equal(await market.stop(), 0);
});
