/*
 * Tests accounts and sessions from the outside, mostly by HTTP requests to a market started for
 * each test. Where requests can't bring about a state, the tests write the data files or call the
 * users module directly while the market runs, so they also prove that it notices such changes.
 * Restarts with other settings cover the built-in accounts and the contact. The life of a sign-in
 * code is tested without a market, on a clock that the test moves.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { API, admin, cookieOf, PASSWORD, said, startMarket } from '#tests/market/market';
import type { TestService } from '#tests/service';
import { readAudit } from '../audit.ts';
import * as users from '../users.ts';
import { signInCodes } from './sign-in/codes.ts';

test('a person registers, waits for approval, and signs in by name or address', async (t) => {
  const market = await startMarket(t);
  const register = (given: object) => market.send('POST', `${API}/users/register`, given);
  // Capitals and spaces in the address show that it is tidied before it is stored and before the
  // username `li.lei` is taken from it.
  const good = { email: '  Li.Lei@Example.com ', phone: '13800000000', password: PASSWORD, name: '值班员' };
  const refusals: [object, string][] = [
    [{ email: 'li lei@example.com' }, '400 bad_email'],
    [{ email: `${'a'.repeat(250)}@example.com` }, '400 bad_email'],
    [{ phone: '12800000000' }, '400 bad_phone'],
    [{ password: '1234567' }, '400 weak_password'],
    [{ confirm: 'another one' }, '400 password_mismatch'],
  ];
  // Each case spoils one field of a good registration. None may leave an account behind, or the
  // good one below would meet a taken address.
  for (const [wrong, expected] of refusals) assert.equal(await said(register({ ...good, ...wrong })), expected);

  const { status, body } = await register({ ...good, confirm: PASSWORD });
  assert.deepEqual(
    [status, body.pending, body.user.username, body.user.email],
    [201, true, 'li.lei', 'li.lei@example.com'],
  );
  // A new account starts without a right in any service.
  assert.equal(Object.values(body.user.services).join(), 'none,none,none,none');
  assert.deepEqual([body.user.salt, body.user.hash], [undefined, undefined]);
  // Without the phone, the address is the only thing that can collide.
  assert.equal(await said(register({ ...good, phone: '' })), '409 email_taken');

  const signIn = (identifier: string, password = PASSWORD) =>
    market.send('POST', `${API}/users/login`, { identifier, password });
  // The state of the account is told only to those who know its password: a wrong one gets the
  // plain refusal, though approval is still pending.
  assert.equal(await said(signIn('li.lei', 'wrong')), '401 bad_credentials');
  assert.equal(await said(signIn('li.lei')), '403 pending_approval');
  const { id } = body.user;
  assert.equal(await said(market.send('POST', `${API}/users/${id}/approve`, {}, admin)), '200');
  for (const name of ['Li.Lei', 'LI.LEI@example.com']) assert.equal(await said(signIn(name)), '200');
  const session = await signIn('li.lei');
  // The session lasts 604,800 seconds, which is seven days.
  assert.match(
    session.headers.get('set-cookie')!,
    /^qz_user=[0-9a-f]{64}; Path=\/; HttpOnly; SameSite=Lax; Max-Age=604800$/,
  );
  // The cookie is HttpOnly, which would be pointless if the body gave the same token to scripts.
  assert.equal(JSON.stringify(session.body).includes(cookieOf(session).cookie!.split('=')[1]!), false);
  const me = await market.get(`${API}/users/me`, cookieOf(session));
  assert.equal(me.body.user.name, '值班员');
  // The mask leaves the permission bits alone: only the file's owner may read or write it.
  assert.equal(fs.statSync(path.join(market.dataRoot, 'users.json')).mode & 0o777, 0o600);

  await users.setStatus(market.dataRoot, id, { status: 'disabled' }); // from outside, while the market runs
  // The session was opened before the account was disabled, so the account's state has to be
  // checked at each request, not just at sign-in.
  assert.equal(await said(market.get(`${API}/users/me`, cookieOf(session))), '401 unauthorized');
  assert.equal(await said(signIn('li.lei')), '403 user_disabled');
});

test('a password that is no text is none', async (t) => {
  const market = await startMarket(t, { MARKET_ADMIN_USER: 'chief', MARKET_ADMIN_PASS: 'administrator' });
  await market.person('li@example.com', { market: 'developer' });
  const signIns = ['users/login', 'auth/login', 'dev/login', 'console/login'];
  const registrations = ['users/register', 'dev/register'];
  // Each would do harm if turned into text: the first throws, since its `toString` is no function,
  // and the list with the right password becomes exactly that password.
  for (const password of [{ toString: 1 }, {}, [PASSWORD], true]) {
    for (const door of signIns) {
      // One registered account and one that comes from the settings.
      for (const username of ['li@example.com', 'chief']) {
        const reply = market.send('POST', `${API}/${door}`, { username, password });
        assert.equal(await said(reply), '401 bad_credentials', door);
      }
    }
    for (const door of registrations) {
      // The repetition is sent under both names, so that one body serves both doors.
      const given = { email: 'new@example.com', password, confirm: password, password2: password };
      assert.equal(await said(market.send('POST', `${API}/${door}`, given)), '400 weak_password', door);
      // Now the password is good and only its repetition is no text. For `[PASSWORD]` a loose
      // comparison would call them equal.
      const repeated = { ...given, password: PASSWORD };
      assert.equal(await said(market.send('POST', `${API}/${door}`, repeated)), '400 password_mismatch', door);
    }
  }
});

test('wrong passwords never lock anybody out', async (t) => {
  const market = await startMarket(t, { MARKET_OPS_PASS: 'operator 1' });
  const signIn = (password: string) => market.send('POST', `${API}/users/login`, { username: 'ops', password });
  // All at once, and the set below folds the 40 answers into one: a single lockout or rate limit
  // among them would add a second.
  const wrong = await Promise.all(Array.from({ length: 40 }, (_, i) => said(signIn(`guess ${i}`))));
  assert.deepEqual(new Set(wrong), new Set(['401 bad_credentials']));
  // The right password must still work straight after the wrong ones.
  assert.equal(await said(signIn('operator 1')), '200');
});

test('the desktop client takes over the browser’s session with a code, and both end together', async (t) => {
  const market = await startMarket(t);
  await market.person('li@example.com', { data: 'viewer' });
  const browser = cookieOf(
    await market.send('POST', `${API}/auth/login`, { email: 'li@example.com', password: PASSWORD }),
  );
  // A code stands for an existing session, so without one there is nothing to issue.
  assert.equal(await said(market.send('POST', `${API}/sso/code`)), '401 unauthorized');
  const { body: issued } = await market.send('POST', `${API}/sso/code`, undefined, browser);
  assert.deepEqual([issued.code.length, issued.expiresIn], [36, 120]);

  const exchange = () => market.send('POST', `${API}/sso/exchange`, { code: issued.code });
  // Two exchanges race for the same code, and exactly one may win.
  const [first, second] = await Promise.all([exchange(), exchange()]);
  // Either may come first, so they are told apart by status and not by position.
  const [won, lost] = first.status === 200 ? [first, second] : [second, first];
  assert.deepEqual(
    [won.body.user.email, won.body.user.role, won.body.user.services.data],
    ['li@example.com', 'user', 'viewer'],
  );
  assert.deepEqual([lost.status, lost.body.error], [400, 'invalid_code']);

  const client = { 'x-davudov-token': won.body.token };
  assert.equal(await said(market.get(`${API}/auth/me`, client)), '200');
  // A blank header counts as none, and the cookie is used instead.
  assert.equal(await said(market.get(`${API}/auth/me`, { 'x-davudov-token': '  ', ...browser })), '200');
  assert.equal(await said(market.send('POST', `${API}/users/logout`, undefined, client)), '200');
  assert.equal(await said(market.get(`${API}/auth/me`, browser)), '200'); // that route knows the browser's cookie alone
  // This route does accept the client's token. Both hold the same session, so the browser is
  // signed out as well, as the last line shows.
  const out = await market.send('POST', `${API}/auth/logout`, undefined, client);
  assert.match(out.headers.get('set-cookie')!, /^qz_user=; .*Max-Age=0$/);
  assert.equal(await said(market.get(`${API}/auth/me`, browser)), '401 unauthorized');
});

test('nobody signs in with what a copy of the data folder holds', async (t) => {
  const market = await startMarket(t);
  const { headers } = await market.person('li@example.com', { market: 'developer' });
  // Opens a developer session from the account's, so that both kinds of session are on disk.
  const developer = cookieOf(await market.send('POST', `${API}/dev/sso`, undefined, headers));
  const asAccount = () => said(market.get(`${API}/users/me`, headers));
  const asDeveloper = () => said(market.get(`${API}/dev/me`, developer));
  // In the same order as `files` below, because the loops pair them by index.
  const tokens = [headers['x-davudov-token']!, developer.cookie!.split('=')[1]!] as const;
  const files = ['users.json', 'devs.json'].map((name) => path.join(market.dataRoot, name)) as [string, string];
  const readSessions = (file: string) => JSON.parse(fs.readFileSync(file, 'utf8')).sessions;
  for (const [i, file] of files.entries()) {
    // The token itself must not be in the file; what is there is its digest.
    assert.equal(fs.readFileSync(file, 'utf8').includes(tokens[i]!), false);
    const [{ digest }] = readSessions(file);
    // The digest is tried under both cookie names and on both routes, since a value refused in one
    // place might pass in another.
    for (const name of ['qz_user', 'qz_dev']) {
      const stolen = { cookie: `${name}=${digest}` };
      assert.equal(await said(market.get(`${API}/users/me`, stolen)), '401 unauthorized');
      assert.equal(await said(market.get(`${API}/dev/me`, stolen)), '401 unauthorized');
    }
  }

  // Sessions from before hold the token itself. A script or a hand may leave one without anything.
  for (const [i, file] of files.entries()) {
    const found = JSON.parse(fs.readFileSync(file, 'utf8'));
    const [{ digest: _, ...session }] = found.sessions;
    // The session without anything comes first, so the search has to step over it, neither failing
    // nor matching, to reach the one that holds the token.
    fs.writeFileSync(file, JSON.stringify({ ...found, sessions: [session, { ...session, token: tokens[i] }] }));
  }
  assert.deepEqual([await asAccount(), await asDeveloper()], ['200', '200']);
  await market.send('POST', `${API}/dev/logout`, undefined, developer);
  await market.send('POST', `${API}/auth/logout`, undefined, headers);
  assert.deepEqual([await asDeveloper(), await asAccount()], ['401 unauthorized', '401 unauthorized']);
  // Signing out clears the bare sessions away too, not only the ones that were used.
  assert.deepEqual(files.map(readSessions), [[], []]);
});

test('a code is good for two minutes, and once', () => {
  let now = 0;
  const codes = signInCodes(() => now);
  const holder = { token: 'token', user: {} as never };
  // Both are issued at time 0; one is redeemed at once, the other left to grow old.
  const [late, good] = [codes.issue(holder), codes.issue(holder)];
  assert.deepEqual(codes.redeem(good.code), holder);
  // One millisecond past the 120 seconds.
  now = 120_001;
  assert.throws(() => codes.redeem(late.code), { reason: 'expired_code' });
  // The late attempt has used the code up, so the second one no longer finds it.
  assert.throws(() => codes.redeem(late.code), { reason: 'invalid_code' });
});

test('a new password ends every other session of the account', async (t) => {
  const market = await startMarket(t);
  const { user, headers } = await market.person('li@example.com');
  const change = (oldPassword: string, newPassword: string, who: Record<string, string> = headers) =>
    market.send('POST', `${API}/auth/password`, { oldPassword, newPassword }, who);
  assert.equal(await said(change(PASSWORD, 'new password', {})), '401 unauthorized');
  // The old password is right here, so the refusal is about the new one alone.
  assert.equal(await said(change(PASSWORD, 'short')), '400 weak_password');
  assert.equal(await said(change('wrong one', 'new password')), '401 bad_old_password');
  const changed = await change(PASSWORD, 'new password');
  // The session that asked for the change ends as well; the reply carries a new one, which is why
  // the next line uses its cookie.
  assert.equal(await said(market.get(`${API}/users/me`, headers)), '401 unauthorized');
  assert.equal(await said(market.get(`${API}/users/me`, cookieOf(changed))), '200');
  // A reset from outside spares no session, not even the one just opened. Given no password, it
  // makes one of 24 hex digits.
  const { generated, password } = await users.resetPassword(market.dataRoot, user.id);
  assert.match(`${generated} ${password}`, /^true [0-9a-f]{24}$/);
  assert.equal(await said(market.get(`${API}/users/me`, cookieOf(changed))), '401 unauthorized');
  // The whole log: neither the three refused changes nor the direct reset add an entry.
  assert.deepEqual(
    (await readAudit(market.dataRoot)).map(({ actor, action, target }) => [actor, action, target]),
    [['li', 'auth.password', `user:${user.id}`]],
  );
});

test('built-in accounts are made once, and never over somebody else’s', async (t) => {
  // The admin password has five characters, so that account is passed over with a warning while
  // `ops` is made.
  const market = await startMarket(t, { MARKET_OPS_PASS: 'operator 1', MARKET_ADMIN_PASS: 'short' });
  await market.line(/内置账号已创建：ops\(ops\)（/);
  await market.line(/内置账号 admin 的初始密码不足 8 位/);
  // Registering this address takes the username `admin`, which the built-in account would need at
  // the next start.
  await market.person('admin@example.com');
  // Now the admin password is long enough, so the taken name is the only thing in its way.
  const again = await market.restart({ MARKET_OPS_PASS: 'operator 2', MARKET_ADMIN_PASS: 'administrator' });
  await again.line(/内置账号 admin 未创建：已有同名的注册账号/);
  assert.doesNotMatch(again.output.join('\n'), /已创建/);
  const signIn = (password: string) => again.send('POST', `${API}/users/login`, { username: 'OPS', password });
  // The changed setting doesn't touch an account that exists: the password from the first start
  // still holds.
  assert.deepEqual(
    [await said(signIn('operator 1')), await said(signIn('operator 2'))],
    ['200', '401 bad_credentials'],
  );
  // Passwords from the settings must not show up in what the market prints.
  assert.doesNotMatch(again.output.join('\n'), /operator|administrator/);
});

test('damaged accounts are left as they lie, and nobody gets in', async (t) => {
  const market = await startMarket(t, { MARKET_OPS_PASS: 'operator 1' });
  const { headers } = await market.person('li@example.com');
  const file = path.join(market.dataRoot, 'users.json');
  const sound = fs.readFileSync(file, 'utf8');
  // A text cut short, a valid record with a user that lacks its fields, and JSON of the wrong
  // kind.
  for (const damaged of [sound.slice(0, -20), '{"users": {"li": {}}}', '[]']) {
    fs.writeFileSync(file, damaged);
    // An error and not a 401: the session may be fine, but the file can't tell.
    assert.equal(await said(market.get(`${API}/users/me`, headers)), '500 internal_error');
    const registration = { email: 'new@example.com', password: PASSWORD };
    assert.equal(await said(market.send('POST', `${API}/users/register`, registration)), '500 internal_error');
    // Registration is the dangerous case, for writing a fresh file here would wipe out every
    // account.
    assert.equal(fs.readFileSync(file, 'utf8'), damaged);
  }
  // The file still holds the last damaged text, and the market refuses to start rather than seed
  // accounts over it.
  await assert.rejects(market.restart(), /内置账号种子失败/);
  fs.writeFileSync(file, sound);
  const mended = await market.restart();
  // The session from before the damage works again, so nothing was lost on the way.
  assert.equal(await said(mended.get(`${API}/users/me`, headers)), '200');
});

test('who has forgotten the password learns whom to ask, unless the operator hides it', async (t) => {
  const market = await startMarket(t);
  // Asks the first market unless a restarted one is given.
  const contact = async ({ get } = market as TestService) => (await get(`${API}/users/account-contact`)).body.contact;
  assert.equal(await contact(), null);
  fs.mkdirSync(path.join(market.folder, 'config'), { recursive: true });
  const file = path.join(market.folder, 'config/account-contact.json');
  // Tests the tidying: spaces are trimmed, a number becomes text, 201 characters are cut to 200,
  // the missing address becomes empty, and the unknown field is dropped.
  fs.writeFileSync(file, JSON.stringify({ name: ' 值班室 ', phone: 1234, note: 'x'.repeat(201), secret: 1 }));
  const known = { name: '值班室', phone: '1234', email: '', note: 'x'.repeat(200) };
  // No restart in between: the file is picked up while the market runs.
  assert.deepEqual(await contact(), known);
  // A setting that can't be parsed falls back to the file.
  const misspelt = await market.restart({ MARKET_ACCOUNT_CONTACT: '{broken' });
  assert.deepEqual(await contact(misspelt), known);
  // An empty record is a valid setting and wins over the file, which is how the contact is hidden.
  assert.equal(await contact(await misspelt.restart({ MARKET_ACCOUNT_CONTACT: '{}' })), null);
});
