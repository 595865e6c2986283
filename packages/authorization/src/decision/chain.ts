/*
 * Judges one call by running it through a series of refusals and, if none applies, counts it and
 * allows it. The steps share the mutable `Call`: grant checks narrow `left`, findings go into
 * `detail`, and the window and quota found for a grant stay on its candidate. The order is
 * therefore binding, since the quota step needs the window's attribution day and the last steps
 * need the quota. The store's counter is touched only at the very end, so a refused call uses up
 * nothing.
 */
import { describeError } from '#common';
import type { Access, Grant, GrantUsage, WindowCheck } from '#contracts/authorization';
import type {
  CandidateDeny,
  Decision,
  DecisionDetail,
  DenyReason,
  GrantState,
  QuotaCheck,
  RefusedCall,
  ScopeFailure,
} from '#contracts/decisions';
import type { ApprovalGate, CapabilityTraits } from '../approval/gate.ts';
import type { CalendarTable } from '../time/calendar.ts';
import { evaluateTimeWindows } from '../time/time-window.ts';
import { checkDevice, checkQuota, checkScope, grantState, grantWindows } from './checks.ts';
import type { AppPolicy, CapabilityLookup } from './options.ts';
import type { NormalizedRequest } from './request.ts';

/** Where grants and their counters come from. */
export interface DecisionStore {
  /** Every grant of the pair, whatever its status, sorted by `grantId`. */
  findByAppCapability(appId: string, capabilityId: string): Grant[];
  getUsage(grantId: string): GrantUsage;
  /**
   * Must get the key that `checkQuota` looked under, so that checking and counting concern the
   * same window.
   */
  consume(grantId: string, options: { windowKey: string }): GrantUsage;
}

/** What stays the same for all calls. */
export interface Rules {
  store: DecisionStore;
  /**
   * When null, a grant whose window needs a calendar is refused at the time step.
   */
  calendars: CalendarTable | null;
  appPolicy: AppPolicy;
  findCapability: CapabilityLookup;
  deviceWhitelist: ReadonlySet<string> | null;
  approvalGate: ApprovalGate;
}

/**
 * One grant with what the steps have found out about it. `window` and `quota` are unset until
 * their steps have run, so the assertions further down hold only in the order that `judge` keeps.
 */
interface Candidate {
  grant: Grant;
  state: GrantState;
  /**
   * The step that sorted this grant out. It stays null for a grant that was not active to begin
   * with; there `state` gives the cause.
   */
  deny: CandidateDeny | null;
  window?: WindowCheck;
  quota?: QuotaCheck;
}

/** One call on its way through the chain. */
export interface Call {
  /**
   * Changed in place when the access is raised.
   */
  request: NormalizedRequest;
  /**
   * One instant for validity, windows and quota, so these steps cannot disagree about the day.
   */
  nowMs: number;
  detail: DecisionDetail;
  capability: CapabilityTraits | null;
  candidates: Candidate[];
  /** The candidates that every step so far has let pass. */
  left: Candidate[];
}

/**
 * The reasons to refuse, in their order. Each step sorts out grants and refuses the call only when none is left, so
 * the reason names the furthest step that any grant reached.
 */
export function judge(rules: Rules, call: Call): Decision {
  // Each step runs only if the one before it returned null, and `countAndAllow` gives a decision
  // in every case.
  return (
    refuseApp(rules, call) ??
    refuseCapability(rules, call) ??
    refuseScope(call) ??
    refuseDevice(rules, call) ??
    refuseTime(rules, call) ??
    refuseQuota(rules, call) ??
    refuseUnapproved(rules, call) ??
    countAndAllow(rules, call)
  );
}

function refuse(call: Call, reason: DenyReason, message: string): RefusedCall {
  return { allow: false, reason, message, detail: call.detail };
}

function refuseApp({ appPolicy }: Rules, call: Call): RefusedCall | null {
  const { appId } = call.request;
  if (!appId) return refuse(call, 'unauthorized_app', '请求缺少 appId（fail-closed）');
  if (appPolicy.isAuthorized(appId)) return null;
  const message = `应用 '${appId}' 未在应用登记表中登记或未通过审批（${appPolicy.source}）`;
  return refuse(call, 'unauthorized_app', message);
}

/**
 * Besides refusing, this builds the candidate list on which the later steps work.
 */
function refuseCapability(rules: Rules, call: Call): RefusedCall | null {
  const { request, detail } = call;
  const { appId, capabilityId } = request;
  // Has to come before the grants are compared, as `covers` must see the raised access.
  raiseAccess(rules, call);
  const denied = (message: string) => refuse(call, 'capability_denied', message);
  if (!capabilityId) return denied('请求缺少 capabilityId（fail-closed）');
  const grants = rules.store.findByAppCapability(appId, capabilityId);
  if (grants.length === 0) return denied(`应用 '${appId}' 未被授予能力 '${capabilityId}'`);
  // One unreadable date refuses the call for all grants of the pair, even if another grant would
  // pass; the faulty one is not skipped.
  try {
    call.candidates = grants.map((grant) => ({ grant, state: grantState(grant, call.nowMs), deny: null }));
  } catch (error) {
    detail.error = describeError(error);
    return denied(`授权数据非法，按 fail-closed 拒绝：${detail.error}`);
  }
  // Written this early so that refusals by later steps show the states too. `refuseUnapproved`
  // replaces it with a list that also holds `deny`.
  detail.grants = call.candidates.map(({ grant, state }) => ({ grantId: grant.grantId, state }));
  call.left = call.candidates.filter(({ state }) => state === 'active');
  if (call.left.length === 0) {
    const states = detail.grants.map(({ grantId, state }) => `${grantId}=${state}`).join('、');
    return denied(`能力 '${capabilityId}' 的授权均不可用：${states}`);
  }
  return sortOut(call, 'access_mismatch', ({ grant }) => ({ ok: covers(grant.access, request.access) }))
    ? denied(`授权访问级别不足：本次调用需要 '${request.access}'，现有授权均低于该级别`)
    : null;
}

/** A capability that is declared as a write is one, whatever the request calls it. */
function raiseAccess({ findCapability }: Rules, call: Call): void {
  const { request, detail } = call;
  call.capability = findCapability(request.capabilityId);
  // Access is raised but not lowered: a write request stays a write even if the capability is
  // declared as a read.
  if (call.capability?.access !== 'write' || request.access === 'write') return;
  detail.accessEscalatedFrom = request.access;
  // Changing the request itself makes both the grant comparison and the approval policies work
  // with 'write'.
  detail.access = request.access = 'write';
}

/**
 * Write includes read, so the one pair that fails is a read grant for a write call.
 */
function covers(granted: Access, needed: Access): boolean {
  return granted === 'write' || needed === 'read';
}

/** Keeps the grants that pass. When none does, it gives the first one's check, which explains the refusal. */
function sortOut<T extends { ok: boolean }>(
  call: Call,
  deny: CandidateDeny,
  check: (candidate: Candidate) => T,
): T | null {
  // Every candidate is checked, not just those up to the first pass, because some checks also
  // store the window or quota that later steps read from the candidate.
  const results = call.left.map(check);
  const passed = call.left.filter((_, index) => results[index]!.ok);
  for (const candidate of call.left) if (!passed.includes(candidate)) candidate.deny = deny;
  // This relies on `left` not being empty on entry. `refuseCapability` sees to that at the start,
  // and each step hands on at least one candidate or ends the chain.
  if (passed.length === 0) return results[0]!;
  call.left = passed;
  return null;
}

function refuseScope(call: Call): RefusedCall | null {
  const check = sortOut(call, 'out_of_scope', ({ grant }) => checkScope(grant.scope, call.request.scope));
  if (!check) return null;
  call.detail.scopeCheck = check;
  return refuse(call, 'out_of_scope', `调用范围超出授权：${check.failed.map(describeFailure).join('；')}`);
}

function describeFailure(failure: ScopeFailure): string {
  return failure.reason === 'request_missing'
    ? `授权限定了 ${failure.dim}，但请求未携带该维度`
    : `${failure.dim} 中的 ${failure.values.join('、')} 不在授权范围内`;
}

function refuseDevice({ deviceWhitelist }: Rules, call: Call): RefusedCall | null {
  const check = sortOut(call, 'device_not_allowed', ({ grant }) => checkDevice(grant, call.request, deviceWhitelist));
  // `sortOut` returns failed checks only, so at run time the null test is the one that decides.
  if (!check || check.ok) return null;
  call.detail.deviceCheck = check;
  return refuse(call, 'device_not_allowed', check.message);
}

function refuseTime({ calendars }: Rules, call: Call): RefusedCall | null {
  const entered = call.left;
  const refused = sortOut(call, 'outside_time_window', (candidate) => {
    candidate.window = evaluateTimeWindows(grantWindows(candidate.grant), { nowMs: call.nowMs, calendars });
    // The window check reports `matched`, while `sortOut` looks for `ok`, hence the wrapper.
    return { ok: candidate.window.matched, check: candidate.window };
  });
  if (!refused) return null;
  call.detail.attributionDay = refused.check.attributionDay;
  call.detail.windowCheck = refused.check;
  // Shows the windows of all grants that got this far, whereas the message explains only the first
  // one's.
  call.detail.timeWindows = entered.flatMap(({ window }) => window!.results);
  return refuse(call, 'outside_time_window', `不在授权时间窗内：${refused.check.message}`);
}

function refuseQuota({ store }: Rules, call: Call): RefusedCall | null {
  const entered = call.left;
  const check = sortOut(call, 'quota_exceeded', (candidate) => {
    // Using the window's attribution day as the key keeps a night together: a call at 02:00 counts
    // towards the night that began the evening before.
    candidate.quota = checkQuota(store, candidate.grant, candidate.window!.attributionDay, call.nowMs);
    return candidate.quota;
  });
  if (!check) return null;
  call.detail.attributionDay = entered[0]!.window!.attributionDay;
  call.detail.quota = check;
  return refuse(call, 'quota_exceeded', `次数配额已耗尽：${check.message}`);
}

/** The first grant that is left is the one that counts, even if a later one would need no approval. */
function refuseUnapproved({ approvalGate }: Rules, call: Call): RefusedCall | null {
  const { request, detail, capability } = call;
  const { grant, window, quota } = call.left[0]!;
  detail.grantId = grant.grantId;
  detail.attributionDay = window!.attributionDay;
  detail.quota = quota!;
  detail.grants = call.candidates.map(({ grant: { grantId }, state, deny }) => ({ grantId, state, deny }));
  const { capabilityId, access, approvers, approvalRecord } = request;
  // The access is the raised one, so a policy for writes also catches a call that described itself
  // as a read.
  const approval = approvalGate.evaluate({ grant, capabilityId, capability, access, approvers, approvalRecord });
  detail.approval = approval;
  if (!approval.required || approval.satisfied) return null;
  return {
    allow: false,
    reason: 'approval_required',
    matchedGrantId: grant.grantId,
    requiresApproval: true,
    message: `需审批：${approval.reason}`,
    detail,
  };
}

function countAndAllow({ store }: Rules, call: Call): Decision {
  const { detail } = call;
  const { grant, quota } = call.left[0]!;
  const { grantId } = grant;
  const { windowKey, usedTotal, usedInWindow } = quota!;
  try {
    // A dry run writes nothing and reports the counters as `checkQuota` read them, marked with
    // `consumed: false`.
    detail.usage = detail.consume
      ? store.consume(grantId, { windowKey })
      : { total: usedTotal, windows: { [windowKey]: usedInWindow }, consumed: false };
  } catch (error) {
    // A count that fails turns the call into a refusal; letting it pass uncounted would loosen the
    // limit.
    detail.error = describeError(error);
    const message = `配额计数失败，按 fail-closed 拒绝：${detail.error}`;
    return { allow: false, reason: 'quota_exceeded', matchedGrantId: grantId, message, detail };
  }
  // Filled in by `refuseUnapproved`, which has to run before this step.
  const approval = detail.approval!;
  detail.approvalRequired = approval.required;
  const message = approval.required ? `授权通过（审批已满足：${approval.reason}）` : '授权通过';
  // `requiresApproval` tells whether approval is still outstanding, so it is false even where
  // approval was needed and given; `detail.approvalRequired` keeps that fact.
  return { allow: true, matchedGrantId: grantId, requiresApproval: false, message, detail };
}
