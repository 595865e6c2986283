/** A write grant also covers reads. */
export const ACCESS_VALUES = Object.freeze(['read', 'write'] as const);
export type Access = (typeof ACCESS_VALUES)[number];

/** Tells working days from holidays. Dates here and below are days in UTC+8, written YYYY-MM-DD. */
export interface Calendar {
  readonly id: string;
  readonly tz: 'Asia/Shanghai';
  /** ISO weekdays, 1 = Monday. */
  readonly workdays: 'mon-fri' | readonly number[];
  readonly holidays: readonly string[];
  /** Days worked although the week says otherwise, such as a Saturday that makes up for a holiday. */
  readonly specialWorkdays: readonly string[];
  readonly restdaysUseHolidayRule: boolean;
}

export interface CalendarDay {
  date: string;
  isoDow: number;
  weekdayName: string;
  kind: 'workday' | 'holiday' | 'restday';
  isWorkday: boolean;
  isHoliday: boolean;
  reason: 'special_workday' | 'listed_holiday' | 'weekly_workday' | 'weekly_rest';
  calendarId: string;
}

export const WINDOW_RULES = Object.freeze(['every_day', 'workday', 'holiday', 'custom_dates'] as const);
export type WindowRule = (typeof WINDOW_RULES)[number];

/** The hours `from` ≤ t < `to` of the days that `rule` admits. A `to` earlier than `from` lies on the next day. */
export interface TimeWindow {
  readonly from: string;
  readonly to: string;
  readonly rule: WindowRule;
  readonly calendarId: string;
  readonly customDates?: readonly string[];
  readonly excludeDates?: readonly string[];
}

export interface WindowEvaluation {
  /** Position among the grant's windows, when a list was evaluated. */
  index?: number;
  matched: boolean;
  reason: 'ok' | 'outside' | 'config_error';
  message: string;
  /** The day on which the window began that holds the instant. */
  attributionDay: string | null;
  calendarId: string | null;
  rule: string | null;
  from?: string;
  to?: string;
  crossMidnight?: boolean;
  calendarDay: CalendarDay | null;
  now?: string;
  error: unknown;
}

/** All windows of one grant at one instant. */
export interface WindowCheck {
  matched: boolean;
  /** When matched, the key under which calls of this window are counted. */
  attributionDay: string | null;
  matchedIndex: number;
  calendarId?: string;
  results: WindowEvaluation[];
  message: string;
  error: unknown;
}

export const SCOPE_DIMENSIONS = Object.freeze(['lines', 'stations', 'systems', 'deviceTypes'] as const);
export type ScopeDimension = (typeof SCOPE_DIMENSIONS)[number];

/** An empty or missing dimension restricts nothing. */
export type GrantScope = { readonly [dimension in ScopeDimension | 'deviceIds']?: readonly string[] };

export const GRANT_STATUSES = Object.freeze(['active', 'revoked', 'expired'] as const);
export type GrantStatus = (typeof GRANT_STATUSES)[number];

/** Allows one app one capability. Instants are ISO 8601 texts in UTC. */
export interface Grant {
  readonly grantId: string;
  readonly appId: string;
  readonly capabilityId: string;
  readonly access: Access;
  readonly scope: GrantScope;
  /** The first window; the others follow in `timeWindows`. Any one of them admits a call. */
  readonly timeWindow: TimeWindow | null;
  readonly timeWindows: readonly TimeWindow[];
  /** Kept for the record; no decision reads it. */
  readonly condition: GrantCondition | null;
  readonly maxInvocations: number | null;
  readonly maxInvocationsPerWindow: number | null;
  readonly requireApproval: boolean;
  readonly requireDualApproval: boolean;
  readonly validFrom: string | null;
  /** The first instant at which the grant is no longer in force. */
  readonly expiresAt: string | null;
  readonly status: GrantStatus;
  readonly grantedBy: string;
  readonly approvedBy: readonly string[];
  readonly revokedAt: string | null;
  readonly revokedBy: string | null;
}

export interface GrantCondition {
  readonly deviceState?: 'running' | 'stopped';
  readonly planActive?: boolean;
}

export interface GrantUsage {
  total: number;
  /** Calls by the day on which their time window began. */
  windows: Record<string, number>;
}

export const APP_STATUSES = Object.freeze([
  'draft',
  'pending_review',
  'approved',
  'rejected',
  'listed',
  'delisted',
] as const);
export type AppStatus = (typeof APP_STATUSES)[number];

export interface AppRegistration {
  readonly appId: string;
  readonly name: string;
  readonly status: AppStatus;
  readonly publisher: unknown;
  readonly version: unknown;
  readonly requestedCapabilities: readonly string[];
}

/** P1 is the highest (video, camera control, writes), P3 the lowest (static characteristics, statistics). */
export const SENSITIVITIES = Object.freeze(['P1', 'P2', 'P3'] as const);
export type Sensitivity = (typeof SENSITIVITIES)[number];

export const TIMEOUT_ACTIONS = Object.freeze(['reject', 'escalate', 'auto_approve'] as const);
export type TimeoutAction = (typeof TIMEOUT_ACTIONS)[number];

/** What happens to calls that need approval while nobody is named to approve them. */
export const APPROVAL_MODES = Object.freeze(['strict', 'fallback_single', 'paused'] as const);
export type ApprovalMode = (typeof APPROVAL_MODES)[number];

/** Who must approve which calls. A call is meant when any one entry of `appliesTo` fits it. */
export interface ApprovalPolicy {
  readonly policyId: string;
  readonly appliesTo: {
    readonly capabilityIds?: readonly string[];
    readonly capabilityClass?: readonly string[];
    readonly sensitivity?: readonly Sensitivity[];
    readonly access?: readonly Access[];
  };
  readonly requiredRole: string;
  readonly minApprovals: number;
  /** When not empty, these persons approve in place of the role's. */
  readonly approverIds: readonly string[];
  /** 0: a pending approval never times out. */
  readonly timeoutMs: number;
  readonly timeoutAction: TimeoutAction;
}

/** An approval under way. */
export interface ApprovalRecord {
  createdAt?: unknown;
  approvers?: readonly string[];
}

export interface ApprovalEvaluation {
  required: boolean;
  satisfied: boolean;
  decision: 'not_required' | 'satisfied' | 'pending' | 'blocked';
  policyId: string | null;
  requiredRole: string | null;
  minApprovals: number;
  /** Whether anybody is allowed to approve. */
  configured: boolean;
  mode: ApprovalMode;
  matchedBy: 'none' | 'policy' | 'grant';
  approversAllowed: string[];
  approversProvided: string[];
  approversValid: string[];
  missing: number;
  /** For the user; empty when there is nothing to show. */
  hint: string;
  reason: string;
  timeout: ApprovalTimeout;
}

export interface ApprovalTimeout {
  enabled: boolean;
  timeoutMs: number;
  timeoutAction: TimeoutAction;
  expired: boolean;
  applied: TimeoutAction | null;
  ageMs: number | null;
  error?: string;
}
