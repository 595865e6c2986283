/*
 * Tests the decision chain as a whole through `createDecider`, mostly with a real `GrantStore`,
 * and compares reasons, messages and counters. `world` builds a new decider for each scenario, so
 * counts do not leak from one to the next, and a test overrides only what it is about. The clock
 * stands still unless a test brings its own. Many messages are compared word for word, so
 * rewording one in the source means changing it here as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  AuthorizationConfigError,
  CalendarRegistry,
  createDecider,
  type DeciderOptions,
  GrantStore,
} from '#authorization';
import type { AuthorizationRequest, Decision } from '#contracts/decisions';

/**
 * The time windows in the tests refer to this id.
 */
const calendars = new CalendarRegistry([{ id: 'rail' }]);
const plain = { grantId: 'g-read', appId: 'ops', capabilityId: 'pump.read', grantedBy: 'admin' };
const call = { appId: 'ops', capabilityId: 'pump.read' };
/**
 * Lies inside the window from 22:00 to 04:00 and outside the one from 00:00 to 04:00; tests depend
 * on both.
 */
const MONDAY_NIGHT = '2026-11-23T22:30';

/** A decider over these grants (each on top of the plain one) at Monday 22:30. */
function world(grants: object[] = [{}], options: Partial<DeciderOptions> = {}) {
  const store = new GrantStore({ calendars, grants: grants.map((grant) => ({ ...plain, ...grant })) });
  // The options come last, so a test can replace any part, the store included.
  return createDecider({ store, calendars, apps: ['ops'], clock: MONDAY_NIGHT, ...options });
}

/**
 * Boils a decision down to one word. A refusal for want of approval also names a grant, but yields
 * its reason here.
 */
const verdict = ({ allow, reason, matchedGrantId }: Decision) => (allow ? matchedGrantId : reason);

test('an allowed call is counted and explained', () => {
  const decider = world([{ maxInvocations: 5 }]);
  const { allow, matchedGrantId, requiresApproval, message, detail } = decider.decide(call);
  assert.deepEqual([allow, matchedGrantId, requiresApproval, message], [true, 'g-read', false, '授权通过']);
  assert.equal(detail.now, '2026-11-23 22:30（周一，Asia/Shanghai）');
  assert.deepEqual(detail.grants, [{ grantId: 'g-read', state: 'active', deny: null }]);
  // A counted call carries what the store returned, without the `consumed` flag of a dry run.
  assert.deepEqual(detail.usage, { total: 1, windows: { '2026-11-23': 1 } });
  // The quota was read before the count, so all 5 still show as remaining although the total is
  // now 1.
  assert.equal(detail.quota?.remainingTotal, 5);
});

test('a request is refused for the first thing that is wrong with it', () => {
  // Restricts two dimensions, so one request can show both failures: a value that is not listed
  // and a dimension that is missing.
  const stations = { scope: { stations: ['ST-A'], systems: ['BAS'] } };
  // Each row holds the changes to the plain grant, the request, and the expected reason and
  // message. Some rows are wrong in two ways to pin down the order: the unknown app also lacks a
  // capability, and the grant in the device row has no quota either.
  const cases: [object, AuthorizationRequest, string, string][] = [
    [{}, {}, 'unauthorized_app', '请求缺少 appId（fail-closed）'],
    [{}, { appId: 'ops' }, 'capability_denied', '请求缺少 capabilityId（fail-closed）'],
    [{}, { appId: 'x' }, 'unauthorized_app', "应用 'x' 未在应用登记表中登记或未通过审批（授权应用清单（1 个））"],
    [
      {},
      { ...call, access: 'write' },
      'capability_denied',
      "授权访问级别不足：本次调用需要 'write'，现有授权均低于该级别",
    ],
    [{ status: 'revoked' }, call, 'capability_denied', "能力 'pump.read' 的授权均不可用：g-read=revoked"],
    [{ validFrom: '2026-12-01' }, call, 'capability_denied', "能力 'pump.read' 的授权均不可用：g-read=not_yet_valid"],
    [{ expiresAt: MONDAY_NIGHT }, call, 'capability_denied', "能力 'pump.read' 的授权均不可用：g-read=expired"],
    [
      stations,
      { ...call, scope: { stations: ['ST-A', 'ST-B'] } },
      'out_of_scope',
      '调用范围超出授权：stations 中的 ST-B 不在授权范围内；授权限定了 systems，但请求未携带该维度',
    ],
    [
      { scope: { deviceIds: ['d1'] }, maxInvocations: 0 },
      call,
      'device_not_allowed',
      '该授权限定了设备白名单，但请求未携带 deviceId（fail-closed）',
    ],
  ];
  for (const [grant, request, reason, message] of cases) {
    const decision = world([grant]).decide(request);
    assert.deepEqual([decision.allow, decision.reason, decision.message], [false, reason, message]);
  }
  // Gives one dimension as a bare string and the other as a list; both forms must pass.
  // `validFrom` equals the current time, which tests the inclusive start against the exclusive end
  // in the row for `expiresAt`.
  const inside = { ...call, scope: { stations: 'ST-A', systems: ['BAS'] } };
  assert.equal(verdict(world([{ ...stations, validFrom: MONDAY_NIGHT }]).decide(inside)), 'g-read');
});

test('several grants: the furthest step names the reason, the first that passes is counted', () => {
  const day = { timeWindow: { from: '00:00', to: '04:00', calendarId: 'rail' } };
  const elsewhere = { grantId: 'g-a', scope: { stations: ['ST-A'] } };
  // g-a already fails on scope, while g-b passes it and fails on time, so time is the reason
  // given.
  const late = world([elsewhere, { grantId: 'g-b', ...day }]).decide({ ...call, scope: { stations: ['ST-B'] } });
  assert.equal(late.reason, 'outside_time_window');
  assert.equal(late.detail.windowCheck?.results[0]?.from, '00:00');

  // Handed over as c, a, b but judged in the order of the ids: g-a fails on scope, g-b is the
  // first to pass and is counted, and g-c stays at 0.
  const decider = world([{ grantId: 'g-c' }, elsewhere, { grantId: 'g-b' }]);
  const chosen = decider.decide(call);
  assert.equal(verdict(chosen), 'g-b');
  assert.deepEqual(
    chosen.detail.grants.map(({ deny }) => deny),
    ['out_of_scope', null, null],
  );
  assert.deepEqual(
    ['g-b', 'g-c'].map((id) => decider.store.getUsage(id).total),
    [1, 0],
  );

  // g-b needs no approval and would let the call through, yet g-a comes first and decides alone.
  const held = world([{ grantId: 'g-a', requireApproval: true }, { grantId: 'g-b' }]).decide(call);
  assert.deepEqual([held.reason, held.requiresApproval, held.matchedGrantId], ['approval_required', true, 'g-a']);
  assert.match(held.message, /^需审批：角色 'reviewer' 尚未配置复核人，strict 策略下审批不可完成/);
});

test('calls of one night share its quota across midnight', () => {
  // The clock function reads this anew for each call, so the loop moves time by assigning to it.
  let now = '';
  const night = { from: '22:00', to: '04:00', calendarId: 'rail' };
  // With the night window, 02:00 on the 24th still belongs to the night of the 23rd and finds its
  // quota spent, while 23:00 opens a new one. Without a window the date counts: 23:59 and 00:00
  // both pass, one minute apart, and 00:01 is the second call of its day.
  const steps: [object, [string, string][]][] = [
    [
      { timeWindow: night, maxInvocationsPerWindow: 1 },
      [
        ['2026-11-23T23:00', 'g-read'],
        ['2026-11-24T02:00', 'quota_exceeded'],
        ['2026-11-24T23:00', 'g-read'],
      ],
    ],
    [
      { maxInvocationsPerWindow: 1 },
      [
        ['2026-11-23T23:59', 'g-read'],
        ['2026-11-24T00:00', 'g-read'],
        ['2026-11-24T00:01', 'quota_exceeded'],
      ],
    ],
  ];
  for (const [grant, calls] of steps) {
    // One decider serves all calls of a step, because the counters have to carry over.
    const decider = world([grant], { clock: () => now });
    for (const [at, expected] of calls) {
      now = at;
      assert.equal(verdict(decider.decide(call)), expected, at);
    }
  }
  // A limit of 0 admits no call at all, and both exhausted limits appear in one message.
  const spent = world([{ maxInvocations: 0, maxInvocationsPerWindow: 0 }]).decide(call);
  assert.equal(spent.message, '次数配额已耗尽：累计 0/0 已用尽；本窗口（2026-11-23）0/0 已用尽');
});

test('only an allowed call that is meant to count is counted', () => {
  const decider = world([{ maxInvocations: 1 }, { grantId: 'g-w', capabilityId: 'pump.set', requireApproval: true }]);
  const total = () => decider.store.getUsage('g-read').total;
  // A preview does not count, even when the request itself asks for it.
  const preview = decider.preview({ ...call, consume: true });
  assert.deepEqual(preview.detail.usage, { total: 0, windows: { '2026-11-23': 0 }, consumed: false });
  decider.decide({ ...call, consume: false });
  // Refused for lack of approval, so it never gets as far as the counter.
  decider.decide({ ...call, capabilityId: 'pump.set' });
  assert.deepEqual([total(), decider.store.getUsage('g-w').total], [0, 0]);
  // The option beside the request overrides the flag inside it.
  decider.decide({ ...call, consume: false }, { consume: true });
  assert.equal(total(), 1);
  // The single use is spent by now, so a further check finds no quota left.
  assert.equal(verdict(decider.check(call)), 'quota_exceeded');
});

test('a capability declared as a write is one, whatever the call says', () => {
  const entry = { id: 'pump.read', access: 'write' };
  // The same entry as a list, as an object keyed by id and as a Map; all three must act alike.
  for (const capabilities of [[entry], { 'pump.read': entry }, new Map([['pump.read', entry]])]) {
    const { reason, detail } = world([{}], { capabilities }).decide(call);
    assert.deepEqual([reason, detail.access, detail.accessEscalatedFrom], ['capability_denied', 'write', 'read']);
  }
  // This grant does cover writes, so the call gets past the access check. The policy selects
  // writes only and still applies, which shows that the gate receives the raised access.
  const policies = [{ policyId: 'p', appliesTo: { access: ['write'] } }];
  const decider = world([{ access: 'write' }], { capabilities: [entry], approval: { policies } });
  assert.equal(verdict(decider.decide(call)), 'approval_required');
});

test('apps are admitted by every form of registration, and by nothing else', () => {
  // A function must return true itself; the truthy 'yes' admits nobody. Entries that are pending
  // or rejected do not admit the app either, and leaving `apps` out refuses it.
  const cases: [DeciderOptions['apps'], boolean][] = [
    [undefined, false],
    [['ops'], true],
    [[{ appId: 'ops' }], true],
    [[{ appId: 'ops', status: 'pending_review' }], false],
    [{ ops: true }, true],
    [{ ops: 'listed' }, true],
    [{ ops: { status: 'rejected' } }, false],
    [(appId) => appId === 'ops', true],
    [() => 'yes', false],
  ];
  for (const [apps, allowed] of cases) {
    assert.equal(world([{}], { apps }).decide(call).allow, allowed, JSON.stringify(apps));
  }
  // Every plain object answers to `__proto__` through its prototype, so a bare property lookup
  // would take this app for a registered one. A grant for it exists, which leaves the app check as
  // the only cause.
  const named = world([{ appId: '__proto__' }], { apps: {} }).decide({ ...call, appId: '__proto__' });
  assert.equal(named.reason, 'unauthorized_app');
});

test('a device must be on the global list and on the list of the grant', () => {
  const deviceWhitelist = new Set(['d1', 'd2']);
  // Each row holds the global list, the grant's list, the device and whether it passes. With both
  // lists filled, d9 is only on the grant's and d1 only on the global one, so just d2 passes. Two
  // empty lists ask for no device at all.
  const cases: [DeciderOptions['deviceWhitelist'], string[], string | undefined, boolean][] = [
    [deviceWhitelist, [], 'd1', true],
    [deviceWhitelist, [], 'd9', false],
    [deviceWhitelist, [], undefined, false],
    [deviceWhitelist, ['d2', 'd9'], 'd9', false],
    [deviceWhitelist, ['d2', 'd9'], 'd1', false],
    [deviceWhitelist, ['d2', 'd9'], 'd2', true],
    [[], [], undefined, true],
  ];
  for (const [whitelist, deviceIds, deviceId, allowed] of cases) {
    const decider = world([{ scope: { deviceIds } }], { deviceWhitelist: whitelist });
    assert.equal(decider.decide({ ...call, deviceId }).allow, allowed, `${deviceIds} ${deviceId}`);
  }
});

test('what goes wrong on the way refuses the call', () => {
  const store = new GrantStore({ grants: [plain] });
  const [grant] = store.list();
  // Stands in for the store and returns a good grant next to one whose expiry cannot be read; the
  // good one must not rescue the call.
  const broken = {
    getUsage: () => store.getUsage('g-read'),
    findByAppCapability: () => [grant!, { ...grant!, grantId: 'g-z', expiresAt: 'soon' }],
    consume: () => store.consume('g-read'),
  };
  const unread = world([], { store: broken }).decide(call);
  assert.equal(unread.reason, 'capability_denied');
  assert.equal(unread.message, "授权数据非法，按 fail-closed 拒绝：g-z.expiresAt无法解析：'soon'");

  const full = () => {
    throw new Error('disk full');
  };
  // The grant passes every check and the failure strikes at the count, so the refusal can name the
  // matched grant.
  const uncounted = world([], { store: { ...broken, findByAppCapability: () => [grant!], consume: full } }).decide(
    call,
  );
  assert.deepEqual([uncounted.reason, uncounted.matchedGrantId], ['quota_exceeded', 'g-read']);
  assert.equal(uncounted.message, '配额计数失败，按 fail-closed 拒绝：disk full');

  // The clock is inside this window, so only the missing calendar table can cause the refusal.
  const windowed = { timeWindow: { from: '22:00', to: '04:00', calendarId: 'rail' } };
  assert.match(
    world([windowed], { calendars: null }).decide(call).message,
    /^不在授权时间窗内：日历解析失败：未提供日历表/,
  );
});

test('the hook sees every decision and changes none', () => {
  const seen: unknown[] = [];
  // Throws after noting the call, to show that a failing hook leaves the decision as it is and
  // only adds its error to the detail.
  const onDecision: DeciderOptions['onDecision'] = ({ allow }, { appId, trace }) => {
    seen.push([allow, appId, trace]);
    throw new Error('审计写入失败');
  };
  const decider = world([{}], { onDecision });
  // The app id is trimmed before it is matched, and the hook sees the trimmed form.
  const decision = decider.decide({ ...call, appId: ' ops ', trace: 7 });
  assert.deepEqual([decision.allow, decision.detail.auditError], [true, '审计写入失败']);
  decider.decide({});
  // An unknown access value raises an error instead of a refusal and does not reach the hook, so
  // `seen` holds two entries after three calls.
  assert.throws(() => decider.decide({ ...call, access: 'admin' as never }), {
    name: 'AuthorizationConfigError',
    message: "请求 access 非法：'admin'，可选 read | write",
  });
  assert.deepEqual(seen, [
    [true, 'ops', 7],
    [false, '', undefined],
  ]);
});

test('a decider is not made from options that it does not understand', () => {
  // A Set is refused for `apps`, although `deviceWhitelist` accepts one.
  const refused: [object, RegExp][] = [
    [{ store: {} }, /^createDecider 需要 GrantStore 实例/],
    [{ apps: 5 }, /^apps 参数类型非法：number$/],
    [{ apps: new Set(['ops']) }, /^apps 参数类型非法：set$/],
    [{ capabilities: 'all' }, /^capabilities 参数类型非法：string$/],
    [{ deviceWhitelist: 'd1' }, /^deviceWhitelist 必须是数组或 Set，收到 string$/],
  ];
  for (const [options, message] of refused) {
    assert.throws(
      () => world([], options),
      (error) => error instanceof AuthorizationConfigError && message.test(error.message),
    );
  }
  // A clock without a value raises an error rather than giving a refusal, since no instant is
  // there to judge by.
  assert.throws(() => world([{}], { clock: () => null }).decide(call), /^AuthorizationConfigError: clock 返回空值/);
});
