/*
 * Checks how an approval gate judges calls, mostly against one policy: writes need two approvers
 * who hold a role, within a time limit. `gateWith` builds a gate with a fixed clock, and each test
 * replaces the options it is about. `evaluate` takes the call's context with the approvers so far
 * and gives a decision along with the counts and hints behind it. The last test covers policies
 * and options that are refused before anything is evaluated.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ApprovalGate, type ApprovalGateOptions, normalizeApprovalPolicy } from '#authorization';
import type { ApprovalMode, TimeoutAction } from '#contracts/authorization';

const writes = {
  policyId: 'p-write',
  appliesTo: { access: ['write'] },
  requiredRole: 'duty_manager',
  minApprovals: 2,
  timeoutMs: 600_000,
};
const roleAssignments = { duty_manager: ['u1', 'u2', 'u3'] };
/**
 * Options replace the defaults whole and are not merged with them, so `roleAssignments: {}` leaves
 * no holder of any role.
 */
const gateWith = (options: ApprovalGateOptions = {}) =>
  new ApprovalGate({ policies: [writes], roleAssignments, clock: '2026-11-23T10:00', ...options });

test('a write needs two of the persons who hold the role', () => {
  // 'u9' does not hold the role and is not counted. ' u1' is the same person as 'u1' once trimmed,
  // so one approver cannot fill both places. Valid approvers keep the order in which they were
  // given.
  const cases: [string[], string[], string][] = [
    [[], [], 'pending'],
    [['u1', 'u9'], ['u1'], 'pending'],
    [['u1', ' u1'], ['u1'], 'pending'],
    [['u9', 'u2', 'u1'], ['u2', 'u1'], 'satisfied'],
  ];
  for (const [approvers, valid, decision] of cases) {
    const result = gateWith().evaluate({ access: 'write', approvers });
    assert.deepEqual([result.decision, result.approversValid], [decision, valid]);
    assert.deepEqual([result.minApprovals, result.missing], [2, 2 - valid.length]);
  }
  assert.equal(gateWith().evaluate({ access: 'read', approvers: ['u1'] }).decision, 'not_required');
});

test('selectors are alternatives, and the first policy that fits applies', () => {
  // Either condition is enough for this policy. It stands before the one added next, so it also
  // wins where both fit, as in the first two checks.
  const gate = gateWith({ policies: [{ policyId: 'p-x', appliesTo: { capabilityIds: ['x'], sensitivity: ['P1'] } }] });
  gate.addPolicy(writes);
  const policyOf = (context: object) => gate.resolvePolicy(context)?.policyId;
  assert.equal(policyOf({ capabilityId: 'x', access: 'write' }), 'p-x');
  assert.equal(policyOf({ capabilityId: 'y', capability: { sensitivity: 'P1', access: 'write' } }), 'p-x');
  assert.equal(policyOf({ capabilityId: 'y', capability: { access: 'write' } }), 'p-write');
  // The access given with the call outweighs that of the capability: it is a read, so the policy
  // for writes does not fit.
  assert.equal(policyOf({ capabilityId: '', capability: { access: 'write' }, access: 'read' }), undefined);
});

test('a grant can demand approval without a policy, and a second approver on top of one', () => {
  // The contexts below name no access, so the policy for writes stays out and the grant alone asks
  // for approval, by holders of the role 'reviewer'.
  const gate = gateWith({ roleAssignments: { reviewer: ['r1', 'r2'] } });
  const one = gate.evaluate({ grant: { requireApproval: true }, approvers: ['r1'] });
  assert.deepEqual([one.matchedBy, one.policyId, one.decision], ['grant', 'grant-default', 'satisfied']);
  // `requireDualApproval` suffices without `requireApproval` and raises the minimum from 1 to 2.
  const dual = gate.evaluate({ grant: { requireDualApproval: true }, approvers: ['r1'] });
  assert.deepEqual([dual.minApprovals, dual.decision], [2, 'pending']);
  assert.equal(dual.hint, '该能力需双人复核（角色 reviewer），当前有效复核 1 人');
});

test('the persons of a policy replace those of its role', () => {
  // 'u1' holds the role of this policy and 'boss' does not, yet only 'boss' counts.
  const gate = gateWith({ policies: [{ ...writes, minApprovals: 1, approverIds: ['boss'] }] });
  assert.equal(gate.evaluate({ access: 'write', approvers: ['u1'] }).decision, 'pending');
  assert.equal(gate.evaluate({ access: 'write', approvers: ['boss'] }).decision, 'satisfied');
});

test('where nobody is named to approve, the mode decides', () => {
  // Without a mode, or when paused, even two approvers do not help. `fallback_single` lowers the
  // minimum from 2 to 1 and accepts anyone, but still needs that one.
  const cases: [ApprovalMode | undefined, string[], string, number, string][] = [
    [undefined, ['u1', 'u2'], 'blocked', 2, '该能力需双人复核，尚未配置复核人'],
    ['paused', ['u1', 'u2'], 'blocked', 2, '该能力按 paused 策略禁用'],
    ['fallback_single', ['anyone'], 'satisfied', 1, '尚未配置复核人，已降级为单人审批'],
    ['fallback_single', [], 'pending', 1, '尚未配置复核人，已降级为单人审批，仍缺 1 名复核人'],
  ];
  for (const [unconfiguredApproverMode, approvers, decision, minimum, hint] of cases) {
    const gate = gateWith({ unconfiguredApproverMode, roleAssignments: {} });
    const result = gate.evaluate({ access: 'write', approvers });
    assert.deepEqual([result.decision, result.minApprovals, result.hint], [decision, minimum, hint]);
    assert.equal(result.configured, false);
  }
  const gate = gateWith({ roleAssignments: {} });
  // Approvers named after construction count at once: the same gate no longer blocks.
  gate.setRoleApprovers('duty_manager', ['u7', 'u8']);
  assert.equal(gate.evaluate({ access: 'write', approvers: ['u7', 'u8'] }).decision, 'satisfied');
});

test('a pending approval that times out ends as its policy says, and a broken one blocks', () => {
  // The clock stands at 10:00 and the limit is 10 minutes. A record from 09:50:00.001 is 599,999
  // ms old and still pending; one from 09:50 has reached 600,000 ms and has timed out. An
  // unreadable time is rejected even under `auto_approve`, so a damaged record cannot approve
  // itself.
  const cases: [TimeoutAction, string, string, TimeoutAction | null][] = [
    ['reject', '2026-11-23T09:50:00.001', 'pending', null],
    ['reject', '2026-11-23T09:50', 'blocked', 'reject'],
    ['escalate', '2026-11-23T09:40', 'blocked', 'escalate'],
    ['auto_approve', '2026-11-23T09:40', 'satisfied', 'auto_approve'],
    ['auto_approve', 'not-a-time', 'blocked', 'reject'],
  ];
  for (const [timeoutAction, createdAt, decision, applied] of cases) {
    const gate = gateWith({ policies: [{ ...writes, timeoutAction }] });
    // One approver of the two needed keeps the approval open, so the outcome rests on its age.
    const result = gate.evaluate({ access: 'write', approvalRecord: { createdAt, approvers: ['u1'] } });
    assert.deepEqual([result.decision, result.timeout.applied], [decision, applied], `${timeoutAction} ${createdAt}`);
  }
  // A limit of 0 means that nothing times out, so even an unreadable time does no harm here.
  const patient = gateWith({ policies: [{ ...writes, timeoutMs: 0 }] });
  assert.equal(patient.evaluate({ access: 'write', approvalRecord: { createdAt: 'not-a-time' } }).decision, 'pending');
});

test('a policy that cannot be meant is refused', () => {
  // Each change is laid over the valid policy, so one thing is wrong at a time. A blank selector
  // counts as none, which leaves `appliesTo` without a condition.
  const refused: [object, string][] = [
    [{ policyId: '' }, '审批策略缺少 policyId'],
    [{ appliesTo: null }, "审批策略 'p-write' 缺少 appliesTo"],
    [{ appliesTo: { access: [' '] } }, "审批策略 'p-write' 的 appliesTo 至少要有一个选择条件"],
    [{ appliesTo: { access: 'write' } }, 'p-write.appliesTo.access 必须是字符串数组'],
    [
      { appliesTo: { sensitivity: ['P9'] } },
      "审批策略 'p-write' 的 appliesTo.sensitivity 非法：'P9'，可选 P1 | P2 | P3",
    ],
    [{ minApprovals: 0 }, "审批策略 'p-write' 的 minApprovals 必须是 ≥1 的整数"],
    [{ timeoutMs: 0.5 }, "审批策略 'p-write' 的 timeoutMs 必须是 ≥0 的整数"],
    [
      { timeoutAction: 'ignore' },
      "审批策略 'p-write' 的 timeoutAction 非法：'ignore'，可选 reject | escalate | auto_approve",
    ],
  ];
  for (const [change, message] of refused) {
    const expected = { name: 'AuthorizationConfigError', message };
    assert.throws(() => normalizeApprovalPolicy({ ...writes, ...change }), expected);
  }
  // The cast gets the value past the type checker, so that the check at run time is reached. It
  // throws while the gate is being built.
  assert.throws(() => gateWith({ unconfiguredApproverMode: 'lenient' as never }), {
    message: "unconfiguredApproverMode 非法：'lenient'，可选 strict | fallback_single | paused",
  });
});
