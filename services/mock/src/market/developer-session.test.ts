import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { resetServicesConfig, writeMarketSessionDoc } from '#profile';
import { startUpstream, type Upstream } from '#tests/doubles/upstream';
import { setEnv, tempDir } from '#tests/support';
import { signInWithCode, signOutOfMarket } from '../accounts/market-sign-in.ts';
import { clearDevSession, normalizeExpiresAt, readDevSession, storeDevSession } from './developer-session.ts';
import { ensureDevSession } from './developer-sign-in.ts';

const SSO = 'POST /market/api/v1/dev/sso';

async function signedIn(t: TestContext): Promise<{ market: Upstream; file: string }> {
  const folder = tempDir(t);
  const market = await startUpstream(t, {
    // The cookie and the profile repeat the token that was sent, so a test can tell from the
    // cookie whose session it holds.
    [SSO]: ({ headers }) => ({
      body: { ok: true, dev: { email: headers['x-davudov-token'] }, created: true, expiresAt: Date.now() + 3_600_000 },
      headers: { 'set-cookie': `qz_dev=dev-of-${headers['x-davudov-token']}; Path=/; HttpOnly` },
    }),
    'POST /market/api/v1/sso/exchange': ({ body }) => ({ body: { user: { email: body.code }, token: body.code } }),
  });
  setEnv(t, {
    DAVUDOV_INSTALL_DIR: folder,
    DAVUDOV_USERDATA: path.join(folder, 'user'),
    MARKET_BASE: market.url,
    CENTER_BASE: undefined,
    DAVUDOV_MARKET_SESSION: undefined,
    DAVUDOV_MARKET_SESSION_FILE: undefined,
  });
  resetServicesConfig();
  // The store also keeps a copy in the module's memory, which would outlive the temporary folder
  // and leak from one test into the next.
  clearDevSession();
  t.after(() => clearDevSession());
  writeMarketSessionDoc({ user: { email: 'a@x' }, token: 'a@x', at: Date.now() });
  return { market, file: path.join(folder, 'var/market/dev-session.json') };
}

test('a signed-in user becomes a developer with one exchange, however many ask', async (t) => {
  const { market, file } = await signedIn(t);
  const [first, second] = await Promise.all([ensureDevSession(), ensureDevSession()]);
  assert.equal(first.ok && first.session.cookie, 'qz_dev=dev-of-a@x');
  assert.deepEqual(second, first);
  assert.equal((await ensureDevSession()).ok, true);
  // Three asks, one request: the first two share the running exchange, the third finds the stored
  // session.
  assert.equal(market.requests.length, 1);
  // The mask drops the file type bits. Only the owner may read the file, as it holds the cookie.
  assert.equal(fs.statSync(file).mode & 0o777, 0o600);
  assert.equal(fs.statSync(path.dirname(file)).mode & 0o777, 0o700);
});

test('a session that came with the sign-in ends with it; one with a password of its own stays', async (t) => {
  const { market } = await signedIn(t);
  await ensureDevSession();
  await signInWithCode('a@x');
  assert.equal(readDevSession()?.cookie, 'qz_dev=dev-of-a@x', 'the same user again');
  await signInWithCode('b@x');
  // Another user's sign-in ends the session that came with the first one; the same user's, above,
  // did not.
  assert.equal(readDevSession(), null);
  const next = await ensureDevSession();
  assert.equal(next.ok && next.session.cookie, 'qz_dev=dev-of-b@x');
  signOutOfMarket();
  assert.equal(readDevSession(), null);
  const refused = await ensureDevSession();
  assert.deepEqual(!refused.ok && [refused.status, refused.reason], [401, 'need_login']);
  // Without `auto` it counts as a session with a password of its own, which a sign-out passes
  // over.
  storeDevSession({ cookie: 'qz_dev=own', marketBase: market.url });
  signOutOfMarket();
  assert.equal(readDevSession()?.cookie, 'qz_dev=own');
});

test('an answer for somebody who has signed out meanwhile is not kept', async (t) => {
  const { market } = await signedIn(t);
  const answer = market.replies[SSO] as (request: unknown) => object;
  // Signs out while the exchange is under way, then answers as if nothing had happened. The token
  // no longer matches the one that was sent, so the exchange starts over, finds no token and ends
  // with need_login.
  market.replies[SSO] = (request) => {
    signOutOfMarket();
    return answer(request);
  };
  const result = await ensureDevSession();
  assert.equal(!result.ok && result.reason, 'need_login');
  assert.equal(readDevSession(), null);
});

test('a session serves only until its end, and only for the market that gave it', async (t) => {
  const { market, file } = await signedIn(t);
  // The slash at the end must not make the market look like another one, and the end is given as
  // digits in a string.
  storeDevSession({ cookie: 'qz_dev=1', marketBase: `${market.url}/`, expiresAt: String(Date.now() + 60_000) });
  assert.ok(readDevSession());
  // The end itself is already too late: a session whose end equals now is refused.
  assert.equal(readDevSession(Date.now() + 60_000), null);
  // This address takes precedence over MARKET_BASE, so the stored session now belongs to a foreign
  // market.
  setEnv(t, { CENTER_BASE: 'http://other-market' });
  resetServicesConfig();
  assert.equal(readDevSession(), null);
  setEnv(t, { CENTER_BASE: '', MARKET_BASE: undefined });
  resetServicesConfig();
  assert.ok(readDevSession(), 'without a configured market, a session names its own');
  // The file stays with no content, and the copy in memory is dropped as well, so nothing is left
  // to fall back on.
  clearDevSession('empty');
  assert.equal(fs.readFileSync(file, 'utf8'), '');
  assert.equal(readDevSession(), null);
});

test('the exchange tells why it failed', async (t) => {
  const { market } = await signedIn(t);
  // Each case holds the market's reply, then the expected status, reason and message. The market's
  // own words win where it gives some, except after a 401; the last case succeeds but brings no
  // cookie.
  const cases: [object, number, string, string][] = [
    [{ status: 401, body: {} }, 401, 'user_session_expired', '客户端账号登录已过期，请重新登录客户端账号'],
    [{ status: 403, body: { error: 'dev_forbidden', message: '没有权限' } }, 403, 'dev_forbidden', '没有权限'],
    [{ status: 500, body: 'oops' }, 500, 'dev_sso_failed', '换取开发者会话失败（HTTP 500）'],
    [{ body: { ok: true } }, 502, 'market_bad_response', '应用中心未下发开发者会话 Cookie（qz_dev）'],
  ];
  for (const [reply, ...expected] of cases) {
    market.replies[SSO] = reply;
    // A failure isn't remembered, so every round asks the market again.
    const result = await ensureDevSession();
    assert.deepEqual(!result.ok && [result.status, result.reason, result.message], expected);
  }
  assert.equal(readDevSession(), null);
});

test('the end of a session is understood in milliseconds and as a date', () => {
  const iso = '2027-01-02T03:04:05.000Z';
  // Zero is no valid end, and thirty nines lie beyond the largest time a Date can hold, where
  // toISOString would throw.
  for (const [given, expected] of [
    [Date.parse(iso), iso],
    [String(Date.parse(iso)), iso],
    [iso, iso],
    ['', null],
    [undefined, null],
    ['soon', null],
    [0, null],
    ['9'.repeat(30), null],
  ]) {
    assert.equal(normalizeExpiresAt(given), expected);
  }
});
