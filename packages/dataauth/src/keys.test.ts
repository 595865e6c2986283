/*
 * Takes keys and grants through issuing, verification, rotation, revocation and expiry against
 * real ledger files, and checks the keys that the chat gets for itself. A test that touches a
 * ledger first calls `useLedgers` for an empty folder and known settings, and often reads the
 * outcome as a short text from `verdict`. Some tests append raw lines or write grants directly,
 * which works because the last line of a key or grant is its state. Moments in the future are
 * passed as `now` or set on a mocked clock, so that no test has to wait.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  clearDevKeyCache,
  type DataKeyError,
  devKeyFor,
  devScopes,
  findGrant,
  findKeyById,
  graceHours,
  grantHistory,
  hashKey,
  issueKey,
  listGrants,
  listKeys,
  maskHash,
  parseKey,
  resetStore,
  resolveKey,
  revokeKey,
  rotateKey,
  upsertGrant,
} from '#dataauth';
import { setEnv, tempDir } from '#tests/support';

const envId = 'lab-1';
const app = { appId: 'pump-card', envId };
const scopes = [{ system: 'BAS', deviceType: 'pump', dataDomains: ['*'], access: 'read' }];
const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/** Ledgers of the test's own, in a process that serves `lab-1`. */
function useLedgers(t: TestContext, env: Record<string, string | undefined> = {}): string {
  const folder = tempDir(t);
  // Settings of the machine that runs the tests must not leak in; `env` is spread last below, so a
  // test can still set them.
  const unset = { DATA_KEY_GRACE_HOURS: undefined, DATA_DISABLE_DEVKEY: undefined, DATA_DEVKEY_WRITE: undefined };
  setEnv(t, { ...unset, DATA_DIR: folder, DATA_ENV_ID: envId, ...env });
  // The cache of development keys belongs to the process, not to the folder. A key left from an
  // earlier folder would even be handed out again where the new folder's grant is over, since
  // `devKeyFor` then keeps the key it knows.
  clearDevKeyCache();
  return folder;
}

/** What verification answers: `ok`, or the reason of the refusal. */
function verdict(key: string, options?: { envId?: string; now?: number }): Promise<string> {
  // Both handlers go into one `then`, so a refusal becomes a text to compare, such as `403
  // key_expired`, and does not fail the test by itself.
  return resolveKey(key, options).then(
    ({ grant }) => (grant ? 'ok' : 'ok without grant'),
    (error: DataKeyError) => `${error.status} ${error.reason}`,
  );
}

test('a key is shown once, stored as a digest, and verified with its grant', async (t) => {
  const folder = useLedgers(t);
  const { key, keyId, record, grant } = await issueKey({
    ...app,
    dataScopes: scopes,
    kind: ' Base',
    label: '泵'.repeat(70),
  });
  assert.match(key, /^qzkey_lab-1_pump-card_[0-9a-f]{32}$/);
  // The label of 70 characters is cut to 60, and without `expiresAt` or `ttlDays` the key has no
  // end.
  assert.deepEqual([record.kind, record.label, record.expiresAt], ['dev', '泵'.repeat(60), null]);
  assert.ok(!JSON.stringify(record).includes('sha256'));
  // The mask keeps 19 characters: the 7 of `sha256:` and the first 12 hex digits.
  assert.match(maskHash(hashKey(key)), /^sha256:[0-9a-f]{12}…$/);
  const stored = fs.readFileSync(path.join(folder, 'keys.jsonl'), 'utf8');
  assert.ok(stored.includes(hashKey(key)) && !stored.includes(parseKey(key)!.secret));
  // A pasted key often brings white space along; it must neither break the shape nor change the
  // digest.
  const resolved = await resolveKey(` ${key}\n`);
  assert.deepEqual([resolved.keyId, resolved.appId, resolved.grant], [keyId, 'pump-card', grant]);
  await resetStore();
  assert.equal(await verdict(key), '401 unauthorized_app');
});

test('a key that does not hold is refused with its reason', async (t) => {
  useLedgers(t);
  // No data scopes are given, so no grant is written and a valid key answers `ok without grant`
  // below.
  const { key, keyId } = await issueKey({ ...app, expiresAt: '2027-01-01T00:00:00.000Z' });
  const end = Date.parse('2027-01-01T00:00:00.000Z');
  const secret = '0123456789abcdef0123456789abcdef';
  // A text of the wrong shape gives 400 and a well-formed key that the ledger lacks gives 401. The
  // end itself still counts as valid: `end` passes and one millisecond later is refused. The case
  // of the other environment uses `end` too, so that expiry cannot be the reason for its refusal.
  const cases: [string, string, { envId?: string; now?: number }, string][] = [
    ['none', '', {}, '401 unauthorized_app'],
    ['one digit short', `qzkey_lab-1_pump-card_${secret.slice(1)}`, {}, '400 invalid_key'],
    ['upper-case digit', `qzkey_lab-1_pump-card_${secret.toUpperCase()}`, {}, '400 invalid_key'],
    ['underscore in the app', `qzkey_lab-1_pump_card_${secret}`, {}, '400 invalid_key'],
    ['never issued', `qzkey_lab-1_pump-card_${secret}`, {}, '401 unauthorized_app'],
    ['at its last instant', key, { now: end }, 'ok without grant'],
    ['expired', key, { now: end + 1 }, '403 key_expired'],
    ['other environment', key, { envId: 'site-2', now: end }, '403 env_mismatch'],
  ];
  for (const [name, text, options, expected] of cases) assert.equal(await verdict(text, options), expected, name);
  await assert.rejects(resolveKey(key, { envId: 'site-2', now: end }), {
    name: 'DataKeyError',
    message: 'KEY 属于环境 lab-1，当前环境 site-2',
    detail: { keyId, keyEnvId: 'lab-1', currentEnvId: 'site-2' },
  });
});

test('an edited ledger moves no key into another environment and extends none', async (t) => {
  const folder = useLedgers(t);
  const { key, keyId } = await issueKey(app);
  const record = await findKeyById(keyId);
  // Each change is laid over the original record, so the cases do not add up. An end that is no
  // date, a missing grace time and an unknown status all refuse the key. A case with status
  // `revoked` could only stand last, because the reader drops whatever follows a revocation.
  const cases: [object, string][] = [
    [{ envId: 'site-2' }, '403 env_mismatch'],
    [{ envId, expiresAt: 'soon' }, '403 key_expired'],
    [{ status: 'rotating', rotateGraceUntil: null }, '403 key_grace_expired'],
    [{ status: 'paused' }, '403 key_revoked'],
  ];
  for (const [change, expected] of cases) {
    fs.appendFileSync(path.join(folder, 'keys.jsonl'), `${JSON.stringify({ ...record, ...change })}\n`);
    // The first case verifies in the environment that the edited line names. The refusal shows
    // that the record alone does not decide: the key's own text still says `lab-1`.
    const options = 'envId' in change && change.envId !== envId ? { envId: 'site-2' } : {};
    assert.equal(await verdict(key, options), expected, JSON.stringify(change));
  }
});

test('a revocation counts although a crash tore the line before it', async (t) => {
  const folder = useLedgers(t);
  const { key, keyId } = await issueKey(app);
  // The torn line has no line break at its end. Were the revocation simply joined to it, both
  // would be unreadable and the key would go on working.
  fs.appendFileSync(path.join(folder, 'keys.jsonl'), '{"keyId":"k_');
  assert.equal((await revokeKey(keyId, { by: 'li', reason: 'lost' }))?.status, 'revoked');
  assert.equal(await verdict(key), '403 key_revoked');
  assert.equal(await rotateKey(keyId), null, 'a revoked key never comes back');
  // The torn line counts as no key, and the two readable lines of the real one count as a single
  // key.
  assert.equal((await listKeys()).length, 1);
  assert.equal(await revokeKey('k_unknown'), null);
});

test('a key that is revoked while somebody replaces it stays revoked', async (t) => {
  useLedgers(t);
  for (const order of [
    [revokeKey, rotateKey],
    [rotateKey, revokeKey],
  ]) {
    const { key, keyId } = await issueKey(app);
    // Both changes are started before either is awaited, in the one order and then in the other.
    // Whichever line is written last, the revocation has to win.
    await Promise.all(order.map((change) => change(keyId)));
    assert.equal(await verdict(key), '403 key_revoked');
  }
});

test('a rotated key works on for its grace time, its replacement at once', async (t) => {
  useLedgers(t);
  const old = await issueKey({ ...app, dataScopes: scopes, label: 'gate', apiScopes: ['/data', ' ', '*'] });
  const before = Date.now();
  const next = await rotateKey(old.keyId, { by: 'li', graceHours: 2 });
  const end = Date.parse(next!.graceUntil);
  // The clock runs on during the call, so the end is checked against the times before and after it
  // instead of one exact value.
  assert.ok(end >= before + 2 * HOUR && end <= Date.now() + 2 * HOUR);
  assert.deepEqual(
    [await verdict(old.key, { now: end }), await verdict(old.key, { now: end + 1 })],
    ['ok', '403 key_grace_expired'],
  );
  // The replacement answers `ok` and not `ok without grant`: a grant belongs to app and
  // environment, so it covers the new key without being written again.
  assert.equal(await verdict(next!.key, { now: end + 1 }), 'ok');
  const { label, apiScopes, replacesKeyId, createdBy } = next!.record;
  // The blank entry among the API scopes is dropped at issue, and the author is whoever rotated
  // the key.
  assert.deepEqual([label, apiScopes, replacesKeyId, createdBy], ['gate', ['/data', '*'], old.keyId, 'li']);
  assert.deepEqual(
    (await listKeys({ appId: 'pump-card', kind: 'app' })).map((key) => key.keyId),
    [next!.keyId, old.keyId],
  );
  assert.deepEqual(
    (await listKeys({ status: 'rotating' })).map((key) => key.keyId),
    [old.keyId],
  );
});

test('the usual grace time', (t) => {
  // The empty text needs care, as `Number('')` is 0 and would end the grace time at once; only an
  // explicit `0` may do that. Negative and unreadable settings fall back to 24.
  for (const [setting, hours] of [
    [undefined, 24],
    ['', 24],
    ['0', 0],
    ['1.5', 1.5],
    ['-3', 24],
    ['long', 24],
  ] as const) {
    setEnv(t, { DATA_KEY_GRACE_HOURS: setting });
    assert.equal(graceHours(), hours, String(setting));
  }
});

test('a wrong request writes nothing', async (t) => {
  const folder = useLedgers(t);
  // The 33 entries are refused for their number even though they are all blank, so blanks do not
  // escape the limit of 32.
  const cases: [object, string][] = [
    [{ kind: 'root' }, 'kind 只能是 dev | app | system'],
    [{ apiScopes: Array(33).fill('') }, 'apiScopes 必须是最多 32 条的数组'],
    [{ apiScopes: ['/a', 'b'] }, 'apiScopes 非法（需以 / 开头或 *）: b'],
    [{ expiresAt: 'next year' }, 'expiresAt 不是有效的时间：next year'],
    [{ envId: 'lab_1' }, 'envId 不合法：lab_1'],
    [{ appId: 'Pump' }, 'appId 不合法：Pump'],
  ];
  for (const [change, message] of cases) {
    await assert.rejects(issueKey({ ...app, dataScopes: scopes, ...change }), { message }, message);
  }
  // Not even an empty file may appear. Valid scopes go along with each request, so a check made
  // too late would leave a grant behind without its key.
  assert.deepEqual(fs.readdirSync(folder), []);
});

test('the earlier end of key and grant holds', async (t) => {
  useLedgers(t);
  const until = (days: number) => new Date(Date.now() + days * DAY).toISOString();
  const year = until(365);
  // This grant sets the limit for the keys below. The explicit end outranks `ttlDays: 1`,
  // otherwise the 365 expected further down would be 1.
  await issueKey({ ...app, dataScopes: scopes, expiresAt: year, ttlDays: 1 });
  const days = async (request: object) => {
    const { record } = await issueKey({ ...app, ...request });
    // A few milliseconds pass between issuing and measuring; rounding to whole days absorbs them.
    return Math.round((Date.parse(record.expiresAt!) - Date.now()) / DAY);
  };
  assert.equal(await days({ ttlDays: 7 }), 7);
  assert.equal(await days({}), 365);
  // The request for 800 days is cut to the 365 that the grant has left.
  assert.equal(await days({ expiresAt: until(800) }), 365);
});

test('only a grant in force grants', async (t) => {
  useLedgers(t);
  const { key, grant } = await issueKey({ ...app, dataScopes: scopes });
  // The key itself stays valid throughout; only the grant beside it comes and goes. An end that
  // cannot be read, such as `never`, counts as passed and not as unlimited.
  const cases: [object, string][] = [
    [{ status: 'revoked' }, 'ok without grant'],
    [{ expiresAt: '2020-01-01T00:00:00Z' }, 'ok without grant'],
    [{ expiresAt: 'never' }, 'ok without grant'],
    [{ status: 'active' }, 'ok'],
  ];
  for (const [change, expected] of cases) {
    await upsertGrant({ ...grant, ...change });
    assert.equal(await verdict(key), expected, JSON.stringify(change));
  }
  await upsertGrant({ ...grant, grantId: 'g_2', appId: 'fan-card' });
  // This line is written after the one of `g_2`, so the older grant moves to the end of the list.
  await upsertGrant({ ...grant, status: 'revoked' });
  const listed = (await listGrants()).map(({ grantId, status }) => [grantId, status]);
  assert.deepEqual(listed, [
    ['g_2', 'active'],
    [grant.grantId, 'revoked'],
  ]);
  assert.equal((await listGrants({ status: 'active', appId: 'pump-card' })).length, 0);
  // The list filters the latest states, the history every line. Active lines of this app are the
  // one from issuing, the two with a changed end and the one made active again: 4.
  assert.equal((await grantHistory({ status: 'active', appId: 'pump-card' })).length, 4);
});

test('without data scopes a key falls under the grant that stands, or none', async (t) => {
  const folder = useLedgers(t);
  const { key, grant } = await issueKey(app);
  assert.deepEqual([grant.grantId, grant.dataScopes], [null, []]);
  assert.ok(!fs.existsSync(path.join(folder, 'grants.jsonl')));
  assert.equal(await verdict(key), 'ok without grant');
  // An empty list is not the same as none: it writes a grant. The key issued before falls under it
  // at once, because the grant is looked up at verification.
  const given = await issueKey({ ...app, dataScopes: [] });
  assert.equal((await resolveKey(key)).grant?.grantId, given.grant.grantId);
});

test('a development key reads everything where nobody granted anything', async (t) => {
  useLedgers(t);
  // Calls for the same app and environment run one after the other, so the second finds the key of
  // the first and the ledger gets one line.
  const [key, again] = await Promise.all([devKeyFor('pump-card'), devKeyFor('pump-card')]);
  assert.equal(again, key);
  assert.equal((await listKeys()).length, 1);
  const { grant, record } = await resolveKey(key);
  assert.deepEqual(grant?.dataScopes, [{ system: '*', deviceType: '*', dataDomains: ['*'], access: 'read' }]);
  assert.equal(record.createdBy, 'chat-devkey');
  assert.equal(parseKey(await devKeyFor())?.appId, 'demo-app');

  // Only `Date` is mocked, so real timers keep running. Eight days lie beyond the seven that a
  // development key lasts.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 8 * DAY });
  const renewed = await devKeyFor('pump-card');
  assert.notEqual(renewed, key, 'expired after seven days');
  assert.equal(await verdict(renewed!), 'ok');

  setEnv(t, { DATA_DISABLE_DEVKEY: '1' });
  // The switch is asked before the cache, so even a key that is still valid is no longer handed
  // out.
  assert.equal(await devKeyFor('pump-card'), null);
});

test('a development key never changes what an owner decided', async (t) => {
  const cases: [
    string,
    { dataScopes?: typeof scopes; status?: string; createdBy?: string; expiresAt?: string },
    string,
  ][] = [
    ['granted less', {}, 'ok'],
    ['revoked', { status: 'revoked' }, 'ok without grant'],
    ['revoked the development grant', { status: 'revoked', createdBy: 'chat-devkey' }, 'ok without grant'],
    ['granted until yesterday', { expiresAt: '2020-01-01T00:00:00Z' }, '403 key_expired'],
  ];
  for (const [name, decided, expected] of cases) {
    useLedgers(t);
    const owner = await issueKey({ ...app, dataScopes: scopes, createdBy: 'li' });
    const grant = await upsertGrant({ ...owner.grant, ...decided });
    const key = await devKeyFor('pump-card');
    assert.equal(await verdict(key!), expected, name);
    // With the expired grant this holds only because `devKeyFor` keeps the refused key; otherwise
    // every call would add another useless one to the ledger.
    assert.equal(await devKeyFor('pump-card'), key, name);
    assert.deepEqual(await findGrant('pump-card', envId), grant, name);
    assert.equal(await devScopes('pump-card', envId), null, name);
  }
});

test('a development key works again once an app whose keys were revoked is granted anew', async (t) => {
  useLedgers(t);
  const first = await devKeyFor('pump-card');
  const { grant, keyId } = await resolveKey(first);
  await upsertGrant({ ...grant!, status: 'revoked' });
  await revokeKey(keyId);
  // The cached key is revoked and so replaced, but the wildcard grant is not renewed: its
  // revocation stands.
  assert.equal(await verdict((await devKeyFor('pump-card'))!), 'ok without grant');
  await issueKey({ ...app, dataScopes: scopes, createdBy: 'li' });
  const again = await devKeyFor('pump-card');
  // No new key is needed here: the cached one is still accepted and takes on the owner's scopes at
  // its next verification.
  assert.deepEqual((await resolveKey(again)).grant?.dataScopes, scopes);
});
