import type {
  Access,
  ApprovalEvaluation,
  ApprovalRecord,
  GrantUsage,
  ScopeDimension,
  WindowCheck,
  WindowEvaluation,
} from '#contracts/authorization';

/** The reasons to refuse a call, in the order in which they are examined. */
export const DENY_REASONS = Object.freeze([
  'unauthorized_app',
  'capability_denied',
  'out_of_scope',
  'device_not_allowed',
  'outside_time_window',
  'quota_exceeded',
  'approval_required',
] as const);
export type DenyReason = (typeof DENY_REASONS)[number];

export interface AuthorizationRequest {
  appId?: string | null;
  capabilityId?: string | null;
  /** Read when absent. */
  access?: Access | null;
  scope?: RequestScope | null;
  deviceId?: string | null;
  approvers?: readonly string[];
  approvalRecord?: ApprovalRecord | null;
  /** False: the call is judged but not counted. */
  consume?: boolean;
  /** Whatever else the caller wants to find again in the decision hook. */
  [extra: string]: unknown;
}

export type RequestScope = { readonly [dimension in ScopeDimension]?: string | readonly string[] };

export type Decision = AllowedCall | RefusedCall;

export interface AllowedCall {
  allow: true;
  reason?: undefined;
  matchedGrantId: string;
  requiresApproval: false;
  message: string;
  detail: DecisionDetail;
}

export interface RefusedCall {
  allow: false;
  reason: DenyReason;
  /** Named only when the call got as far as one grant. */
  matchedGrantId?: string;
  /** True with the reason `approval_required`, else absent. */
  requiresApproval?: true;
  /** One line to be shown as it is. */
  message: string;
  detail: DecisionDetail;
}

export type GrantState = 'active' | 'revoked' | 'expired' | 'not_yet_valid';

/** Why a grant was passed over; the call itself may still be allowed by another. */
export type CandidateDeny =
  'access_mismatch' | 'out_of_scope' | 'device_not_allowed' | 'outside_time_window' | 'quota_exceeded';

/** What the audit trail keeps of a decision. Later members are there when the decision got that far. */
export interface DecisionDetail {
  appId: string;
  capabilityId: string;
  access: Access;
  now: string;
  consume: boolean;
  chain: readonly DenyReason[];
  appPolicy: string;
  grants: { grantId: string; state: GrantState; deny?: CandidateDeny | null }[];
  scope: RequestScope;
  deviceId: string | null;
  accessEscalatedFrom?: Access;
  error?: string;
  scopeCheck?: GrantScopeCheck;
  deviceCheck?: DeviceCheck;
  windowCheck?: WindowCheck;
  timeWindows?: WindowEvaluation[];
  attributionDay?: string | null;
  quota?: QuotaCheck;
  grantId?: string;
  approval?: ApprovalEvaluation;
  usage?: GrantUsage & { consumed?: false };
  approvalRequired?: boolean;
  auditError?: string;
}

export interface GrantScopeCheck {
  ok: boolean;
  failed: ScopeFailure[];
  restrictedDimensions: ScopeDimension[];
}

export type ScopeFailure =
  { dim: ScopeDimension; reason: 'request_missing' } | { dim: ScopeDimension; reason: 'not_listed'; values: string[] };

export type DeviceCheck =
  | { ok: true; deviceId: string | null; source: 'grant_device_ids' | 'global_whitelist' | 'none' }
  | { ok: false; source: 'grant_device_ids' | 'global_whitelist'; message: string };

export interface QuotaCheck {
  ok: boolean;
  windowKey: string;
  usedTotal: number;
  usedInWindow: number;
  maxInvocations: number | null;
  maxInvocationsPerWindow: number | null;
  remainingTotal: number | null;
  remainingInWindow: number | null;
  message: string;
}
