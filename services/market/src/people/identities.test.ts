/*
 * Checks who counts as an administrator, who may write to an app and who may review, by asking
 * `createIdentities` with made-up requests. Each test has a data directory of its own and fills it
 * through the market's own functions, so accounts, developer sessions and apps are really stored.
 * Console cookies are signed by hand instead, which allows expired, older and malformed ones.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { test } from 'node:test';
import { signatureOf } from '#identity';
import { newVersion } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import * as devs from '../devs.ts';
import { readSettings } from '../settings.ts';
import { ownerOf, putArtifact } from '../store.ts';
import * as users from '../users.ts';
import { createIdentities, devCookie } from './identities.ts';

/**
 * The cast lets an object with nothing but headers pass for a request, so code under test that
 * reads more of it needs more here.
 */
const asking = (headers: Record<string, string> = {}) => ({ req: { headers } as unknown as IncomingMessage });
const password = 'pass word 1';

test('administrators show a token or a session of the console', async (t) => {
  const env = {
    MARKET_DATA: tempDir(t),
    MARKET_TOKEN: 'token',
    MARKET_SESSION_SECRET: 'secret',
    MARKET_ADMIN_USER: 'boss',
  };
  const settings = readSettings(env);
  const identities = createIdentities(settings, ownerOf);
  const { created } = await users.ensureBuiltins(settings.dataRoot, {
    opsPass: password,
    adminUser: 'boss',
    adminPass: password,
  });
  // `%zz` is no valid percent-encoding. It stands before the session to show that one unreadable
  // cookie doesn't spoil the next.
  const session = (value: string) => asking({ cookie: `broken=%zz; qz_admin=${value}` });
  // Joins the parts with dots and appends their signature: `signed(later, ops)` gives
  // `later.ops.signature`.
  const signed = (...parts: string[]) => [...parts, signatureOf('secret', parts.join('.'))].join('.');
  // One is a millisecond gone, the other a minute ahead, so the cases have to finish within that
  // minute.
  const [past, later] = [Date.now() - 1, Date.now() + 60_000].map(String) as [string, string];
  const ops = Buffer.from(created[0]!.id).toString('base64url');
  // An undefined actor means refused. A wrong `x-market-token` isn't made good by a right bearer.
  // A session that names no account, or one that no longer exists, goes by the configured
  // administrator's name, `boss`.
  const cases: [who: string, asked: ReturnType<typeof asking>, actor: string | undefined][] = [
    ['nobody', asking(), undefined],
    ['a token', asking({ 'x-market-token': 'token' }), 'token'],
    ['a bearer', asking({ authorization: 'bearer  token' }), 'token'],
    ['a wrong token beside a right one', asking({ 'x-market-token': 'x', authorization: 'Bearer token' }), undefined],
    ['an operator', session(signed(later, ops)), 'ops'],
    ['a session of yesterday', session(signed(past, ops)), undefined],
    ['a session of the older form', session(signed(later)), 'boss'],
    ['a session of an account that is gone', session(signed(later, 'Z29uZQ')), 'boss'],
    ['one part too many', session(signed(later, ops, 'x')), undefined],
    ['another key', session(`${later}.${ops}.${signatureOf('other', `${later}.${ops}`)}`), undefined],
  ];
  for (const [who, asked, actor] of cases) {
    assert.equal((await identities.consoleIdentity(asked))?.actor, actor, who);
    // `isAdmin` and `consoleIdentity` decide separately, so each case checks that they agree.
    assert.equal(identities.isAdmin(asked), actor !== undefined, who);
  }
  const operator = session(signed(later, ops));
  identities.console.signOut(operator.req);
  // The request still carries its signed, unexpired cookie, so the sign-out must be remembered on
  // the market's side.
  assert.equal(identities.isAdmin(operator), false);
  assert.throws(() => identities.requireToken(operator), { reason: 'unauthorized' });
  // With neither a token nor an administrator's password the reason is `writes_disabled`; the
  // operators' password alone doesn't alter that.
  const bare = createIdentities(readSettings({ MARKET_OPS_PASS: password }), ownerOf);
  assert.throws(() => bare.requireToken(asking()), { reason: 'writes_disabled' });
});

test('an app is written to by its owner and by administrators', async (t) => {
  const env = { MARKET_DATA: tempDir(t), MARKET_TOKEN: 'token' };
  const settings = readSettings(env);
  const { dataRoot } = settings;
  const { requireWrite } = createIdentities(settings, ownerOf);
  const developer = async (name: string) => {
    const { user } = await users.register(dataRoot, { email: `${name}@example.com`, password });
    const { token, dev } = await devs.sso(dataRoot, user);
    // `devCookie` gives a whole cookie with its attributes. A browser sends back just the name and
    // value before the first semicolon.
    return { id: dev.id, asked: asking({ cookie: devCookie(token).split(';')[0]! }) };
  };
  const [li, han] = [await developer('li'), await developer('han')];
  await putArtifact(dataRoot, newVersion({ ownerId: li.id }), Buffer.from('package'));
  await putArtifact(dataRoot, newVersion({ appId: 'free' }), Buffer.from('package'));
  assert.equal((await requireWrite(li.asked, 'pump-a')).ownerId, li.id);
  // `new` has nothing stored, and `constructor` is a name that plain objects inherit, so a
  // careless lookup would find an owner for it.
  for (const app of ['free', 'new', 'constructor']) assert.equal((await requireWrite(han.asked, app)).ownerId, han.id);
  await assert.rejects(requireWrite(han.asked, 'pump-a'), { reason: 'not_owner' });
  await assert.rejects(requireWrite(han.asked, 'pump-a', { conflict: 'app_id_taken' }), { reason: 'app_id_taken' });
  await assert.rejects(requireWrite(asking(), 'new'), { reason: 'unauthorized' });
  // Switching uploads off stops even the app's owner, while the token still passes, because
  // administrators are let through before that setting is looked at.
  const closed = createIdentities({ ...settings, devUpload: false }, ownerOf);
  await assert.rejects(closed.requireWrite(li.asked, 'pump-a'), { reason: 'dev_upload_disabled' });
  assert.deepEqual(await closed.requireWrite(asking({ 'x-market-token': 'token' }), 'pump-a'), {
    actor: 'admin',
    ownerId: null,
  });
});

test('accounts with the right review, without being administrators', async (t) => {
  const settings = readSettings({ MARKET_DATA: tempDir(t), MARKET_TOKEN: 'token' });
  const { dataRoot } = settings;
  const { reviewerIdentity, isAdmin } = createIdentities(settings, ownerOf);
  const { user } = await users.register(dataRoot, { email: 'li@example.com', password });
  await users.decide(dataRoot, user.id, { decision: 'approve' });
  const { token } = await users.login(dataRoot, { email: user.email, password });
  const asked = asking({ 'x-davudov-token': token });
  // Being signed in and approved isn't enough to review.
  assert.equal(await reviewerIdentity(asked), null);
  await users.setServices(dataRoot, user.id, { services: { market: 'reviewer' } });
  // The token dates from before the right was granted, so rights must be read at each request and
  // not fixed at sign-in.
  const { role, actor } = (await reviewerIdentity(asked))!;
  assert.deepEqual([role, actor, isAdmin(asked)], ['reviewer', 'li', false]);
  // `consoleIdentity` calls this role `token`; for reviews it becomes `admin`.
  assert.equal((await reviewerIdentity(asking({ 'x-market-token': 'token' })))?.role, 'admin');
});
