/*
 * Drives sign-in through the market from outside: startClient starts a gateway beside a scripted
 * upstream that plays both the market and the data service, and the tests talk to the gateway over
 * HTTP. Usually a test hands a code to the callback, which the gateway exchanges for a user and a
 * token before it asks for the project key. Results are read from /auth/status, the stored files
 * and the requests that the upstream recorded. Replies may be swapped while a test runs, so the
 * order of swaps and requests matters. The last two tests also call account functions directly in
 * this process.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { startUpstream, type Upstream } from '#tests/doubles/upstream';
import { startGateway, type TestGateway } from '#tests/gateway';
import { setEnv, until } from '#tests/support';
import { currentAccount, resolveActor } from './current.ts';
import { safeShellReturn } from './market-sign-in.ts';

const KEY = 'qzkey_site-a_demo_0123';
/**
 * The angle brackets are there to test escaping: a page has to show &lt;Li&gt;, while JSON answers
 * carry the name unchanged.
 */
const USER = { name: '<Li>', email: 'li@example.org', role: 'developer', services: { data: 'read' } };
const OTHER = { name: 'Mallory', email: 'mallory@example.org' };
const EXCHANGE = 'POST /market/api/v1/sso/exchange';
const BASE_KEY = 'GET /market/api/v1/data/base-key';
/**
 * The query matters: whatever is appended to this address must be joined with an ampersand, and
 * that has to be escaped in HTML.
 */
const SHELL = 'http://127.0.0.1:18090/shell.html?view=chat';

/**
 * Gives back a gateway whose project site-a has its addresses but no key yet, so a key that turns
 * up later came from the market or from the test itself.
 */
async function startClient(t: TestContext, env = {}): Promise<{ gateway: TestGateway; market: Upstream }> {
  const market = await startUpstream(t, {
    // The code decides the answer: "good" yields USER and "other" yields OTHER. Anything else,
    // such as "used", finds no user and gets a 400, whose message the failure page has to repeat.
    [EXCHANGE]: ({ body }) => {
      const user = { good: USER, other: OTHER }[body.code as string];
      return user
        ? { body: { ok: true, user, token: 'market-token' } }
        : { status: 400, body: { error: 'invalid_code', message: '登录码无效或已使用' } };
    },
    [BASE_KEY]: { body: { ok: true, environmentId: 'site-a', kind: 'dev', access: 'read', key: KEY } },
    'GET /data/v1/grants/me': { body: { code: 0, data: { appId: 'demo' } } },
  });
  const gateway = await startGateway(t, env);
  // Center and data both point at the one upstream, so its list of requests shows the sign-in and
  // the data calls in the order they came.
  const saved = await gateway.send('POST', '/config/services', {
    name: 'site-a',
    center: { base: market.url },
    data: { base: `${market.url}/` },
  });
  assert.equal(saved.status, 200);
  return { gateway, market };
}

/**
 * Redirects stay unfollowed because the tests check the 302 and its location; following it would
 * mean asking port 18090 for a page.
 */
const callback = (gateway: TestGateway, query: object, headers = {}) =>
  fetch(`${gateway.url}/auth/market-callback?${new URLSearchParams({ ...query })}`, { redirect: 'manual', headers });

/**
 * Reads the file itself, since the gateway's answers tell whether there is a key but not which
 * one.
 */
const storedProfiles = (gateway: TestGateway) =>
  JSON.parse(fs.readFileSync(path.join(gateway.userData, 'config/services.json'), 'utf8')).profiles;

test('a sign-in through the market brings the project key and goes back to the frame page', async (t) => {
  const { gateway, market } = await startClient(t);
  const back = await callback(gateway, { code: 'good', return: SHELL });
  assert.deepEqual([back.status, back.headers.get('location')], [302, SHELL]);
  // The token issued by the exchange has to come back to the market with the last request of the
  // sign-in.
  assert.equal(market.requests.at(-1)?.headers['x-davudov-token'], 'market-token');

  const status = (await gateway.get('/auth/status')).body.data;
  assert.deepEqual(
    [status.mode, status.currentUser, status.email, status.role, status.services, status.source, status.dataKey],
    ['market', '<Li>', 'li@example.org', 'developer', USER.services, 'market', true],
  );
  assert.equal((await gateway.get('/auth/me')).body.data.username, '<Li>');
  assert.equal((await gateway.get('/services')).body.data.data.hasApiKey, true);
  assert.equal(storedProfiles(gateway)['site-a'].data.apiKey, KEY);
  // No reply is scripted for this route. The test looks at the key header that the upstream
  // recorded, not at the answer.
  await gateway.get('/data/v1/me');
  assert.equal(market.requests.at(-1)?.headers['x-data-api-key'], KEY);

  // A return address on a foreign host is not followed. The sign-in still succeeds, but ends on a
  // page of the gateway instead of a redirect.
  const page = await (await callback(gateway, { code: 'good', return: 'http://evil.example/shell.html' })).text();
  assert.match(page, /<h1>登录成功<\/h1>\s*<p>已登录：&lt;Li&gt;，请回到Tarnello。/);

  // Signing out ends the user, not the project's access: the key was stored in the profile, so
  // dataKey stays true while mode turns from "market" to "key".
  await gateway.send('POST', '/auth/logout');
  const after = (await gateway.get('/auth/status')).body.data;
  assert.deepEqual([after.mode, after.currentUser, after.dataKey], ['key', null, true], 'the profile keeps the key');
  // Gathers what the gateway printed and what it answered, so that one check covers key and token
  // in all of it.
  const spoken = `${gateway.output.join('\n')}${page}${JSON.stringify([status, after])}`;
  assert.ok(!spoken.includes(KEY) && !spoken.includes('market-token'));
});

test('a key of the market that has ended is replaced by the present one, and nobody else’s is', async (t) => {
  const { gateway, market } = await startClient(t);
  // The replies below read this variable at each request, so assigning to it revokes the old key
  // and issues the next one in a single step.
  let present = KEY;
  // Counts key requests over the whole test. Sign-in makes the first, and each of the three later
  // changes of the key may add one, hence 4 at the end.
  const asked = () => market.requests.filter(({ path: at }) => at.endsWith('/base-key')).length;
  market.replies[BASE_KEY] = () => ({ body: { key: present } });
  const ended = { status: 403, body: { code: 403, reason: 'key_revoked', message: 'KEY 已被吊销' } };
  for (const route of ['GET /data/v1/me', 'GET /data/v1/requests/me'])
    market.replies[route] = ({ headers }) =>
      headers['x-data-api-key'] === present ? { body: { code: 0, data: {} } } : ended;
  const read = async ({ get }: TestGateway, path = '/data/v1/me') => (await get(path)).status;
  await callback(gateway, { code: 'good', return: SHELL });

  present = 'qzkey_site-a_demo_2';
  // Three reads meet the revoked key at the same time and have to share one renewal: the count
  // goes from 1 to 2, not to 4.
  assert.deepEqual(await Promise.all([read(gateway), read(gateway), read(gateway)]), [200, 200, 200]);
  assert.equal(asked(), 2);
  present = 'qzkey_site-a_demo_3';
  // After a restart the renewal depends on what the former process left on disk. The two reads
  // take different routes, and both must recover.
  const restarted = await gateway.restart();
  assert.deepEqual([await read(restarted, '/data-requests/me'), await read(restarted)], [200, 200]);
  // Stopped first, so that the edited file is in place when the next start reads it.
  await restarted.stop();
  const profiles = path.join(restarted.userData, 'config/services.json');
  fs.writeFileSync(profiles, fs.readFileSync(profiles, 'utf8').replace('"keyFromMarket": true,', '')); // as older clients left it
  present = 'qzkey_site-a_demo_4';
  const upgraded = await restarted.restart();
  assert.equal(await read(upgraded), 200);

  // A key typed in by hand is stored with keyFromMarket false, which differs from the missing mark
  // above: a missing mark still allows renewal, false forbids it.
  const own = { profile: 'site-a', data: { apiKey: 'qzkey_site-a_own_1' } };
  assert.equal((await upgraded.send('POST', '/config/services', own)).status, 200);
  // The save went through because the grants route accepts any key here. The data route then
  // refuses this one, and the 403 reaches the caller without a fifth key request.
  assert.deepEqual([await read(upgraded), asked()], [403, 4]);
});

test('a sign-in that fails says why and offers another attempt', async (t) => {
  const { gateway, market } = await startClient(t);
  // There is no code here, only the news that a registration was filed. The link back carries
  // registered=1, added to the query that SHELL already has.
  const registered = await (await callback(gateway, { registered: '1', return: SHELL })).text();
  assert.match(
    registered,
    /注册申请已提交[\s\S]*href="http:\/\/127\.0\.0\.1:18090\/shell\.html\?view=chat&amp;registered=1"/,
  );
  // The first reason comes from the gateway, which has no code to exchange; the second is the
  // market's own message passed on.
  const cases: [query: object, reason: string][] = [
    [{}, '缺少 code'],
    [{ code: 'used' }, '登录码无效或已使用'],
  ];
  for (const [query, reason] of cases) {
    const page = await (await callback(gateway, { ...query, return: SHELL })).text();
    assert.match(page, new RegExp(`登录未完成：${reason}`));
    // The link is taken from HTML, so its ampersands must be unescaped first, or the URL parser
    // would read names such as "amp;redirect".
    const again = new URL(/href="([^"]+)"/.exec(page)![1]!.replaceAll('&amp;', '&'));
    assert.equal(again.origin + again.pathname, `${market.url}/market/user/`);
    // The way back is nested: the market returns to the callback, which still knows the frame
    // page. Reading the parameter undoes one layer of encoding, so SHELL stays encoded inside it.
    const expected = `${gateway.url}/auth/market-callback?return=${encodeURIComponent(SHELL)}`;
    assert.equal(again.searchParams.get('redirect'), expected);
  }
  // The code is valid, so the refusal rests on the request alone: a page could embed this address
  // as an image and sign the user in unnoticed.
  const hidden = await gateway.get('/auth/market-callback?code=good', { 'sec-fetch-dest': 'image' });
  assert.equal(hidden.status, 403);
  assert.equal((await gateway.get('/auth/status')).body.data.source, null);
});

test('fetching the key again tells what the market answered', async (t) => {
  const { gateway, market } = await startClient(t);
  // Reduces the answer to HTTP status, code, message and reason, the order in which the lists
  // below expect them.
  const refresh = async () => {
    const { status, body } = await gateway.send('POST', '/auth/refresh-data-key');
    return [status, body.code, body.message, body.data.reason];
  };
  assert.deepEqual(await refresh(), [400, 400, '请先登录Tarnello 账号', 'login_required']);
  market.replies[BASE_KEY] = { status: 503, body: { error: 'data_not_configured', message: '未配置' } };
  assert.equal((await callback(gateway, { code: 'good', return: SHELL })).status, 302, 'signed in without a key');
  assert.deepEqual(await refresh(), [503, 503, '未配置', 'data_not_configured']);
  // A 200 without a key counts as a failure. The market sent no message, so the status line "HTTP
  // 200" takes its place.
  market.replies[BASE_KEY] = { body: { ok: true } };
  assert.deepEqual(await refresh(), [400, 400, 'HTTP 200', 'base_key_failed']);
  market.replies[BASE_KEY] = { body: { key: KEY } };
  assert.deepEqual(await refresh(), [200, 0, 'success', undefined]);

  const nowhere = 'http://127.0.0.1:9';
  // Moving the center leaves the session file alone, but the session belongs to the former market
  // and no longer counts.
  await gateway.send('POST', '/config/services', { profile: 'site-a', center: { base: nowhere } });
  assert.deepEqual(await refresh(), [400, 400, '请先登录Tarnello 账号', 'login_required'], 'another market');
  const session = path.join(gateway.userData, 'state/market-session.json');
  // Rewriting the session's center makes it match the profile again, so the refresh gets as far as
  // the request. Fetch blocks port 9 by itself, hence "bad port" without a connection.
  fs.writeFileSync(session, JSON.stringify({ ...JSON.parse(fs.readFileSync(session, 'utf8')), center: nowhere }));
  assert.deepEqual(await refresh(), [400, 400, 'bad port', 'center_unreachable']);
});

test('a page that leads here signs the user in, but never as somebody else', async (t) => {
  const { gateway, market } = await startClient(t, { WEB_PORT: '18090' });
  // What a browser sends when a link or redirect on another site opens the address as a full page.
  const byWebsite = {
    'sec-fetch-site': 'cross-site',
    'sec-fetch-dest': 'document',
    referer: 'http://website.example/',
  };
  const visit = (code: string, headers = {}) => callback(gateway, { code, return: SHELL }, headers);
  const signedIn = async () => (await gateway.get('/auth/status')).body.data.currentUser;
  assert.equal((await visit('good', byWebsite)).status, 302, 'as the market does');

  // With Li signed in, a code for Mallory must not change the account. The refusal is a page with
  // status 200, so the tests tell it from success by the missing 302.
  const refused = await visit('other', byWebsite);
  const text = await refused.text();
  assert.match(text, /现在登录的是 &lt;Li&gt;；要换账号，请先退出登录。/);
  assert.match(text, /<a href="http:\/\/127\.0\.0\.1:18090\/shell\.html\?view=chat">返回Tarnello<\/a>/);
  assert.deepEqual([refused.status, await signedIn()], [200, '<Li>']);
  assert.equal((await visit('good', byWebsite)).status, 302, 'the same account again');

  // Browsers send "none" for a navigation that no page started, such as a typed address. That is
  // no proof of a wish to change accounts, so Li stays.
  const passedOn = await visit('other', { 'sec-fetch-site': 'none', 'sec-fetch-dest': 'document' });
  assert.deepEqual([passedOn.status, await signedIn()], [200, '<Li>'], 'a website that the user has just opened');

  // Without sec-fetch-site and sec-fetch-dest the request does not pass for a browser's
  // navigation, and the account may be replaced.
  assert.equal((await visit('other')).status, 302, 'a program chooses');
  assert.equal(await signedIn(), 'Mallory');
  // Once nobody is signed in there is no account to protect, so the cross-site visit works again.
  await gateway.send('POST', '/auth/logout');
  assert.equal((await visit('good', byWebsite)).status, 302);
  // Li's session belongs to the first market. At another one it does not stand in the way, so
  // Mallory can sign in there from a website.
  const elsewhere = await startUpstream(t, { [EXCHANGE]: market.replies[EXCHANGE]! });
  await gateway.send('POST', '/config/services', { profile: 'site-a', center: { base: elsewhere.url } });
  assert.equal((await visit('other', byWebsite)).status, 302, 'at another market');
  assert.equal(await signedIn(), 'Mallory');
});

test('a key that arrives after the project was switched is dropped', async (t) => {
  const { gateway, market } = await startClient(t);
  let release = () => {};
  // The market's key answer waits on this promise. The executor runs at once, so release is the
  // real resolver from here on.
  const asked = new Promise<void>((resolve) => {
    release = resolve;
  });
  // A created project becomes active at once, so the sign-in below asks for the key on behalf of
  // site-b.
  await gateway.send('POST', '/config/services', { action: 'create', name: 'site-b', center: { base: market.url } });
  market.replies[BASE_KEY] = async () => {
    await asked;
    return { body: { key: KEY } };
  };
  const signIn = callback(gateway, { code: 'good', return: SHELL });
  // The switch has to fall between the request for the key and its answer. Without this wait it
  // could come first, and nothing would be tested.
  await until('the key to be asked for', () => market.requests.some(({ path: at }) => at.endsWith('/base-key')));
  await gateway.send('POST', '/config/services', { action: 'switch', name: 'site-a' });
  release();
  assert.equal((await signIn).status, 302);
  const { data, configured } = (await gateway.get('/services')).body.data;
  // site-a has an address, hence configured, but must not receive a key that was fetched while
  // site-b was active.
  assert.deepEqual([configured, data.hasApiKey], [true, false]);
  assert.ok(!JSON.stringify(storedProfiles(gateway)).includes(KEY));
});

test('the sign-in at one market is not shown to another, whatever names it', async (t) => {
  const { gateway, market } = await startClient(t);
  // This market would hand out a key if asked, so a session used in the wrong place would show as
  // a 200 and as a recorded request.
  const other = await startUpstream(t, { [BASE_KEY]: { body: { key: KEY } } });
  await callback(gateway, { code: 'good', return: SHELL });
  // Reads the status between saving and refreshing, so that a request caused by looking at the
  // account would be recorded too.
  const refreshIn = async (name: string, center: string, action?: 'create') => {
    await gateway.send('POST', '/config/services', { action, name, profile: name, center: { base: center } });
    await gateway.get('/auth/status');
    return (await gateway.send('POST', '/auth/refresh-data-key')).status;
  };
  assert.equal(await refreshIn('site-a', other.url), 400, 'the same project, moved');
  assert.equal(await refreshIn('site-b', other.url, 'create'), 400);
  assert.deepEqual(other.requests, []);
  // The session is bound to the market's address, not to the project that was active at sign-in.
  assert.equal(await refreshIn('site-c', market.url, 'create'), 200, 'projects may share a market');
});

test('a local account comes before the market session, which ends after seven days', async (t) => {
  const { gateway } = await startClient(t);
  const session = path.join(gateway.userData, 'state/market-session.json');
  await callback(gateway, { code: 'good' });

  const account = { username: 'chief', password: 'secret1' };
  await gateway.send('POST', '/auth/setup', account);
  const { token } = (await gateway.send('POST', '/auth/login', account)).body.data;
  const headers = { 'x-davudov-token': token };
  // The status goes on naming the market user although a local token is sent; that the local
  // account comes first shows in currentAccount below.
  assert.equal((await gateway.get('/auth/status', headers)).body.data.currentUser, '<Li>');
  // Points this process at the gateway's folders, so that the direct calls below read the account
  // and session files that the gateway wrote.
  setEnv(t, {
    DAVUDOV_INSTALL_DIR: gateway.install,
    DAVUDOV_USERDATA: gateway.userData,
    DAVUDOV_MARKET_SESSION_FILE: undefined,
  });
  assert.deepEqual(currentAccount({ headers }), { id: 'chief', role: 'admin', source: 'local' });
  assert.deepEqual(currentAccount({ headers: {} }), { id: '<Li>', role: 'developer', source: 'market' });
  // resolveActor doesn't fall back on the market session: without a local token there is no actor,
  // although currentAccount names one.
  assert.deepEqual(resolveActor({ headers: {} }), { username: null, role: null });

  const document = JSON.parse(fs.readFileSync(session, 'utf8'));
  // The mask drops the file type bits, leaving the permissions: the owner may read and write,
  // others nothing.
  assert.equal(fs.statSync(session).mode & 0o777, 0o600);
  // Seven days are 604,800,000 ms, and the session is made one millisecond older. Everything else
  // in it stays valid, so age alone ends it.
  fs.writeFileSync(session, JSON.stringify({ ...document, at: Date.now() - 7 * 86_400_000 - 1 }));
  assert.equal((await gateway.get('/auth/status')).body.data.source, null);
  // A file cut off in the middle counts as no session; the status must still answer.
  fs.writeFileSync(session, '{"user":');
  assert.equal((await gateway.get('/auth/status')).body.data.source, null);
});

test('a sign-in returns to the frame page of this machine and nowhere else', () => {
  // An accepted address comes back trimmed, a refused one as an empty string. The refused ones
  // each differ in one respect, such as a host that merely begins like the loopback address, a
  // user name, a fragment, or a port above 65535.
  const cases: [address: string, accepted: string][] = [
    [' http://127.0.0.1:18090/shell.html?view=chat ', 'http://127.0.0.1:18090/shell.html?view=chat'],
    ['http://localhost/shell.html', 'http://localhost/shell.html'],
    ['http://127.0.0.1.example.org/shell.html', ''],
    ['http://user@127.0.0.1/shell.html', ''],
    ['http://127.0.0.1/shell.html#x', ''],
    ['http://127.0.0.1/other.html', ''],
    ['http://127.0.0.1:99999/shell.html', ''],
    ['javascript://127.0.0.1/shell.html', ''],
    ['', ''],
  ];
  for (const [address, accepted] of cases) assert.equal(safeShellReturn(address), accepted, address);
});
