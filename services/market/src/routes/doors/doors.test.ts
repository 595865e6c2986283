/*
 * Puts a market in front of small upstream servers and checks what its doors let through: who gets
 * in, which headers pass, how faults are told and how large an upload may be. Every test starts
 * its own upstream and market. Expectations are mostly written as said gives them, a status
 * followed by a reason or by the target of a redirect; where it matters, the test also looks at
 * what reached the upstream.
 */
import assert from 'node:assert/strict';
import { request } from 'node:http';
import { test } from 'node:test';
import { readHeader } from '#common';
import type { ServiceRights } from '#contracts/market-people';
import { readBody } from '#server';
import { startUpstream } from '#tests/doubles/upstream';
import { admin, cookieOf, PASSWORD, said, startMarket } from '#tests/market/market';
import { serve } from '#tests/support';
import { signEnvPass } from '../../envpass.ts';
import * as users from '../../users.ts';

/**
 * Headers that a browser may send along but that must not reach a service; the loop over
 * behind.requests checks that they are gone.
 */
const BROWSER = { authorization: 'Basic abc', 'x-secret': '1' };

test('each door opens for its own right alone', async (t) => {
  const behind = await startUpstream(t);
  const page = { headers: { 'content-type': 'text/html', 'set-cookie': 'theirs=1' }, body: '<head></head>' };
  const data = { code: 0, data: {} };
  // The cookie set by /env/vms is there to be dropped: the administrator's reply further down must
  // show none.
  behind.replies = {
    'GET /env/vms': { body: data, headers: { 'set-cookie': 'theirs=1' } },
    'GET /env/console/': page,
    'GET /data/admin/': page,
    'GET /data/v1/keys': { body: data },
    'GET /release/console/': page,
    'GET /release/api/v1/admin/releases': { body: data },
  };
  const settings = { BASE: behind.url, TOKEN: 'machine' };
  // One upstream stands behind all three doors, with the same token. The data base ends in a
  // slash, so joining it carelessly would ask for //data/v1/keys and miss the prepared reply.
  const market = await startMarket(t, {
    MARKET_ENV_BASE: settings.BASE,
    MARKET_ENV_TOKEN: settings.TOKEN,
    MARKET_DATA_BASE: `${settings.BASE}/`,
    MARKET_DATA_ADMIN_TOKEN: settings.TOKEN,
    MARKET_RELEASE_BASE: settings.BASE,
    MARKET_RELEASE_TOKEN: settings.TOKEN,
  });
  // Calls and visits are in the order env, data, release, and the expected answers below follow
  // it. The data call is made under /market/data-admin/ but arrives as /data/v1/keys.
  const calls = ['/env/vms', '/market/data-admin/v1/keys', '/release/api/v1/admin/releases'];
  const visits = ['/env/console/?embed=1', '/data/admin', '/release/console/'];
  const signIn = (redirect: string) => `302 /market/user/?redirect=${encodeURIComponent(redirect)}`;
  // A row gives a right to one service at most, so a 200 may stand only in that service's column.
  // Refused calls name a reason, while the data and release pages send strangers to sign in and
  // show others a page with a bare 403.
  const cases: [who: string, rights: Partial<ServiceRights> | null, calls: string[], visits: string[]][] = [
    [
      'nobody',
      null,
      ['401 admin_required', '401 login_required', '401 login_required'],
      ['401 login_required', '302 /data/admin/login?redirect=%2Fdata%2Fadmin%2F', signIn('/release/console/')],
    ],
    [
      'none',
      { market: 'user' },
      ['403 env_forbidden', '403 data_forbidden', '403 release_forbidden'],
      ['403 env_forbidden', '403', '403'],
    ],
    ['env', { env: 'viewer' }, ['200', '403 data_forbidden', '403 release_forbidden'], ['200', '403', '403']],
    [
      'data',
      { data: 'viewer' },
      ['403 env_forbidden', '200', '403 release_forbidden'],
      ['403 env_forbidden', '200', '403'],
    ],
    [
      'release',
      { release: 'admin' },
      ['403 env_forbidden', '403 data_forbidden', '200'],
      ['403 env_forbidden', '403', '200'],
    ],
  ];
  for (const [who, rights, expectedCalls, expectedVisits] of cases) {
    const headers = rights ? (await market.person(`${who}@example.com`, rights)).headers : {};
    const ask = (paths: string[]) =>
      Promise.all(paths.map((path) => said(market.get(path, { ...headers, ...BROWSER }))));
    assert.deepEqual(await ask(calls), expectedCalls, who);
    assert.deepEqual(await ask(visits), expectedVisits, who);
  }
  const reply = await market.get('/env/vms', admin);
  assert.deepEqual([reply.headers.get('set-cookie'), reply.headers.get('cache-control')], [null, 'no-store']);
  // Covers everything that got through, the administrator's call included. The browser's
  // credentials and cookies are gone, and the market's own token stands in the header of one of
  // the services.
  for (const { headers } of behind.requests) {
    assert.deepEqual([headers.authorization, headers['x-secret'], headers.cookie], [undefined, undefined, undefined]);
    assert.ok([headers['x-env-token'], headers['x-data-admin'], headers['x-release-token']].includes('machine'));
  }

  // Asked without signing in, yet answered 404 and not 401: whether a path is open at all is
  // settled before who is asking.
  const closed = ['/data', '/market/data-admin/v1/', '/data/v1/', '/release/sha256/x', '/release/dl/'];
  for (const path of closed) assert.equal(await said(market.get(path)), '404 not_found', path);
  assert.match(
    (await market.get('/data')).body.message,
    /^该路径不在同源代理白名单：GET \/data（只开放 \/data\/admin\/、/,
  );
  // Without embed=1 the console's address only leads to /env/admin/, even for strangers; with it,
  // the same page asked for a right above.
  assert.equal(await said(market.get('/env/console/')), '302 /env/admin/');
});

test('whoever only looks changes no environment', async (t) => {
  // The upstream would accept the creation, so a refusal can only be the market's.
  const behind = await startUpstream(t, {
    'POST /env/vms': { status: 201, body: { code: 0 } },
    'GET /env/vms': { body: {} },
  });
  const market = await startMarket(t, { MARKET_ENV_BASE: behind.url, MARKET_ENV_PASS_SECRET: 'pass' });
  const { headers } = await market.person('viewer@example.com', { env: 'viewer' });
  const create = (who: Record<string, string>) => market.send('POST', '/env/vms', { name: 'a' }, who);
  assert.equal(await said(create(headers)), '403 readonly');
  // HEAD is turned down as a method, although the viewer may read the same path with GET.
  assert.equal(await said(market.send('HEAD', '/env/vms', undefined, headers)), '405');
  assert.equal(await said(create(admin)), '201');
  // signEnvPass runs in the test's own process, so the secret is set here too and must equal the
  // one given to the market. It is removed afterwards to keep it out of the other tests.
  process.env.MARKET_ENV_PASS_SECRET = 'pass';
  t.after(() => delete process.env.MARKET_ENV_PASS_SECRET);
  const pass = signEnvPass({ sub: 'usr-1', env: 'viewer' });
  assert.ok('token' in pass);
  // A viewer's pass in the cookie outweighs the administrator's credentials sent with it, so the
  // creation that has just succeeded is now refused.
  assert.equal(await said(create({ ...admin, cookie: `qz_env_admin=${pass.token}` })), '403 readonly');
  // Only the administrator's creation arrived; the two 403s and the 405 were answered without
  // asking the upstream.
  assert.deepEqual(
    behind.requests.map(({ method, body }) => [method, body?.name]),
    [['POST', 'a']],
  );
});

test('what goes wrong behind a door is told as what it is', async (t) => {
  const behind = await startUpstream(t, {
    'GET /env/vms': { status: 401, body: { code: 401, reason: 'env_token_invalid' } },
    'GET /env/apps/pump/api/me': { status: 401, body: { error: 'who are you' } },
    'GET /data/v1/keys': { status: 503, body: { code: 503, reason: 'busy' } },
  });
  const market = await startMarket(t, { MARKET_ENV_BASE: behind.url, MARKET_DATA_BASE: behind.url });
  // One byte over 2 MiB: 2 << 20 is 2,097,152, and the array holds 2,097,153.
  const big = new Uint8Array((2 << 20) + 1);
  // Two 401s part ways here: the env service's complaint about the market's token becomes a 502,
  // while that of an app under /env/apps/ passes as it is. The release door has no base in this
  // market, hence its 503.
  const cases: [method: string, path: string, body: unknown, expected: string][] = [
    ['GET', '/env/vms', undefined, '502 env_unreachable'], // else the operator would be signed out
    ['GET', '/env/apps/pump/api/me', undefined, '401 who are you'],
    ['GET', '/data/v1/keys', undefined, '503'],
    ['POST', '/data/v1/keys', big, '413 payload_too_large'],
    ['PATCH', '/env/vms', big, '413 payload_too_large'],
    ['GET', '/release/console/', undefined, '503 release_not_configured'],
    ['DELETE', '/data/admin/', undefined, '405 method_not_allowed'],
  ];
  for (const [method, path, body, expected] of cases) {
    assert.equal(await said(market.send(method, path, body, admin)), expected, `${method} ${path}`);
  }
  const fromApp = await market.get('/env/apps/pump/api/me', admin);
  assert.equal(fromApp.headers.get('content-security-policy'), 'sandbox'); // its pages must not act as the operator
  const { url } = await startUpstream(t);
  // Port 1 replaces the upstream's own port, on the expectation that nothing listens there and the
  // connection is refused.
  const dead = await market.restart({ MARKET_ENV_BASE: url.replace(/\d+$/, '1') });
  assert.equal(await said(dead.get('/env/vms', admin)), '502 env_unreachable');
  // The cause is found only in the log; the caller reads just env_unreachable.
  await dead.line(/\[market\] 环境管理代理不可达: ECONNREFUSED/);
});

test('the workbench comes without its token field, and learns who decides', async (t) => {
  // The two markers enclose what the market has to cut out, the field between them included.
  const typed = '<!-- LEGACY_TOKEN_UI_START: x --><input id="token"><!-- LEGACY_TOKEN_UI_END -->';
  const behind = await startUpstream(t, {
    'GET /data/admin/': { headers: { 'content-type': 'text/html' }, body: `<html><head></HEAD ><body>${typed}</body>` },
    'GET /data/v1/audit/export': { headers: { 'content-disposition': 'attachment', etag: 'x' }, body: 'a,b' },
    'POST /data/v1/requests/1/approve': { body: { code: 0 } },
  });
  const market = await startMarket(t, { MARKET_DATA_BASE: behind.url, MARKET_DATA_ADMIN_TOKEN: 'machine' });
  // An account has to be approved before it can sign in, and its right to data is given
  // separately. No name is passed, yet the sign-ins below use 李, the part before the @.
  const { user } = await users.register(market.dataRoot, { email: '李@example.com', password: PASSWORD });
  await users.decide(market.dataRoot, user.id, { decision: 'approve' });
  await users.setServices(market.dataRoot, user.id, { services: { data: 'admin' } });
  const form = (fields: Record<string, string>) =>
    market.send('POST', '/data/admin/login', new URLSearchParams(fields).toString(), {
      'content-type': 'application/x-www-form-urlencoded',
    });

  // A failed sign-in is an ordinary page with status 200. What was typed comes back escaped, so
  // the quote in it can't end the value attribute.
  const wrong = await form({ identifier: '"><b>', password: 'x', redirect: '/data/admin/?a=1' });
  assert.equal(wrong.status, 200);
  assert.match(wrong.body, /<div class="msg err" role="alert">账号或密码不对<\/div>[\s\S]*value="&quot;&gt;&lt;b&gt;"/);
  // 70,000 characters are more than the 65,536 bytes that a form may have.
  assert.match((await form({ identifier: 'x'.repeat(70_000), password: 'x' })).body, /提交内容过大/);
  // Each pair gives the place asked for and the place reached. Three leave the workbench or lead
  // back to the login and end at its start; the last stays inside and is percent-encoded.
  const places: [wanted: string, found: string][] = [
    ['/data/admin/?view=a#b', '/data/admin/?view=a#b'],
    ['/data/admin/../../market/console/', '/data/admin/'],
    ['//evil.example/data/admin', '/data/admin/'],
    ['/data/admin/login', '/data/admin/'],
    ['/data/admin/车站', '/data/admin/%E8%BD%A6%E7%AB%99'],
  ];
  for (const [redirect, found] of places)
    assert.equal(await said(form({ identifier: '李', password: PASSWORD, redirect })), `302 ${found}`);

  const browser = cookieOf(await form({ identifier: '李', password: PASSWORD }));
  // Someone already signed in isn't shown the form again.
  assert.equal(await said(market.get('/data/admin/login', browser)), '302 /data/admin/');
  const { body } = await market.get('/data/admin/', browser);
  // The script must land before the closing head tag even when that is written </HEAD >, and
  // nothing of the marked block may remain.
  assert.equal(body, '<html><head><script>window.__DAVUDOV_SSO__=true;</script></HEAD ><body></body>');
  await market.send('POST', '/market/data-admin/v1/requests/1/approve', {}, browser);
  // The last request is the approval just sent. It carries the machine's token and also the
  // person, whose name readHeader has to decode because it isn't ASCII.
  const { headers } = behind.requests.at(-1)!;
  assert.deepEqual([readHeader(headers['x-user-email']), headers['x-data-admin-token']], ['李', 'machine']);
  // The file's content-disposition has to survive the door, or the browser wouldn't save it as a
  // download.
  const file = await market.get('/market/data-admin/v1/audit/export', browser);
  assert.deepEqual([file.body, file.headers.get('content-disposition')], ['a,b', 'attachment']);
});

test('an installer passes in pieces, and one that is too large is stopped', async (t) => {
  // Counts the uploads that reach the upstream, to show which ones the market stopped by itself.
  let arrived = 0;
  const url = await serve(t, async (req, res) => {
    arrived++;
    // Answers without reading the body, so the market has to pass on a 409 that comes while 5 MiB
    // may still be on their way.
    if (req.headers['x-release-overwrite'] === 'no') return res.writeHead(409).end('{"error":"version_exists"}');
    const body = await readBody(req).catch(() => ''); // the market has stopped it
    res.end(JSON.stringify({ bytes: body.length, name: req.headers['x-release-filename'] }));
  });
  // The limit is 6 MiB, so an upload of 5 MiB passes and one of 7 MiB doesn't.
  const market = await startMarket(t, { MARKET_RELEASE_BASE: url, MARKET_RELEASE_MAX_UPLOAD: String(6 << 20) });
  const put = (size: number, headers = {}) =>
    market.send('PUT', '/release/api/v1/admin/releases/1.0.0', new Uint8Array(size), { ...admin, ...headers });
  const passed = await put(5 << 20, { 'x-release-filename': 'a.exe' });
  assert.deepEqual(passed.body, { bytes: 5 << 20, name: 'a.exe' });
  assert.equal(await said(put(5 << 20, { 'x-release-overwrite': 'no' })), '409 version_exists');
  assert.equal(await said(put(7 << 20)), '413 payload_too_large');
  // The two are the upload that passed and the one answered with version_exists; the 7 MiB upload
  // was refused by its declared size.
  assert.equal(arrived, 2, 'what says that it is too large is not sent on');

  // one that says nothing of its size
  const status = await new Promise<number | undefined>((resolve, reject) => {
    // Several writes without a content-length go out in chunks, so the market can only count what
    // comes in, and the seventh MiB exceeds the limit of six.
    const upload = request(`${market.url}/release/api/v1/admin/releases/1.0.0`, { method: 'PUT', headers: admin });
    // Whichever comes first settles the promise: once the 413 is there, an error from the
    // interrupted upload changes nothing. resume drains the reply, whose body isn't needed.
    upload.on('response', (reply) => resolve(reply.resume().statusCode)).on('error', reject);
    for (let i = 0; i < 7; i++) upload.write(new Uint8Array(1 << 20));
    upload.end();
  });
  assert.equal(status, 413);
});
