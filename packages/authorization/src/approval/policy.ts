/*
 * Turns raw approval policies into checked, frozen ones and holds the defaults for what the
 * configuration leaves out. Normalizing goes field by field and throws at the first value that
 * does not fit, so the gate can rely on whole numbers, known actions and at least one selector.
 * The id is read first because the later messages name the policy by it.
 */
import { deepFreeze, isAbsent, isRecord } from '#common';
import {
  ACCESS_VALUES,
  type ApprovalMode,
  type ApprovalPolicy,
  SENSITIVITIES,
  TIMEOUT_ACTIONS,
} from '#contracts/authorization';
import { AuthorizationConfigError } from '../fault.ts';
import { oneOf, plainText, texts } from '../values.ts';

/**
 * Under this mode a call that needs approval stays blocked until somebody is named to approve.
 */
export const DEFAULT_UNCONFIGURED_MODE: ApprovalMode = 'strict';
/**
 * Serves policies without a role as well as approval demanded by the grant alone, so assigning
 * approvers to this one role covers both.
 */
export const DEFAULT_REQUIRED_ROLE = 'reviewer';

/** Stands in when a grant demands approval and no policy says by whom. */
export const GRANT_DEFAULT_POLICY: ApprovalPolicy = deepFreeze({
  policyId: 'grant-default',
  appliesTo: {},
  requiredRole: DEFAULT_REQUIRED_ROLE,
  minApprovals: 1,
  approverIds: [],
  timeoutMs: 0,
  timeoutAction: 'reject',
});

/**
 * Fields that are not read here do not reach the result.
 */
export function normalizeApprovalPolicy(raw: unknown): ApprovalPolicy {
  if (!isRecord(raw)) throw new AuthorizationConfigError('审批策略必须是对象');
  const policyId = plainText(raw.policyId);
  if (!policyId) throw new AuthorizationConfigError('审批策略缺少 policyId');
  const label = `审批策略 '${policyId}'`;
  const appliesTo = normalizeSelectors(raw.appliesTo, policyId, label);
  // The default replaces only null and undefined; a role that comes out empty is an error.
  const requiredRole = plainText(raw.requiredRole ?? DEFAULT_REQUIRED_ROLE);
  if (!requiredRole) throw new AuthorizationConfigError(`${label} 缺少 requiredRole`);
  const minApprovals = wholeNumber(raw.minApprovals ?? 1, 1, `${label} 的 minApprovals`);
  // 0 is allowed and switches the time-out off.
  const timeoutMs = wholeNumber(raw.timeoutMs ?? 0, 0, `${label} 的 timeoutMs`);
  const timeoutAction = oneOf(raw.timeoutAction ?? 'reject', TIMEOUT_ACTIONS, `${label} 的 timeoutAction`);
  const approverIds = cleanList(raw.approverIds, `${policyId}.approverIds`);
  return deepFreeze({ policyId, appliesTo, requiredRole, minApprovals, approverIds, timeoutMs, timeoutAction });
}

/**
 * An absent selector gets no key in the result, so the gate finds undefined there and cannot match
 * by it.
 */
function normalizeSelectors(raw: unknown, policyId: string, label: string): ApprovalPolicy['appliesTo'] {
  if (!isRecord(raw)) throw new AuthorizationConfigError(`${label} 缺少 appliesTo`);
  const select = <T extends string>(name: string, choices?: readonly T[]): { [name: string]: T[] } => {
    if (isAbsent(raw[name])) return {};
    const entries = cleanList(raw[name], `${policyId}.appliesTo.${name}`);
    // Sensitivity and access have a closed set of values. A misspelt entry would otherwise give a
    // policy that silently fails to match.
    for (const entry of choices ? entries : []) oneOf(entry, choices!, `${label} 的 appliesTo.${name}`);
    return { [name]: entries as T[] };
  };
  const selectors = {
    ...select('capabilityIds'),
    ...select('capabilityClass'),
    ...select('sensitivity', SENSITIVITIES),
    ...select('access', ACCESS_VALUES),
  };
  // Entries are counted, not keys: `{ access: [] }` has a key but no condition and is refused just
  // like `{}`.
  if (Object.values(selectors).flat().length > 0) return selectors;
  throw new AuthorizationConfigError(`${label} 的 appliesTo 至少要有一个选择条件`);
}

/** The trimmed texts of a list without blanks; an absent list is empty. */
export function cleanList(value: unknown, label: string): string[] {
  if (isAbsent(value)) return [];
  if (!Array.isArray(value)) throw new AuthorizationConfigError(`${label} 必须是字符串数组`);
  return texts(value);
}

/**
 * Nothing is converted, so the string '2' is refused, as are NaN, Infinity and fractions.
 */
function wholeNumber(value: unknown, least: number, label: string): number {
  if (typeof value === 'number' && Number.isInteger(value) && value >= least) return value;
  throw new AuthorizationConfigError(`${label} 必须是 ≥${least} 的整数`);
}
