/*
 * Exercises the console log-in from outside, partly over HTTP and partly on the single functions.
 * The HTTP tests each start a service of their own through `startConsole`, so neither sessions nor
 * counted failures pass from one to another. The rest hand made-up requests straight to the guard,
 * the cookie functions and the password check, where exact addresses, times and header texts
 * matter.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import {
  adminSession,
  clientAddress,
  type GuardPolicy,
  hashPassword,
  isPassword,
  parseCookies,
  SIGN_IN_STATUSES,
  sentToken,
  signedValues,
  signInGuard,
  subjectFirst,
  writeCookie,
} from '#identity';
import { answer, createService, route } from '#server';
import { asking } from '#tests/service';

/**
 * Passes data on bare and cuts a refusal down to reason and message, so the tests can compare
 * whole bodies.
 */
const envelope = {
  success: (data: unknown) => data,
  refusal: ({ reason, message }: { reason: string; message: string }) => ({ reason, message }),
};

/** A console as a service writes it. */
async function startConsole(t: TestContext, policy: GuardPolicy) {
  const account = await hashPassword('right');
  const session = adminSession({
    cookie: 'console',
    values: signedValues({ key: 'key', form: subjectFirst }),
    lifeMs: 3_600_000,
    guard: signInGuard(policy),
    secureBehindProxy: true,
  });
  const service = createService({
    envelope,
    statuses: SIGN_IN_STATUSES,
    routes: [
      route('POST', '/login', {}, async ({ req, body }) => {
        // There is one account and the name isn't checked: whoever sends the right password is
        // signed in under the name they gave.
        const check = async () => ((await isPassword(account, body.password)) ? String(body.user) : null);
        const { subject, cookie } = await session.signIn(req, check);
        return answer({ data: { user: subject }, headers: { 'set-cookie': cookie } });
      }),
      route('POST', '/logout', {}, ({ req }) => answer({ data: {}, headers: { 'set-cookie': session.signOut(req) } })),
      route('GET', '/me', { caller: ({ req }) => session.require(req) }, ({ caller }) => ({ user: caller.subject })),
    ],
  });
  // Port 0 lets the system pick a free one, so tests don't collide.
  const { url, stop } = await service.listen({ port: 0 });
  t.after(stop);
  const { get, send } = asking(url);
  const signIn = (password: string, headers?: Record<string, string>) =>
    send('POST', '/login', { user: 'li', password }, headers);
  return { get, send, signIn };
}

test('a console knows who signed in until they sign out, also by a copy of the cookie', async (t) => {
  const { get, send, signIn } = await startConsole(t, {});
  assert.deepEqual(await get('/me'), { status: 401, body: { reason: 'unauthorized', message: '请先登录' } });
  // Upper case on purpose: the proxy's header is compared without regard to case, and `Secure`
  // appears below because of it.
  const signedIn = await signIn('right', { 'x-forwarded-proto': 'HTTPS' });
  const text = signedIn.headers.get('set-cookie')!;
  // The subject stands first because of `subjectFirst`, then digits, then 43 base64url characters,
  // the length of 32 bytes without padding. `Max-Age` is 3,600,000 ms in seconds.
  assert.match(text, /^console=li\.\d+\.[\w-]{43}; Path=\/; HttpOnly; SameSite=Lax; Max-Age=3600; Secure$/);
  const cookie = text.split(';')[0]!;
  // The broken neighbours `a=%` and `b` must not keep the console's own cookie from being read.
  assert.deepEqual((await get('/me', { cookie: `a=%; b; ${cookie}` })).body, { user: 'li' });
  const signedOut = await send('POST', '/logout', undefined, { cookie });
  // No `Secure` this time, as this request came without the proxy's header.
  assert.equal(signedOut.headers.get('set-cookie'), 'console=; Path=/; HttpOnly; SameSite=Lax; Max-Age=0');
  // Sends the old cookie again, as a copy would: clearing it in the browser isn't enough, its
  // value must be revoked too.
  assert.equal((await get('/me', { cookie })).status, 401);
});

test('guesses made all at once lock their address, and only that one', async (t) => {
  const { signIn } = await startConsole(t, { failures: 5, trustedProxies: ['127.0.0.1'] });
  const from = (address: string) => ({ 'x-forwarded-for': `1.2.3.4, ${address}` });
  const guesses = await Promise.all(Array.from({ length: 12 }, () => signIn('wrong', from('10.0.0.1'))));
  // Five of the twelve reach the password check and fail, the other seven meet the lock. Sorted,
  // since the order in which they finish doesn't matter.
  assert.deepEqual(guesses.map(({ status }) => status).sort(), [...Array(5).fill(401), ...Array(7).fill(429)]);
  const late = { reason: 'too_many_attempts', message: '失败次数过多，请 1 分钟后再试' };
  // Even the right password is turned away while the lock stands.
  assert.deepEqual(await signIn('right', from('10.0.0.1')), { status: 429, body: late });
  assert.equal((await signIn('right', from('10.0.0.2'))).status, 200);
});

test('failures count on after a lock has lapsed, until somebody signs in', async (t) => {
  // Only `Date` is mocked, so a lock can lapse without waiting while promises run as usual.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const guard = signInGuard({ failures: 2, lockMs: 1000 });
  const req = { headers: {}, socket: { remoteAddress: '::ffff:10.0.0.1' } } as never;
  const attempt = (right: boolean) => guard.attempt(req, () => right).catch((refusal) => refusal.reason);
  const outcomes: unknown[] = [];
  // The second failure reaches the limit of 2 and sets the lock, so the right password after it is
  // refused.
  for (const right of [false, false, true]) outcomes.push(await attempt(right));
  t.mock.timers.tick(1000);
  // The lock has lapsed but the count hasn't: a single further failure locks again at once.
  for (const right of [false, true]) outcomes.push(await attempt(right));
  t.mock.timers.tick(1000);
  // The success clears the count, so the failure after it is the first of a new count and doesn't
  // lock.
  for (const right of [true, false, true]) outcomes.push(await attempt(right));
  const locked = 'too_many_attempts';
  assert.deepEqual(outcomes, [false, false, locked, false, locked, true, false, true]);
});

test('where no lock is wanted, the right password is taken after any number of wrong ones', async (t) => {
  const { signIn } = await startConsole(t, {});
  const guesses = await Promise.all(Array.from({ length: 40 }, () => signIn('wrong')));
  assert.ok(guesses.every(({ status, body }) => status === 401 && body.reason === 'bad_credentials'));
  assert.equal((await signIn('right')).status, 200);
});

test('only a trusted proxy is believed about its clients', () => {
  const cases: [string, string | undefined, string[], string][] = [
    ['10.0.0.1', '1.1.1.1', [], '10.0.0.1'],
    ['::ffff:10.0.0.1', '6.6.6.6, 1.1.1.1', ['10.0.0.1'], '1.1.1.1'],
    ['10.0.0.1', '1.1.1.1, 10.0.0.2', ['10.0.0.1', '10.0.0.2'], '1.1.1.1'],
    ['10.0.0.1', '10.0.0.2, 10.0.0.1', ['10.0.0.1', '10.0.0.2'], '10.0.0.2'],
    ['10.0.0.1', undefined, ['10.0.0.1'], '10.0.0.1'],
    ['', undefined, [], 'unknown'],
  ];
  for (const [peer, forwarded, trusted, expected] of cases) {
    const req = { headers: { 'x-forwarded-for': forwarded }, socket: { remoteAddress: peer } };
    assert.equal(clientAddress(req as never, trusted), expected);
  }
});

test('what is written into a cookie is read from it', () => {
  // Holds characters that would end or garble a cookie if written raw: a semicolon, a space, a
  // percent sign and one outside ASCII.
  const value = 'a=b; c%三';
  const cookie = writeCookie('name', value, { path: '/env/' });
  assert.equal(cookie, 'name=a%3Db%3B%20c%25%E4%B8%89; Path=/env/; HttpOnly; SameSite=Lax');
  // Of two cookies with one name the later wins, `__proto__` is a name like any other, and a value
  // that can't be decoded stays as it came.
  const cookies = parseCookies({ headers: { cookie: `name=old; __proto__=x; bad=%zz;${cookie.split(';')[0]}` } });
  assert.deepEqual(
    [...cookies],
    [
      ['name', value],
      ['__proto__', 'x'],
      ['bad', '%zz'],
    ],
  );
});

test('a header of the service counts before the bearer token', () => {
  // Lower case and two spaces, both of which must be accepted. An empty `x-token` counts as not
  // sent, so the bearer token steps in.
  const authorization = 'bearer  right';
  assert.equal(sentToken({ headers: { authorization, 'x-token': 'wrong' } as never }, 'x-token'), 'wrong');
  assert.equal(sentToken({ headers: { authorization, 'x-token': '' } as never }, 'x-token'), 'right');
  assert.equal(sentToken({ headers: {} }, 'x-token'), '');
});

test('passwords are kept in the agreed form', async () => {
  // made with another implementation of the same scheme
  const hash =
    'a998df7e3141c874f4f36e62e8a9c60493d3b8712ffbe1f57814ae9a5970d77a' +
    'f75486313e4e9fa5106befe7cdaf30f771e0b616a3c449bc7b4793f907823211';
  const stored = { salt: '00112233445566778899aabbccddeeff', hash };
  assert.equal(await isPassword(stored, '密码-8位以上'), true);
  // An account without a hash, or no account at all, must not be opened by an empty password.
  assert.equal(await isPassword({ ...stored, hash: '' }, ''), false);
  assert.equal(await isPassword(undefined, ''), false);
  // Each call draws its own salt, so the same password gives two different hashes.
  const [one, two] = await Promise.all([hashPassword('same'), hashPassword('same')]);
  assert.match(one.salt, /^[\da-f]{32}$/);
  assert.match(one.hash, /^[\da-f]{128}$/);
  assert.notEqual(one.hash, two.hash);
});
