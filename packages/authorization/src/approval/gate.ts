/*
 * Decides whether a call needs approval by people and whether the approvers presented with it
 * suffice. An evaluation takes the first policy whose selectors match the call, falls back on the
 * approval flags of the grant, and otherwise reports that nothing is required. With a policy in
 * hand it works out the minimum number, the ids that count and the age of the approval record.
 * Three judgements then follow in a fixed order: time-out, nobody configured, head count. The
 * policy list and the role table can change after construction; evaluating only reads them.
 */
import { isAbsent } from '#common';
import {
  type Access,
  APPROVAL_MODES,
  type ApprovalEvaluation,
  type ApprovalMode,
  type ApprovalPolicy,
  type ApprovalRecord,
  type ApprovalTimeout,
  type Grant,
} from '#contracts/authorization';
import { type Clock, parseInstant, resolveNowValue } from '../time/business-time.ts';
import { distinct, oneOf, shown, texts } from '../values.ts';
import { cleanList, DEFAULT_UNCONFIGURED_MODE, GRANT_DEFAULT_POLICY, normalizeApprovalPolicy } from './policy.ts';

export interface ApprovalGateOptions {
  /** Tried in their order, so the most specific ones belong in front. */
  policies?: readonly unknown[];
  /** Role → ids of the persons who hold it. */
  roleAssignments?: Readonly<Record<string, unknown>>;
  /**
   * Decides calls for which neither the policy nor its role names an approver; `strict` when left
   * out.
   */
  unconfiguredApproverMode?: ApprovalMode;
  clock?: Clock;
}

/** What the register says of a capability, as far as policies select by it. */
export interface CapabilityTraits {
  sensitivity?: string;
  capabilityClass?: string;
  access?: string;
}

/**
 * An `access` given here goes before the one that the capability declares.
 */
export interface ApprovalContext {
  capabilityId?: string | null;
  capability?: CapabilityTraits | null;
  access?: Access | null;
}

/**
 * Approvers may come directly or inside the record; both sources are merged before anyone is
 * counted.
 */
export interface ApprovalInput extends ApprovalContext {
  grant?: Partial<Pick<Grant, 'capabilityId' | 'requireApproval' | 'requireDualApproval'>> | null;
  approvers?: readonly unknown[] | null;
  approvalRecord?: ApprovalRecord | null;
}

/** One call that needs approval, with all that decides whether it has it. */
interface Case {
  policy: ApprovalPolicy;
  /**
   * At least 1, and at least 2 when the grant demands dual approval.
   */
  minimum: number;
  /**
   * The ids whose approval counts; empty means that nobody is configured.
   */
  allowed: string[];
  /**
   * The distinct ids presented with the call, whether or not they are allowed.
   */
  provided: string[];
  timeout: ApprovalTimeout;
  mode: ApprovalMode;
}

/**
 * The part of an evaluation that depends on which judgement settled it; `evaluate` fills in the
 * rest from the case.
 */
interface Outcome extends Pick<ApprovalEvaluation, 'decision' | 'approversValid' | 'missing' | 'hint' | 'reason'> {
  /** Where it differs from the case's minimum. */
  minApprovals?: number;
}

/** Tells whether a call needs approvers and whether those presented suffice. It keeps no approvals itself. */
export class ApprovalGate {
  readonly mode: ApprovalMode;
  readonly #policies: ApprovalPolicy[];
  readonly #roles = new Map<string, string[]>();
  readonly #clock: Clock;

  constructor(options: ApprovalGateOptions = {}) {
    // A malformed policy throws here, so no gate is built with part of its policies missing.
    this.#policies = (options.policies ?? []).map(normalizeApprovalPolicy);
    for (const [role, ids] of Object.entries(options.roleAssignments ?? {})) this.setRoleApprovers(role, ids);
    const mode = options.unconfiguredApproverMode ?? DEFAULT_UNCONFIGURED_MODE;
    this.mode = oneOf(mode, APPROVAL_MODES, 'unconfiguredApproverMode');
    this.#clock = options.clock;
  }

  /**
   * Gives a copy, so that a caller cannot reorder or shorten the gate's own list.
   */
  get policies(): ApprovalPolicy[] {
    return [...this.#policies];
  }

  /** Adds a policy behind all others. */
  addPolicy(raw: unknown): ApprovalPolicy {
    // Normalizing comes before the push, so a faulty policy throws and leaves the list as it was.
    const policy = normalizeApprovalPolicy(raw);
    this.#policies.push(policy);
    return policy;
  }

  /**
   * Replaces the whole list of the role instead of adding to it. Leaving the ids out empties it,
   * which puts policies that rely on the role under the unconfigured mode.
   */
  setRoleApprovers(role: string, approverIds?: unknown): string[] {
    const ids = cleanList(approverIds, `roleAssignments.${role}`);
    this.#roles.set(role, ids);
    return [...ids];
  }

  /**
   * The first match in list order wins, so a broad policy in front hides a narrower one behind it.
   */
  resolvePolicy(context: ApprovalContext): ApprovalPolicy | null {
    return this.#policies.find((policy) => appliesTo(policy, context)) ?? null;
  }

  evaluate(input: ApprovalInput = {}): ApprovalEvaluation {
    const { grant, approvalRecord } = input;
    const matched = this.resolvePolicy({ ...input, capabilityId: input.capabilityId ?? grant?.capabilityId });
    // Someone named both in the call and in the record must count once, or one person could make
    // up a dual approval.
    const provided = distinct([...listed(input.approvers), ...listed(approvalRecord?.approvers)]);
    // Without a matching policy only the grant's flags can demand approval; a matching policy
    // demands it even if the grant has neither flag.
    if (!matched && !grant?.requireApproval && !grant?.requireDualApproval) return notRequired(provided, this.mode);

    const policy = matched ?? GRANT_DEFAULT_POLICY;
    // Dual approval can raise the policy's number but not lower it: 1 becomes 2, while 3 stays 3.
    const minimum = Math.max(policy.minApprovals, grant?.requireDualApproval ? 2 : 1);
    // Ids named by the policy replace the members of the role, they are not added to them. The
    // default policy for grants names none, so there the role table decides.
    const ids = policy.approverIds.length > 0 ? policy.approverIds : this.#roles.get(policy.requiredRole);
    const allowed = [...(ids ?? [])];
    const timeout = measureTimeout(policy, approvalRecord, this.#clock);
    const call: Case = { policy, minimum, allowed, provided, timeout, mode: this.mode };
    // An expired record is settled before anyone is counted, so enough valid approvers do not save
    // a call whose time-out rejects. The unconfigured case must also precede the count: with
    // nobody allowed, the count could not reach the minimum and `fallback_single` would have no
    // effect.
    const outcome = timedOut(call) ?? unconfigured(call) ?? countApprovers(call);
    return {
      required: true,
      satisfied: outcome.decision === 'satisfied',
      decision: outcome.decision,
      policyId: policy.policyId,
      requiredRole: policy.requiredRole,
      minApprovals: outcome.minApprovals ?? minimum,
      configured: allowed.length > 0,
      mode: this.mode,
      matchedBy: matched ? 'policy' : 'grant',
      approversAllowed: allowed,
      approversProvided: provided,
      approversValid: outcome.approversValid,
      missing: outcome.missing,
      hint: outcome.hint,
      reason: outcome.reason,
      timeout,
    };
  }
}

/**
 * A value that is no array, null included, yields no ids instead of an error, so it adds nobody to
 * the count.
 */
function listed(ids: unknown): string[] {
  return Array.isArray(ids) ? texts(ids) : [];
}

/** Any one selector suffices; they are alternatives. */
function appliesTo({ appliesTo: selectors }: ApprovalPolicy, { capabilityId, capability, access }: ApprovalContext) {
  // A missing value matches nothing, and neither does a selector that the policy leaves out, so
  // two gaps never make a match.
  const has = (entries: readonly string[] | undefined, value: unknown) =>
    !isAbsent(value) && entries !== undefined && entries.includes(shown(value));
  return (
    has(selectors.capabilityIds, capabilityId) ||
    has(selectors.capabilityClass, capability?.capabilityClass) ||
    has(selectors.sensitivity, capability?.sensitivity) ||
    has(selectors.access, access ?? capability?.access)
  );
}

/**
 * `satisfied` is false here although nothing stands in the way, so callers must look at `required`
 * as well, as `refuseUnapproved` does.
 */
function notRequired(provided: string[], mode: ApprovalMode): ApprovalEvaluation {
  return {
    required: false,
    satisfied: false,
    decision: 'not_required',
    policyId: null,
    requiredRole: null,
    minApprovals: 0,
    configured: true,
    mode,
    matchedBy: 'none',
    approversAllowed: [],
    approversProvided: provided,
    approversValid: [],
    missing: 0,
    hint: '',
    reason: '该能力无需审批',
    timeout: { enabled: false, timeoutMs: 0, timeoutAction: 'reject', expired: false, applied: null, ageMs: 0 },
  };
}

/**
 * `applied` stays null until the limit is reached and then carries the action to take, which is
 * what `timedOut` branches on. With a limit of 60000 ms, a record aged 59999 ms is still open and
 * one aged 60000 ms has expired.
 */
function measureTimeout(
  { timeoutMs, timeoutAction }: ApprovalPolicy,
  record: ApprovalRecord | null | undefined,
  clock: Clock,
): ApprovalTimeout {
  const limit = { enabled: timeoutMs > 0, timeoutMs, timeoutAction };
  // The time-out runs from the creation of the record, so a call without one cannot expire.
  if (!record || !limit.enabled) return { ...limit, expired: false, applied: null, ageMs: 0 };
  let createdAt: number;
  try {
    createdAt = parseInstant(record.createdAt);
  } catch {
    // a record whose age nobody can tell must block, even where time-outs approve
    return { ...limit, expired: true, applied: 'reject', ageMs: null, error: 'approvalRecord.createdAt 非法' };
  }
  const ageMs = resolveNowValue(clock) - createdAt;
  const expired = ageMs >= timeoutMs;
  return { ...limit, expired, applied: expired ? timeoutAction : null, ageMs };
}

/**
 * Null hands the case to the next judgement. `auto_approve` settles it with whoever was presented,
 * even nobody, while `reject` and `escalate` both block and differ only in their texts.
 */
function timedOut({ timeout, provided, minimum }: Case): Outcome | null {
  const since = `审批超时（>${timeout.timeoutMs}ms），按策略`;
  switch (timeout.applied) {
    case null:
      return null;
    case 'auto_approve': {
      const reason = `${since} auto_approve 自动通过（高风险配置，请复核）`;
      return { decision: 'satisfied', approversValid: provided, missing: 0, hint: '', reason };
    }
    case 'reject':
      return blocked(minimum, '审批超时已自动拒绝', `${since} reject 拒绝`);
    case 'escalate':
      return blocked(minimum, '审批超时已升级，需人工介入', `${since} escalate 升级，等待人工处理`);
  }
}

function blocked(missing: number, hint: string, reason: string): Outcome {
  return { decision: 'blocked', approversValid: [], missing, hint, reason };
}

/** Nobody is named to approve, so the gate's mode decides. */
function unconfigured({ allowed, mode, minimum, provided, policy }: Case): Outcome | null {
  if (allowed.length > 0) return null;
  const role = `角色 '${policy.requiredRole}'`;
  // Only `fallback_single` can let the call through; the other two modes block it whatever ids
  // were presented.
  switch (mode) {
    case 'paused':
      return blocked(minimum, '该能力按 paused 策略禁用', `${role} 尚未配置复核人，paused 策略下直接禁用该能力`);
    case 'strict':
      return blocked(
        minimum,
        `该能力需${headcount(minimum)}复核，尚未配置复核人`,
        `${role} 尚未配置复核人，strict 策略下审批不可完成（fail-closed）`,
      );
    case 'fallback_single':
      return acceptAnyone(provided, role);
  }
}

/**
 * There is no list to check against, so any one id suffices. The 1 replaces the minimum of the
 * case: where a grant asks for two and one id is presented, the evaluation reports `minApprovals`
 * 1 and is satisfied.
 */
function acceptAnyone(provided: string[], role: string): Outcome {
  const hint = '尚未配置复核人，已降级为单人审批';
  const reason = `${role} 未配置复核人，已降级为单人审批`;
  const common = { minApprovals: 1, approversValid: provided };
  return provided.length > 0
    ? { ...common, decision: 'satisfied', missing: 0, hint, reason: `${reason}（1/1）` }
    : {
        ...common,
        decision: 'pending',
        missing: 1,
        hint: `${hint}，仍缺 1 名复核人`,
        reason: `${reason}，仍需 1 名复核人`,
      };
}

/**
 * Ids that are not allowed do not help. With a and b allowed, a and x provided and a minimum of 2,
 * only a is valid, so the call stays pending with 1 missing.
 */
function countApprovers({ allowed, provided, minimum, policy: { requiredRole: role } }: Case): Outcome {
  const approversValid = provided.filter((id) => allowed.includes(id));
  const count = approversValid.length;
  if (count >= minimum) {
    const reason = `复核人数满足（${count}/${minimum}，角色 ${role}）`;
    return { decision: 'satisfied', approversValid, missing: 0, hint: '', reason };
  }
  return {
    decision: 'pending',
    approversValid,
    missing: minimum - count,
    hint: `该能力需${headcount(minimum)}复核（角色 ${role}），当前有效复核 ${count} 人`,
    reason: `待复核：已获 ${count}/${minimum} 人（角色 ${role}）`,
  };
}

function headcount(minimum: number): string {
  return minimum >= 2 ? '双人' : '单人';
}
