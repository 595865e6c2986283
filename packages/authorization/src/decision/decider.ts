/*
 * Turns loosely typed options into one rule set and judges calls against it. The options are
 * normalized once, at creation, so a malformed one throws there and not at the first call. A call
 * then reads the clock, normalizes the request, starts a detail record and hands all of it to
 * judge. The hook runs last, when the verdict already stands. Store and calendars are held by
 * reference, not copied.
 */
import { describeError } from '#common';
import { type AuthorizationRequest, DENY_REASONS, type Decision, type DecisionDetail } from '#contracts/decisions';
import { ApprovalGate, type ApprovalGateOptions } from '../approval/gate.ts';
import { AuthorizationConfigError } from '../fault.ts';
import { type Clock, localParts, resolveNowValue, TZ } from '../time/business-time.ts';
import type { CalendarTable } from '../time/calendar.ts';
import { type DecisionStore, judge, type Rules } from './chain.ts';
import {
  type AppsOption,
  type CapabilitiesOption,
  normalizeAppPolicy,
  normalizeCapabilities,
  normalizeDeviceWhitelist,
} from './options.ts';
import { type NormalizedRequest, normalizeRequest } from './request.ts';

export interface DeciderOptions {
  store: DecisionStore;
  /** Without calendars no time window admits anything. */
  calendars?: CalendarTable | null;
  /** Without apps every call is refused. */
  apps?: AppsOption | null;
  capabilities?: CapabilitiesOption | false | null;
  /** Devices that any call may reach at all; an empty list restricts nothing. */
  deviceWhitelist?: readonly string[] | ReadonlySet<string> | false | null;
  clock?: Clock;
  approval?: ApprovalGate | ApprovalGateOptions | null;
  /** Sees every decision before the caller does. A fault here changes no verdict. */
  onDecision?: ((decision: Decision, request: NormalizedRequest) => void) | null;
}

export interface Decider {
  /** Judges a call, and counts it against the grant's quota when it is allowed. */
  decide(request: AuthorizationRequest, options?: { consume?: boolean }): Decision;
  /** Judges a call without counting it. */
  preview(request: AuthorizationRequest): Decision;
  check(request: AuthorizationRequest): Decision;
  readonly store: DecisionStore;
  readonly calendars: CalendarTable | null;
  readonly approvalGate: ApprovalGate;
  nowMs(): number;
}

/** Decides whether an app may call a capability now. Whatever is missing or malformed refuses. */
export function createDecider(options: DeciderOptions): Decider {
  const { store, calendars = null, clock, onDecision } = options;
  if (typeof store?.findByAppCapability !== 'function') {
    throw new AuthorizationConfigError('createDecider 需要 GrantStore 实例（含 findByAppCapability）');
  }
  const rules: Rules = {
    store,
    calendars,
    appPolicy: normalizeAppPolicy(options.apps),
    findCapability: normalizeCapabilities(options.capabilities),
    deviceWhitelist: normalizeDeviceWhitelist(options.deviceWhitelist),
    approvalGate: approvalGateOf(options.approval, clock),
  };

  function decide(given: AuthorizationRequest, { consume }: { consume?: boolean } = {}): Decision {
    // One reading of the clock serves the whole decision, so the time written in the detail and
    // the time judged are the same instant.
    const nowMs = resolveNowValue(clock);
    const request = normalizeRequest(given);
    // The option wins over the request's own flag, and only an explicit false stops the counting:
    // with neither given, undefined !== false makes consume true.
    const detail = startDetail(request, nowMs, rules, (consume ?? request.consume) !== false);
    const decision = judge(rules, { request, nowMs, detail, capability: null, candidates: [], left: [] });
    // A throwing hook leaves its error text in the detail, and the decision is still returned.
    try {
      if (typeof onDecision === 'function') onDecision(decision, request);
    } catch (error) {
      detail.auditError = describeError(error);
    }
    return decision;
  }

  // The false passed here beats a request that itself carries consume: true.
  const preview = (request: AuthorizationRequest) => decide(request, { consume: false });
  const { approvalGate } = rules;
  return { decide, preview, check: preview, store, calendars, approvalGate, nowMs: () => resolveNowValue(clock) };
}

function approvalGateOf(approval: DeciderOptions['approval'], clock: Clock): ApprovalGate {
  // A ready gate keeps its own clock. Plain options without a clock take the decider's, and null
  // options spread to nothing, which leaves a gate with just that clock.
  if (approval instanceof ApprovalGate) return approval;
  return new ApprovalGate({ ...approval, clock: approval?.clock ?? clock });
}

function startDetail(request: NormalizedRequest, nowMs: number, rules: Rules, consume: boolean): DecisionDetail {
  const { appId, capabilityId, access, scope, deviceId } = request;
  // This clock is a piece of the local time text, not the Clock that the decider was given.
  const { dateStr, clock, weekdayName } = localParts(nowMs);
  const now = `${dateStr} ${clock}（${weekdayName}，${TZ}）`;
  const { source } = rules.appPolicy;
  return {
    appId,
    capabilityId,
    access,
    now,
    consume,
    chain: DENY_REASONS,
    appPolicy: source,
    grants: [],
    scope,
    deviceId,
  };
}
