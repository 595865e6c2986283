/*
 * Checks under whose authority data is read and how long a token for it is reused. The first two
 * tests send requests through a gateway with a data service behind it and look at the
 * `x-davudov-auth` header to see which credential was used. The exchange tests call `mintAppToken`
 * directly against a market with set replies, with the environment pointed at a temporary folder.
 * As stored tokens belong to the module and not to a test, `startExchange` also clears them
 * afterwards. The last test covers only the naming of the app.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { resetServicesConfig, writeMarketSessionDoc } from '#profile';
import { startDataService } from '#tests/doubles/data-service';
import { startUpstream, type UpstreamReply } from '#tests/doubles/upstream';
import { setEnv, tempDir } from '#tests/support';
import { startPublisher, writeApp } from '../apps.fixture.ts';
import { detectAppName } from './caller.ts';
import { invalidateAppTokens, mintAppToken } from './tokens.ts';

const [PUMP, FAN] = ['K0801AB-DUV-01-02', 'K0801AB-FAN-01'];

async function startProject(t: TestContext) {
  const data = await startDataService(t);
  // The client's key opens both devices. When an app is refused one of them, the refusal must
  // therefore come from the app's own key.
  const client = data.issue('client', [PUMP, FAN], 'dev');
  const { gateway, market } = await startPublisher(t, { DATA_BASE: data.url, DATA_APIKEY: client.key }, { data });
  return { data, client, gateway, market };
}

test('an app’s key opens its own data and nothing else, and no app passes for the client', async (t) => {
  const { data, gateway } = await startProject(t);
  const [pump, fan] = [data.issue('pump-a', [PUMP]), data.issue('fan-a', [FAN])];
  writeApp(gateway, '水泵', { 'app.json': { dataKeyId: pump.keyId }, 'adopted.json': { appId: 'pump-a' } });
  writeApp(gateway, 'fan', { 'app.json': { appId: 'fan-a', dataKeyId: fan.keyId } });
  writeApp(gateway, 'keyless', { 'app.json': { name: 'no key' } });
  // It names the key of another app under its own identity, and the exchange has to notice the
  // mismatch.
  writeApp(gateway, 'thief', { 'app.json': { appId: 'thief', dataKeyId: pump.keyId } });

  // The headers that a browser sends along from a page of the gateway itself.
  const page = (path: string) => ({ referer: `${gateway.url}${path}`, 'sec-fetch-site': 'same-origin' });
  const read = async (headers: Record<string, string>, deviceCode = PUMP) => {
    const params = { deviceCode };
    // The same question goes through the older entry and the direct one, and both must give the
    // same result and the same kind of credential.
    const sent = [
      await gateway.send('POST', '/cap/invoke', { capId: 'device.get_properties', params }, headers),
      await gateway.send('POST', '/data/v1/capabilities/device.get_properties/invoke', params, headers),
    ];
    const [old, direct] = sent.map((reply) => [
      reply.status === 200 ? reply.body.data.deviceCode : reply.body.reason,
      reply.headers.get('x-davudov-auth'),
    ]);
    assert.deepEqual(old, direct, 'both entries judge alike');
    return direct;
  };
  // The folder's name in percent-encoding, as a browser puts it into an address; it has to be
  // decoded before the app is found.
  const own = page('/apps/%E6%B0%B4%E6%B3%B5/file?path=index.html');
  assert.deepEqual(await read(own), [PUMP, 'app-token']);
  assert.deepEqual(await read(own, FAN), ['out_of_scope', 'app-token']);
  assert.deepEqual(await read({ 'x-davudov-app': 'fan' }, FAN), [FAN, 'app-token']);
  assert.deepEqual(await read(page('/apps/keyless/file')), [PUMP, 'client-key']);
  assert.deepEqual(await read(page('/apps/thief/file')), ['app_mismatch', null]);
  assert.deepEqual(await read({}), [PUMP, 'client-key'], 'a program is the user');

  // These come from a browser or a page, but no app can be told from them. '/apps/keyless' lacks
  // the slash after the name that the pattern asks for. They must be refused and not fall back to
  // the client's key, which only a caller without such headers gets.
  const nameless: Record<string, string>[] = [
    page('/'),
    page('/apps/keyless'),
    { 'sec-fetch-site': 'same-origin' },
    { origin: gateway.url },
  ];
  for (const headers of nameless) assert.deepEqual(await read(headers), ['app_key_required', null]);
  assert.deepEqual(await read({ ...nameless[3], 'x-davudov-app': 'nobody' }), ['app_not_found', null]);
  // The path is made into a plain name before the lookup, so it doesn't lead to the app 'fan',
  // which does exist.
  assert.deepEqual(await read({ 'x-davudov-app': '../../fan' }, FAN), ['app_not_found', null]);
  assert.equal((await gateway.get('/catalog/v1/systems', nameless[2])).status, 400);

  // Both keys are revoked after tokens were issued under them. The stored token is still sent, and
  // the data service turns it down by its key; with `force` a new exchange is tried, and that is
  // refused with 403.
  pump.revoked = fan.revoked = true;
  assert.deepEqual(await read(own), ['key_revoked', 'app-token'], 'although its token still runs');
  const renewed = await gateway.send('POST', `/apps/${encodeURIComponent('水泵')}/data-token`, { force: true });
  assert.deepEqual([renewed.status, renewed.body.reason], [403, 'key_revoked']);
});

test('downloads and connectors pass as they are, and apps get no data while nobody is signed in', async (t) => {
  const { data, gateway } = await startProject(t);
  const { keyId } = data.issue('pump', [PUMP]);
  writeApp(gateway, 'pump', { 'app.json': { dataKeyId: keyId } });
  const gaps = await gateway.get('/catalog/gaps?format=csv');
  assert.match(gaps.body, /^系统,缺口\r\n/);
  assert.equal(gaps.headers.get('content-type'), 'text/csv; charset=utf-8');
  assert.equal(gaps.headers.get('content-disposition'), 'attachment; filename="catalog-gaps.csv"');
  // Without a connector token the registration gets 401, with one 201, so the caller's header must
  // reach the service and nothing is put in its place.
  const register = (headers = {}) => gateway.send('POST', '/connectors/register', { id: 'c' }, headers);
  assert.equal((await register()).status, 401);
  assert.equal((await register({ 'x-connector-token': 'pass' })).status, 201);

  await gateway.send('POST', '/auth/logout');
  const { status, body } = await gateway.get('/data/v1/capabilities', { 'x-davudov-app': 'pump' });
  // The app has a key, but an exchange needs a signed-in user, so it ends before the market is
  // asked.
  assert.deepEqual([status, body.reason], [401, 'login_required']);
});

const TOKEN = 'POST /market/api/v1/apps/pump/data-token';

/** The modules themselves, with a market that answers as it is told. */
async function startExchange(t: TestContext) {
  const folder = tempDir(t);
  let count = 0;
  const market = await startUpstream(t, {
    // The number in the token counts the exchanges, so a test can see from the token alone whether
    // the market was asked again.
    [TOKEN]: () => ({ body: { ok: true, token: `token-${++count}`, expiresIn: 900 } }),
  });
  setEnv(t, {
    DAVUDOV_INSTALL_DIR: folder,
    DAVUDOV_USERDATA: folder,
    DAVUDOV_MARKET_SESSION_FILE: undefined, // else all tests of this machine would write the same one
    DAVUDOV_WORKSPACE: folder,
    DAVUDOV_SYSTEM_KEY_ID: 'k_system',
    CENTER_BASE: market.url,
  });
  // Has to follow `setEnv`, so that the settings are read from the new environment.
  resetServicesConfig();
  t.after(() => {
    invalidateAppTokens('pump');
    resetServicesConfig();
  });
  writeMarketSessionDoc({ user: { email: 'a@x' }, token: 'a', at: Date.now() });
  // The manifest names no key, so tokens are minted under the system key 'k_system'.
  writeApp({ workspace: folder }, 'pump', { 'app.json': { name: '水泵' } });
  return market;
}

test('one exchange serves everybody until shortly before the token ends', async (t) => {
  const market = await startExchange(t);
  const tokenNow = async (force?: boolean) => {
    const found = await mintAppToken('pump', force);
    return found.ok ? [found.token, found.cached ?? false] : [found.reason];
  };
  const start = Date.now();
  // Only `Date` is mocked. Real timers go on, which the requests to the market may need.
  t.mock.timers.enable({ apis: ['Date'], now: start });
  // `force` passes over a stored token but not over an exchange that is under way. The second call
  // joins the first, and neither result is marked as cached.
  const [first, second] = await Promise.all([tokenNow(), tokenNow(true)]);
  assert.deepEqual(
    [first, second],
    [
      ['token-1', false],
      ['token-1', false],
    ],
  );
  assert.deepEqual(market.requests[0]!.body, { keyId: 'k_system' });
  // A token lasts 900 s and is given up 30 s before its end. After 869 s there are 31 s left and
  // it is reused; after 870 s exactly 30 s are left, which is not more than the margin, so a new
  // one is fetched.
  t.mock.timers.setTime(start + 869_000);
  assert.deepEqual(await tokenNow(), ['token-1', true]);
  t.mock.timers.setTime(start + 870_000);
  assert.deepEqual(await tokenNow(), ['token-2', false]);
  assert.deepEqual(await tokenNow(true), ['token-3', false]);
  invalidateAppTokens('pump');
  assert.deepEqual(await tokenNow(), ['token-4', false]);
  // 'token-4' ends 1770 s after `start`. Seen from a day earlier it has 88,170 s left, more than
  // the 900 s it was given, so it is dropped.
  t.mock.timers.setTime(start - 86_400_000);
  assert.deepEqual(await tokenNow(), ['token-5', false], 'the clock was put back');

  // Another project's data service must not get to see this one's token.
  const other = await startUpstream(t, { [TOKEN]: { body: { token: 'other' } } });
  setEnv(t, { CENTER_BASE: other.url });
  resetServicesConfig();
  // The market's address is part of the key under which a token is stored, so 'token-5' isn't
  // found here although it hasn't ended.
  assert.deepEqual(await tokenNow(), ['other', false]);
});

test('a market that gives no token is told apart from one that refuses', async (t) => {
  const market = await startExchange(t);
  // A 200 without a token becomes 502, since a page must not take it for success, while 403 and
  // 500 stay as they are. The market's reason and message are used where it gives them. Failures
  // aren't stored, so each row asks anew.
  const cases: [UpstreamReply, number, string, string][] = [
    [{ body: { ok: true } }, 502, 'token_failed', '换取数据 token 失败（HTTP 200）'],
    [{ status: 403, body: { error: 'key_invalid', message: '不可用' } }, 403, 'key_invalid', '不可用'],
    [{ status: 500, body: '<h1>' }, 500, 'token_failed', '换取数据 token 失败（HTTP 500）'],
  ];
  for (const [reply, ...expected] of cases) {
    market.replies[TOKEN] = reply;
    const found = await mintAppToken('pump');
    assert.deepEqual(!found.ok && [found.status, found.reason, found.message], expected);
  }
  market.replies[TOKEN] = { body: { token: 'x', keyId: 'k_1', environmentId: 'east' } };
  const found = await mintAppToken('pump');
  assert.ok(found.ok);
  // The missing lifetime becomes 900 s, and the key id from the reply replaces 'k_system'. The
  // source stays 'system', because it is settled from the manifest before the exchange.
  assert.deepEqual([found.expiresIn, found.keyId, found.environmentId, found.source], [900, 'k_1', 'east', 'system']);
});

test('an app is known by its header, else by the page that asks', () => {
  // In the second case `%2F` is decoded only after the path was split, so the slash belongs to the
  // name and becomes '_'. The third shows that the header wins over the page and is tidied as
  // well. `%E6` alone is an incomplete character and 'pump' is no address, so both name no app.
  const cases: [Record<string, string>, string][] = [
    [{ referer: 'http://127.0.0.1:18080/apps/pump/file?path=a' }, 'pump'],
    [{ referer: 'http://127.0.0.1:18080/apps/%E6%B3%B5%2F../file' }, '泵_..'],
    [{ 'x-davudov-app': ' ..a:b ', referer: 'http://127.0.0.1/apps/pump/file' }, 'a_b'],
    [{ referer: 'http://127.0.0.1:18080/apps/pump' }, ''],
    [{ referer: 'http://127.0.0.1:18080/apps/%E6/file' }, ''],
    [{ referer: 'pump' }, ''],
    [{}, ''],
  ];
  for (const [headers, name] of cases) assert.equal(detectAppName({ headers }), name, JSON.stringify(headers));
});
