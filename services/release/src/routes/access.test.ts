/*
 * Runs the release service with different account and token settings and checks who may log in and
 * who may reach administration. The first test follows a session from login through cookie, origin
 * and logout to the audit trail; the others cover the lock after repeated failures and a service
 * without credentials. Order matters inside the tests, since audit entries and failed attempts add
 * up in the running service.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256 } from '#common';
import { startReleases } from '#tests/releases';

const ME = '/release/api/v1/auth/me';
const LOGIN = '/release/api/v1/auth/login';
const LIST = '/release/api/v1/admin/releases';
const TOKEN = { 'x-release-token': 'release-token' };

test('people log in with an account, programs with the token, and nobody else gets in', async (t) => {
  const listed = sha256('listed');
  // Blanks around name and hash are tolerated, as li shows, while broken with its short hash lets
  // nobody in, not even with an empty password.
  const service = await startReleases(t, {
    RELEASE_ADMIN_PASSWORD: 'single',
    RELEASE_ADMIN_USERS: `admin:${listed.toUpperCase()}, li : ${listed},broken:12,:${listed}`,
  });
  const { get } = service;
  // The empty token makes sure that the account alone is judged.
  const post = (body: unknown, headers = {}) =>
    service.send('POST', LOGIN, body, { 'x-release-token': '', ...headers });
  const cases: [body: unknown, status: number][] = [
    [{ username: 'admin', password: 'single' }, 401], // the list goes before the single account
    [{ username: 'li', password: 'listed ' }, 401],
    [{ username: 'broken', password: '' }, 401],
    ['[', 401],
    [{ username: ' li ', password: 'listed' }, 200],
  ];
  for (const [body, status] of cases) assert.equal((await post(body)).status, status);

  const { headers, body } = await post({ username: 'li', password: 'listed' }, { 'x-forwarded-proto': 'https' });
  // 43200 seconds are 12 hours; the Max-Age of the cookie must agree.
  assert.deepEqual(body, { ok: true, user: 'li', expiresIn: 43200 });
  const set = headers.get('set-cookie')!;
  // The login was marked as https by x-forwarded-proto and its cookie carries Secure; the logout
  // below goes without both.
  assert.match(set, /^qr_session=li\.\d{13}\.[\w-]{43}; Path=\/; HttpOnly; SameSite=Lax; Max-Age=43200; Secure$/);
  const cookie = set.split(';')[0]!;
  assert.deepEqual((await get(ME, { cookie })).body, { ok: true, user: 'li' });
  // Raises the first of the 13 digits to 9 and keeps the last part of the cookie, which then no
  // longer fits and must be refused.
  const later = cookie.replace(/\.\d(\d{12})\./, '.9$1.');
  // A wrong x-release-token is not made good by a right bearer token, but a valid cookie beside it
  // still opens the list.
  const who: [headers: Record<string, string>, status: number][] = [
    [{}, 401],
    [{ cookie }, 200],
    [{ cookie: later }, 401],
    [{ 'x-release-token': 'release-token' }, 200],
    [{ authorization: 'bearer release-token' }, 200],
    [{ 'x-release-token': 'wrong', authorization: 'Bearer release-token' }, 401],
    [{ 'x-release-token': 'wrong', cookie }, 200],
  ];
  for (const [given, status] of who) assert.equal((await get(LIST, given)).status, status, JSON.stringify(given));
  const step = `${LIST}/1.0.0-dev.1/submit`;
  // 404 means that the request got past the access check and found no such build; 401 stops it
  // before that.
  const pages: [origin: string, status: number][] = [
    [service.url, 404],
    ['http://127.0.0.1:1', 401], // a page on another port gets the cookie sent along
  ];
  for (const [origin, status] of pages) {
    const headers = { 'x-release-token': '', cookie, origin };
    assert.equal((await service.send('POST', step, {}, headers)).status, status, origin);
  }
  assert.deepEqual((await get(ME, { 'x-release-token': 'release-token' })).body, {
    ok: true,
    user: 'market-admin',
    role: 'admin',
  });
  const out = await service.send('POST', '/release/api/v1/auth/logout');
  assert.equal(out.headers.get('set-cookie'), 'qr_session=; Path=/; HttpOnly; SameSite=Lax; Max-Age=0');

  // The two newest entries are the two successful logins of li, so nothing done since, the logout
  // included, has added one.
  const { items } = (await service.send('GET', '/release/api/v1/admin/audit?limit=2')).body;
  assert.deepEqual(
    items.map(({ ts: _, ...entry }: { ts: string }) => entry),
    Array(2).fill({ action: 'login', version: null, actor: 'li', ip: '127.0.0.1' }),
  );
});

test('guessing locks the client that guesses, as a trusted proxy names it', async (t) => {
  const service = await startReleases(t, { RELEASE_ADMIN_PASSWORD: 'pw', RELEASE_TRUSTED_PROXIES: '127.0.0.1' });
  const attempt = async (password: string, client: string) => {
    // Both clients share the first address, so the lock has to go by the last one in the header.
    const headers = { 'x-forwarded-for': `1.1.1.1, ${client}` };
    const { status, body } = await service.send('POST', LOGIN, { username: 'admin', password }, headers);
    return [status, body.message];
  };
  for (let i = 0; i < 5; i++) assert.equal((await attempt('no', '10.0.0.1'))[0], 401);
  // Five failures are answered with 401 each; the sixth attempt gets 429 although its password is
  // right.
  assert.deepEqual(await attempt('pw', '10.0.0.1'), [429, '失败次数过多，请 1 分钟后再试']);
  assert.equal((await attempt('pw', '10.0.0.2'))[0], 200);

  // A name of 100000 characters must end up in the audit trail cut to 120.
  await service.send('POST', LOGIN, { username: 'x'.repeat(1e5), password: 'no' });
  const [last] = (await service.get('/release/api/v1/admin/audit?limit=1', TOKEN)).body.items;
  assert.deepEqual([last.action, last.actor], ['login_failed', 'x'.repeat(120)]);
});

test('without token and accounts administration stays closed', async (t) => {
  const { get, send } = await startReleases(t, { RELEASE_ADMIN_TOKEN: '' });
  // 503 and not 401: no credential could open administration here, so it is reported as switched
  // off.
  const closed = await get(LIST, { 'x-release-token': '' });
  assert.deepEqual([closed.status, closed.body.error], [503, 'writes_disabled']);
  const login = await send('POST', LOGIN, {});
  assert.deepEqual([login.status, login.body.error], [503, 'login_disabled']);
});
