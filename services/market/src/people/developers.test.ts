/*
 * Drives the developer routes over HTTP against a market started afresh for each test.
 * `market.person` sets up an account and yields headers that act as its session, while `cookieOf`
 * hands a reply's cookie back as a developer's session. Where the tests need a state without going
 * through a route, they use the `devs` and `store` modules or write `devs.json` in the data
 * directory of the running market. Steps within a test build on each other, so their order
 * matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { hashPassword } from '#identity';
import { API, admin, cookieOf, PASSWORD, startMarket } from '#tests/market/market';
import { newVersion } from '#tests/market/versions';
import { readAudit } from '../audit.ts';
import * as devs from '../devs.ts';
import { putArtifact } from '../store.ts';

test('whoever has the right publishes under a profile of its own', async (t) => {
  const market = await startMarket(t);
  const registration = { email: 'li@example.com', password: PASSWORD, password2: 'another one' };
  const mismatch = await market.send('POST', `${API}/dev/register`, registration);
  assert.deepEqual([mismatch.status, mismatch.body.error], [400, 'password_mismatch']);
  const registered = await market.send('POST', `${API}/dev/register`, { ...registration, password2: PASSWORD });
  assert.deepEqual([registered.status, registered.body.user.requestedDeveloper], [201, true]);

  // `said` joins status and error for short assertions; a successful reply would read "200 " with
  // nothing after the space.
  const signIn = async (identifier: string, password = PASSWORD) => {
    const reply = await market.send('POST', `${API}/dev/login`, { identifier, password });
    return { ...reply, headers: reply.headers, said: `${reply.status} ${reply.body.error ?? ''}` };
  };
  // The part of the address before the @ is enough to sign in. That the account is still waiting
  // is told only to the right password; the wrong one below gets a plain 401.
  assert.equal((await signIn('li')).said, '403 user_pending');
  assert.equal((await signIn('li', 'wrong')).said, '401 bad_credentials');
  await market.person('user@example.com', { market: 'user' });
  assert.equal((await signIn('user')).said, '403 dev_forbidden');

  const { user, headers } = await market.person('han@example.com', { market: 'developer' });
  const first = await signIn('han@example.com');
  // 604800 seconds are the 7 × 86,400 of `MAX_AGE` in cookies.ts. The token travels in the cookie
  // alone, which is why the body's `token` has to be undefined.
  assert.match(first.headers.get('set-cookie')!, /^qz_dev=[0-9a-f]{64}; .*Max-Age=604800$/);
  assert.deepEqual([first.body.dev.ownerUserId, first.body.user.id, first.body.token], [user.id, user.id, undefined]);
  // The account's own session leads to the profile that the password sign-in made, so `created` is
  // false. It also opens a second developer session, which the logout below relies on.
  const switched = await market.send('POST', `${API}/dev/sso`, undefined, headers);
  assert.deepEqual([switched.body.dev.id, switched.body.created], [first.body.dev.id, false]);

  const { id } = first.body.dev;
  const { dataRoot } = market;
  // Two packages are stored but only the first belongs to this profile, so the list and `used`
  // must leave `pump-b` out.
  await putArtifact(dataRoot, newVersion({ ownerId: id }), Buffer.from('package'));
  await putArtifact(dataRoot, newVersion({ appId: 'pump-b' }), Buffer.from('package'));
  await devs.createApply(dataRoot, id, { wantApps: 3, reason: '两个站点' });
  const { body: me } = await market.get(`${API}/dev/me`, cookieOf(switched));
  assert.deepEqual([me.apps.map((app: { appId: string }) => app.appId), me.used, me.quota], [['pump-a'], 1, 1]);
  assert.equal(me.applies[0].reason, '两个站点');
  assert.deepEqual((await market.get(`${API}/dev/me`, admin)).body, { ok: true, admin: true, dev: null, apps: [] });

  // Logging out ends only the session whose cookie is shown; the one from the password sign-in
  // goes on.
  await market.send('POST', `${API}/dev/logout`, undefined, cookieOf(switched));
  assert.equal((await market.get(`${API}/dev/me`, cookieOf(switched))).body.error, 'unauthorized');
  assert.equal((await market.get(`${API}/dev/me`, cookieOf(first))).status, 200);
  // Disabling a profile takes hold of sessions already open: the cookie that got 200 just before
  // now gets 401.
  await devs.setStatus(dataRoot, id, { status: 'disabled' });
  assert.equal((await market.get(`${API}/dev/me`, cookieOf(first))).status, 401);
  assert.equal((await signIn('han')).said, '403 dev_disabled');
});

test('where profiles have to be approved, an administrator does so', async (t) => {
  const market = await startMarket(t, { MARKET_DEV_SSO_AUTO_APPROVE: '0' });
  const { headers } = await market.person('li@example.com', { market: 'developer' });
  // Called three times: it creates the profile, finds it still pending, and gets in once it is
  // approved.
  const sso = () => market.send('POST', `${API}/dev/sso`, undefined, headers);
  assert.equal((await market.send('POST', `${API}/dev/sso`)).body.error, 'user_login_required');
  const created = await sso();
  const { id } = created.body.dev;
  // The refusal still carries the new profile, and the test takes the id for the decisions below
  // from it.
  assert.deepEqual([created.status, created.body.error, created.body.created], [403, 'dev_pending', true]);
  const again = await sso();
  assert.deepEqual([again.status, again.body.error, again.body.created], [403, 'dev_pending', undefined]);

  const decide = async (path: string, who = {}) => {
    const { status, body } = await market.send('POST', `${API}/devs/${path}`, {}, who);
    return `${status} ${body.error ?? body.dev.status}`;
  };
  assert.equal(await decide(`${id}/approve`, headers), '401 admin_required');
  // `constructor` is a name that every plain object inherits, so looking up an id must not mistake
  // it for a profile.
  assert.equal(await decide('constructor/approve', admin), '404 not_found');
  // The body is empty, so the rejection lacks its comment and is refused. The profile stays
  // pending, which the approval on the next line needs.
  assert.equal(await decide(`${id}/reject`, admin), '409 comment_required');
  assert.equal(await decide(`${id}/approve`, admin), '200 active');
  assert.equal(await decide(`${id}/approve`, admin), '409 not_pending');
  const approved = await sso();
  assert.deepEqual([approved.status, approved.body.created], [200, false]);
  // Four of the five decisions were refused, and only the one that succeeded may leave an audit
  // entry.
  assert.deepEqual(
    (await readAudit(market.dataRoot)).map(({ action, target }) => [action, target]),
    [['dev.approve', `dev:${id}`]],
  );
});

test('an older profile keeps its own password, and its person may also sign in with the account’s', async (t) => {
  const market = await startMarket(t);
  const own = { id: 'dev-1', email: 'li@example.com', status: 'active', ...(await hashPassword('older password')) };
  // The market is running by now, so it has to read the file after this point. The broken text
  // written further down is noticed in the same way.
  fs.writeFileSync(path.join(market.dataRoot, 'devs.json'), JSON.stringify({ devs: [own] }));
  await market.person(own.email, { market: 'developer' });
  const signIn = async (password: string) => {
    const { status, body } = await market.send('POST', `${API}/dev/login`, { email: own.email, password });
    return [status, body.error ?? body.dev.id, body.user?.username];
  };
  // The profile's own password signs in without an account, hence no username; the account's
  // password reaches the same profile and brings `li` along.
  assert.deepEqual(await signIn('older password'), [200, 'dev-1', undefined]);
  assert.deepEqual(await signIn(PASSWORD), [200, 'dev-1', 'li']);
  assert.deepEqual(await signIn('neither of them'), [401, 'bad_credentials', undefined]);

  // Text cut short must end in an error and not count as an empty list, since the next write would
  // then wipe out every profile. The last assertion checks that the file was left untouched.
  fs.writeFileSync(path.join(market.dataRoot, 'devs.json'), '{"devs": [');
  assert.deepEqual(await signIn(PASSWORD), [500, 'internal_error', undefined]);
  assert.equal(fs.readFileSync(path.join(market.dataRoot, 'devs.json'), 'utf8'), '{"devs": [');
});
