import { call } from './call.ts';

export const OUTCOMES = ['success', 'denied', 'approval_required', 'error'] as const;
export type AuditOutcome = (typeof OUTCOMES)[number];

/** What the log keeps of a call's parameters: names and codes, never a value. */
export type ParamSummary = { keys: string[]; codes: string[]; deviceCode?: string | null };

/** What a caller says about a capability call or an administrative action. */
export interface AuditInput {
  traceId?: string | null;
  appId?: string | null;
  keyId?: string | null;
  /** How the caller was identified. */
  auth?: string | null;
  /** The capability called, or the name of an administrative action. */
  capabilityId?: string | null;
  actor?: string | null;
  capabilityTitle?: string | null;
  access?: string | null;
  sensitivity?: string | null;
  deviceCode?: string | null;
  /** Anything but the four outcomes is stored as `error`. */
  outcome?: string | null;
  reason?: string | null;
  matchedGrantId?: string | null;
  approvalId?: string | null;
  elapsedMs?: number | null;
  errorCode?: string | null;
  params?: ParamSummary | Record<string, unknown> | null;
}

/** One line of the audit log. The members stand in this order in the file; the chain members only in a chained log. */
export interface AuditEntry {
  traceId: string;
  ts: string;
  tsMs: number;
  appId: string | null;
  keyId: string | null;
  auth: string | null;
  capabilityId: string | null;
  actor: string | null;
  capabilityTitle: string | null;
  access: string | null;
  sensitivity: string | null;
  deviceCode: string | null;
  outcome: AuditOutcome;
  reason: string | null;
  matchedGrantId: string | null;
  approvalId: string | null;
  elapsedMs: number | null;
  errorCode: string | null;
  params: ParamSummary | Record<string, unknown>;
  seq?: number;
  prevHash?: string;
  hash?: string;
}

export interface AuditQuery {
  appId?: string;
  capabilityId?: string;
  deviceCode?: string;
  outcome?: string;
  actor?: string;
  /** Instants as ISO 8601 text, both included. */
  from?: string;
  to?: string;
  limit?: number;
}

export interface AuditStats {
  /** Entries held in memory. */
  total: number;
  byOutcome: Record<AuditOutcome, number> & Record<string, number>;
  byApp: Record<string, number>;
  /** Older entries that only the file still holds. */
  dropped: number;
}

export interface ChainBreak {
  /** Counted from 1 over all files, empty lines left out. */
  line: number;
  seq?: number;
  reason: 'bad_json' | 'prev_mismatch' | 'hash_mismatch';
  file: string;
}

export interface ChainVerification {
  ok: boolean;
  total: number;
  chained: number;
  /** Lines without a chain. */
  legacy: number;
  firstSeq: number | null;
  lastSeq: number | null;
  headHash: string | null;
  brokenAt: ChainBreak | null;
}

export interface AuditList {
  /** Where the log lies. */
  file: string;
  count: number;
  /** Entries held in memory. */
  total: number;
  /** The newest that fit. */
  records: AuditEntry[];
}

export const listAudit = call<AuditQuery, AuditList>('GET', '/audit');
export const auditStats = call<null, AuditStats>('GET', '/audit/stats');
