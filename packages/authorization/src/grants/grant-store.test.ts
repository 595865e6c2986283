/*
 * Pins what callers can observe of grants, their store and the app registry: the stored form,
 * refusal messages, listing, revoking, purging, usage counts and the file on disk. The tests share
 * a minimal grant, a window and a calendar registry, and they spread the grant into new objects
 * instead of changing it. Each test builds its own store or registry, and those that touch files
 * work in a temporary folder, so the order of the tests does not matter.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { AppRegistry, CalendarRegistry, GrantStore, normalizeGrant } from '#authorization';
import { tempDir } from '#tests/support';

const plain = { grantId: 'g-1', appId: 'ops', capabilityId: 'pump.read', grantedBy: 'admin' };
/**
 * The start is later than the end, so this also shows that a window across midnight is accepted.
 */
const night = { from: '22:00', to: '04:00', rule: 'holiday', calendarId: 'rail', excludeDates: ['2026-10-02'] };
const calendars = new CalendarRegistry([{ id: 'rail' }]);

test('a grant takes one stored form, which reads as itself', () => {
  const grant = normalizeGrant({
    ...plain,
    grantId: ' g-1\n',
    scope: { deviceIds: [' d1', 'd1', null, ''], lines: [], floors: ['1'] },
    timeWindows: [night, { from: '00:00', to: '04:00', calendarId: 'rail', customDates: [] }],
    condition: { planActive: 'yes', other: 1 },
    requireApproval: 'true',
    validFrom: '2026-12-01',
    approvedBy: 'boss',
  });
  // The first of several windows moves to timeWindow and the rest stay in the list. An empty scope
  // list is kept, while the unknown floors and the empty customDates disappear. The strings 'yes'
  // and 'true' become false, so text never switches a flag on here. A bare date means local
  // midnight, eight hours ahead of UTC, hence 16:00Z on the day before.
  assert.deepEqual(grant, {
    ...plain,
    access: 'read',
    scope: { lines: [], deviceIds: ['d1'] },
    timeWindow: night,
    timeWindows: [{ from: '00:00', to: '04:00', rule: 'every_day', calendarId: 'rail' }],
    condition: { planActive: false },
    maxInvocations: null,
    maxInvocationsPerWindow: null,
    requireApproval: false,
    requireDualApproval: false,
    validFrom: '2026-11-30T16:00:00.000Z',
    expiresAt: null,
    status: 'active',
    approvedBy: ['boss'],
    revokedAt: null,
    revokedBy: null,
  });
  // Normalizing twice changes nothing, so a stored grant can be read back without drifting.
  assert.deepEqual(normalizeGrant(grant), grant);
  // The freeze reaches nested lists, so a holder of the grant cannot widen its scope.
  assert.throws(() => (grant.scope.deviceIds as string[]).push('d2'), TypeError);
});

test('a malformed grant is refused with the field that is wrong', () => {
  // Each change is laid over the valid grant, so the expected message can come only from the field
  // named in it. Equal validFrom and expiresAt are refused as well: the end has to be strictly
  // later.
  const refused: [object, string][] = [
    [{ grantId: ' ' }, '授权项缺少 grantId'],
    [{ appId: null }, "授权 'g-1' 缺少 appId"],
    [{ capabilityId: '' }, "授权 'g-1' 缺少 capabilityId"],
    [{ access: 'admin' }, "授权 'g-1' 的 access 非法：'admin'，可选 read | write"],
    [{ status: 'pending' }, "授权 'g-1' 的 status 非法：'pending'，可选 active | revoked | expired"],
    [{ grantedBy: '' }, "授权 'g-1' 缺少 grantedBy（审计要求：必须记录授予人）"],
    [{ scope: [] }, "授权 'g-1' 的 scope 必须是对象"],
    [{ scope: { stations: 'ST-A' } }, "授权 'g-1' 的 scope.stations 必须是字符串数组"],
    [{ timeWindows: [night, null] }, "授权 'g-1' 的 timeWindows[1] 非法：时间窗必须是对象"],
    [
      { timeWindow: { ...night, calendarId: 'metro' } },
      "授权 'g-1' 的 timeWindow 引用了不存在的日历 'metro'（已注册：rail）",
    ],
    [{ maxInvocations: '5' }, "g-1.maxInvocations 必须是非负整数，收到 '5'"],
    [{ maxInvocationsPerWindow: -1 }, "g-1.maxInvocationsPerWindow 必须是非负整数，收到 '-1'"],
    [{ expiresAt: 'never' }, "g-1.expiresAt无法解析：'never'"],
    [{ validFrom: '2026-12-01', expiresAt: '2026-12-01' }, "授权 'g-1' 的 expiresAt 必须晚于 validFrom"],
    [{ condition: { deviceState: 'idle' } }, "授权 'g-1' 的 condition.deviceState 非法：'idle'"],
  ];
  const store = new GrantStore({ calendars });
  for (const [change, message] of refused) {
    const expected = { name: 'AuthorizationConfigError', message };
    // A valid g-0 goes ahead of the bad grant, so a store that wrote entries one by one would keep
    // it and fail the empty list check below.
    assert.throws(
      () =>
        store.putMany([
          { ...plain, grantId: 'g-0' },
          { ...plain, ...change },
        ]),
      expected,
    );
  }
  assert.deepEqual(store.list(), []);
});

test('windows may name the calendars that were known when the store was built', () => {
  const registry = new CalendarRegistry();
  const store = new GrantStore({ calendars: registry });
  registry.register({ id: 'rail' });
  // The known calendar ids were taken when the store was built, so registering rail afterwards
  // does not help. A store built without calendars, as on the next line, accepts the name
  // unchecked.
  assert.throws(() => store.put({ ...plain, timeWindow: night }), /不存在的日历 'rail'（已注册：无）$/);
  assert.equal(new GrantStore().put({ ...plain, timeWindow: night }).timeWindow?.calendarId, 'rail');
});

test('grants are listed by id and by what they allow', () => {
  const store = new GrantStore();
  const ids = (grants: { grantId: string }[]) => grants.map(({ grantId }) => grantId);
  store.putMany([
    { ...plain, grantId: 'g-b' },
    { ...plain, grantId: 'g-C', status: 'revoked' },
    { ...plain, grantId: 'g-a', appId: 'other' },
  ]);
  // Ids sort by character code, where capitals come before small letters: g-C, g-a, g-b. A
  // locale-aware sort would put g-C last.
  assert.deepEqual(ids(store.list()), ['g-C', 'g-a', 'g-b']);
  // The revoked g-C is found too, so whoever calls this has to look at the status.
  assert.deepEqual(ids(store.findByAppCapability('ops', 'pump.read')), ['g-C', 'g-b']);
  assert.deepEqual(store.findByAppCapability(undefined as never, 'pump.read'), []);
  assert.deepEqual(ids(store.list({ status: ['revoked', 'expired'] })), ['g-C']);
  assert.equal(store.remove(' g-a '), true);
  assert.equal(store.remove('g-a'), false);
});

test('a revoked grant keeps who revoked it and when', () => {
  const store = new GrantStore({ grants: [plain] });
  // A time without an offset is read as local time, so 08:00 is stored as 00:00Z.
  store.revoke('g-1', { by: 'audit', at: '2026-11-23 08:00' });
  const { status, revokedAt, revokedBy } = store.get('g-1')!;
  assert.deepEqual([status, revokedAt, revokedBy], ['revoked', '2026-11-23T00:00:00.000Z', 'audit']);
  assert.throws(() => store.revoke('g-2'), { message: "授权 'g-2' 不存在，无法吊销" });
});

test('only active grants whose time has run out are purged', () => {
  const expiresAt = '2026-11-01T00:00:00Z';
  const store = new GrantStore({
    grants: [
      { ...plain, expiresAt },
      { ...plain, grantId: 'g-2', expiresAt, status: 'revoked' },
      { ...plain, grantId: 'g-3', expiresAt: '2026-11-01T00:00:00.001Z' },
    ],
  });
  // The limit is inclusive: g-1 ends exactly at the given instant and is marked, while g-3 ends
  // one millisecond later and stays active.
  assert.deepEqual(store.purgeExpired(expiresAt), { marked: ['g-1'], removed: [] });
  assert.deepEqual(store.purgeExpired(expiresAt), { marked: [], removed: [] });
  // Gives g-3 a usage count, so that the zero after its removal shows that the count went with the
  // grant.
  store.consume('g-3');
  assert.deepEqual(store.purgeExpired('2026-12-01', { remove: true }), { marked: [], removed: ['g-3'] });
  assert.equal(store.getUsage('g-3').total, 0);
  // Even with remove set, g-1 stays, because it was already marked expired and is no longer
  // active.
  assert.deepEqual(
    store.list().map(({ status }) => status),
    ['expired', 'revoked'],
  );
});

test('calls are counted in total and by window', () => {
  const store = new GrantStore({ grants: [plain] });
  // Writing 99 into the result must not reach the store; the count of 2 below shows that a copy
  // was returned.
  store.consume('g-1', { windowKey: '2026-11-23' }).windows['2026-11-23'] = 99;
  // A negative amount counts as one call, so the total is 1 + 1 + 3 + 1 = 6 and the first window
  // holds 1 + 1 = 2.
  store.consume('g-1', { windowKey: '2026-11-23', amount: -2 });
  store.consume('g-1', { windowKey: '2026-11-24', amount: 3 });
  store.consume('g-1');
  // Replacing a grant keeps its usage, so editing it does not hand out a fresh quota.
  store.put({ ...plain, maxInvocations: 9 });
  assert.deepEqual(store.getUsage('g-1'), { total: 6, windows: { '2026-11-23': 2, '2026-11-24': 3 } });
  // The bound itself is kept and only earlier windows go; the total stays at 6.
  assert.equal(store.pruneUsageBefore('2026-11-24'), 1);
  assert.deepEqual(store.getUsage('g-1'), { total: 6, windows: { '2026-11-24': 3 } });
  store.resetUsage('g-1');
  assert.deepEqual(store.getUsage('g-1'), { total: 0, windows: {} });
});

test('a store in a file comes back as it was', (t) => {
  const filePath = path.join(tempDir(t), 'new', 'grants.json');
  const store = GrantStore.fromFile(filePath, { calendars });
  // Opening a store on a missing path writes nothing; the file and its folder appear with the
  // first change.
  assert.equal(fs.existsSync(filePath), false);
  store.apps.register({ appId: 'ops' });
  store.put({ ...plain, timeWindow: night });
  store.consume('g-1', { windowKey: '2026-11-23' });
  const text = fs.readFileSync(filePath, 'utf8');
  assert.match(text, /^\{\n {2}"savedAt": "[^"]+Z",\n {2}"version": 1,\n {2}"grants": \[\n/);
  assert.ok(text.endsWith('}\n'));

  // With autoPersist off, the removal below stays in memory and the text on disk is unchanged.
  const again = GrantStore.fromFile(filePath, { calendars, autoPersist: false });
  assert.deepEqual(again.toJSON(), store.toJSON());
  assert.equal(again.apps.isAuthorized('ops'), true);
  again.remove('g-1');
  assert.equal(fs.readFileSync(filePath, 'utf8'), text);
});

test('a file that cannot be taken over fails the store and is never lost', (t) => {
  const folder = tempDir(t);
  const filePath = path.join(folder, 'grants.json');
  const store = new GrantStore({ filePath });
  const refused: [string, RegExp][] = [
    ['{"grants": [', /^授权文件不是合法 JSON：.*grants\.json（.+）$/],
    ['[]', /^授权文件内容非法：/],
    ['{"version": 99}', /^授权文件版本不支持：99（本包支持 1）$/],
    ['{"grants": {}}', /^授权文件校验失败：/],
    [JSON.stringify({ grants: [plain, { ...plain, access: 'root' }] }), /^授权文件校验失败：授权 'g-1' 的 access 非法/],
  ];
  for (const [content, message] of refused) {
    fs.writeFileSync(filePath, content);
    assert.throws(() => new GrantStore({ filePath }), { name: 'AuthorizationConfigError', message });
    // Puts a grant in memory without saving it. A save here would replace the bad content and the
    // load below would succeed; the empty list afterwards shows that a failed load leaves no old
    // grants behind.
    store.put(plain, { silent: true });
    assert.throws(() => store.load(), { message });
    assert.deepEqual(store.list(), []);
    // This one does save, and a new store can then read the file again.
    store.put(plain);
    assert.equal(new GrantStore({ filePath }).has('g-1'), true);
  }
  const kept = fs.readdirSync(folder).filter((name) => name.startsWith('grants.json.damaged-'));
  const contents = kept.map((name) => fs.readFileSync(path.join(folder, name), 'utf8'));
  // One copy is kept for each bad content, although two loads failed on it. Both sides are sorted
  // because directory order says nothing about the order of the cases.
  assert.deepEqual(contents.sort(), refused.map(([content]) => content).sort());
});

test('only approved and listed apps may call', () => {
  let changes = 0;
  const registry = new AppRegistry([{ appId: 'ops' }, { appId: 'new', status: 'pending_review' }], () => changes++);
  registry.register({ appId: 'shop', status: 'listed', name: '商店' });
  assert.deepEqual(
    ['ops', 'new', 'shop', 'ghost'].map((appId) => registry.isAuthorized(appId)),
    [true, false, true, false],
  );
  assert.equal(registry.revoke('ops').status, 'delisted');
  assert.equal(registry.isAuthorized('ops'), false);
  assert.deepEqual(
    registry.list().map(({ name }) => name),
    ['ops', 'new', '商店'],
  );
  // Counts the registration of shop and the revocation of ops; the two apps given to the
  // constructor are not reported.
  assert.equal(changes, 2);
  assert.throws(() => registry.revoke('ghost'), { message: "应用 'ghost' 未登记，无法吊销" });
  assert.throws(
    () => registry.register({ appId: 'x', status: 'ghost' }),
    /status 非法：'ghost'，可选 draft \| pending/,
  );
});
