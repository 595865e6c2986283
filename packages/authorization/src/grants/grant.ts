/*
 * Turns untyped grant input into a frozen Grant or throws an AuthorizationConfigError. The
 * identity is read first, because the messages of the later steps carry the grant id. Scope,
 * windows, limits, validity and condition then pass through helpers that build new values, which
 * are put together at the end. Nothing is kept between calls; the calendar ids to check against
 * come from the caller. GrantStore sends the grants it is given, and those it loads from its file,
 * through here.
 */
import { deepFreeze, describeError, isAbsent, isRecord } from '#common';
import {
  ACCESS_VALUES,
  GRANT_STATUSES,
  type Grant,
  type GrantCondition,
  type GrantScope,
  SCOPE_DIMENSIONS,
  type TimeWindow,
} from '#contracts/authorization';
import { AuthorizationConfigError } from '../fault.ts';
import { parseInstant } from '../time/business-time.ts';
import { normalizeTimeWindow } from '../time/time-window.ts';
import { distinct, oneOf, plainText, shown, texts } from '../values.ts';

export interface GrantChecks {
  /** The calendars that windows may name; null to accept any id. */
  calendarIds?: ReadonlySet<string> | null;
}

/** Checks a grant on its way in. A grant that came from here gives an equal one. */
export function normalizeGrant(raw: unknown, { calendarIds = null }: GrantChecks = {}): Grant {
  if (!isRecord(raw)) throw new AuthorizationConfigError('授权项必须是对象');
  const { grantId, appId, capabilityId, access, status, grantedBy } = normalizeIdentity(raw);
  const label = `授权 '${grantId}'`;
  const scope = normalizeScope(raw.scope, label);
  // The first window of the joined list becomes `timeWindow`, the rest `timeWindows`: with
  // `timeWindow` absent and `timeWindows` [A, B] the grant gets A and [B]. A second pass gives the
  // same split, so a saved grant loads back unchanged in this respect.
  const [timeWindow = null, ...timeWindows] = normalizeWindows(raw, label, calendarIds);
  const maxInvocations = normalizeLimit(raw.maxInvocations, `${grantId}.maxInvocations`);
  const maxInvocationsPerWindow = normalizeLimit(raw.maxInvocationsPerWindow, `${grantId}.maxInvocationsPerWindow`);
  const { validFrom, expiresAt } = normalizeValidity(raw, grantId);
  const condition = normalizeCondition(raw.condition, label);
  // Frozen because the store hands out this very object; it changes a status on a spread copy. The
  // approval flags count only as the boolean true, so 'true' or 1 gives false.
  return deepFreeze({
    grantId,
    appId,
    capabilityId,
    access,
    scope,
    timeWindow,
    timeWindows,
    condition,
    maxInvocations,
    maxInvocationsPerWindow,
    requireApproval: raw.requireApproval === true,
    requireDualApproval: raw.requireDualApproval === true,
    validFrom,
    expiresAt,
    status,
    grantedBy,
    approvedBy: textList(raw.approvedBy),
    revokedAt: isAbsent(raw.revokedAt) ? null : shown(raw.revokedAt),
    revokedBy: isAbsent(raw.revokedBy) ? null : shown(raw.revokedBy),
  });
}

/**
 * A missing or null `access` becomes 'read' and such a `status` 'active'; the other fields have no
 * default and must be given.
 */
function normalizeIdentity(raw: Record<string, unknown>) {
  const grantId = required(raw.grantId, '授权项缺少 grantId');
  const label = `授权 '${grantId}'`;
  return {
    grantId,
    appId: required(raw.appId, `${label} 缺少 appId`),
    capabilityId: required(raw.capabilityId, `${label} 缺少 capabilityId`),
    access: oneOf(raw.access ?? 'read', ACCESS_VALUES, `${label} 的 access`),
    status: oneOf(raw.status ?? 'active', GRANT_STATUSES, `${label} 的 status`),
    grantedBy: required(raw.grantedBy, `${label} 缺少 grantedBy（审计要求：必须记录授予人）`),
  };
}

function required(value: unknown, message: string): string {
  const text = plainText(value);
  if (!text) throw new AuthorizationConfigError(message);
  return text;
}

/** A list loses blanks and repeats; a single value stands for a list of one. */
export function textList(value: unknown): string[] {
  if (isAbsent(value)) return [];
  return Array.isArray(value) ? distinct(texts(value)) : [shown(value)];
}

function normalizeScope(scope: unknown, label: string): GrantScope {
  if (isAbsent(scope)) return {};
  if (!isRecord(scope)) throw new AuthorizationConfigError(`${label} 的 scope 必须是对象`);
  // Keys outside the known dimensions and `deviceIds` are dropped without an error. An absent
  // dimension leaves no key in the result, while an empty array keeps its key.
  const given = [...SCOPE_DIMENSIONS, 'deviceIds'].filter((dimension) => !isAbsent(scope[dimension]));
  return Object.fromEntries(
    given.map((dimension) => {
      if (Array.isArray(scope[dimension])) return [dimension, textList(scope[dimension])];
      throw new AuthorizationConfigError(`${label} 的 scope.${dimension} 必须是字符串数组`);
    }),
  );
}

/** The windows of a grant as one list, whichever of the two fields they came in. */
function normalizeWindows(
  raw: Record<string, unknown>,
  label: string,
  calendarIds: ReadonlySet<string> | null,
): TimeWindow[] {
  const first = isAbsent(raw.timeWindow) ? [] : [assertWindow(raw.timeWindow, `${label} 的 timeWindow`, calendarIds)];
  if (isAbsent(raw.timeWindows)) return first;
  if (!Array.isArray(raw.timeWindows)) throw new AuthorizationConfigError(`${label} 的 timeWindows 必须是数组`);
  const further = raw.timeWindows.map((window, index) =>
    assertWindow(window, `${label} 的 timeWindows[${index}]`, calendarIds),
  );
  return [...first, ...further];
}

function assertWindow(raw: unknown, label: string, calendarIds: ReadonlySet<string> | null): TimeWindow {
  const { from, to, rule, calendarId, customDates, excludeDates } = compileWindow(raw, label);
  // With null no id is checked; with an empty set every id is refused.
  if (calendarIds && !calendarIds.has(calendarId)) {
    const known = [...calendarIds].join('、') || '无';
    throw new AuthorizationConfigError(`${label} 引用了不存在的日历 '${calendarId}'（已注册：${known}）`);
  }
  return {
    from,
    to,
    rule,
    calendarId,
    ...(customDates.length > 0 && { customDates }),
    ...(excludeDates.length > 0 && { excludeDates }),
  };
}

/**
 * Puts the grant and the field in front of the message of a window fault, since
 * normalizeTimeWindow is given only the window.
 */
function compileWindow(raw: unknown, label: string) {
  try {
    return normalizeTimeWindow(raw);
  } catch (error) {
    throw new AuthorizationConfigError(`${label} 非法：${describeError(error)}`);
  }
}

/**
 * Zero is a valid limit and stays distinct from null, which stands for none given. Numeric text
 * such as '5' is refused, as are 1.5, -1 and NaN.
 */
function normalizeLimit(value: unknown, label: string): number | null {
  if (isAbsent(value)) return null;
  if (typeof value === 'number' && Number.isInteger(value) && value >= 0) return value;
  throw new AuthorizationConfigError(`${label} 必须是非负整数，收到 '${shown(value)}'`);
}

function normalizeValidity(raw: Record<string, unknown>, grantId: string): Pick<Grant, 'validFrom' | 'expiresAt'> {
  const validFrom = normalizeInstant(raw.validFrom, `${grantId}.validFrom`);
  const expiresAt = normalizeInstant(raw.expiresAt, `${grantId}.expiresAt`);
  // Comparing as text works because both are toISOString results in UTC, and parseInstant keeps
  // them within years of four digits, so they have equal length. '2026-12-01' becomes
  // '2026-11-30T16:00:00.000Z', which sorts before '2026-12-01T00:00:00.000Z'. Equal instants are
  // refused too.
  if (validFrom && expiresAt && expiresAt <= validFrom) {
    throw new AuthorizationConfigError(`授权 '${grantId}' 的 expiresAt 必须晚于 validFrom`);
  }
  return { validFrom, expiresAt };
}

function normalizeInstant(value: unknown, label: string): string | null {
  return isAbsent(value) ? null : new Date(parseInstant(value, label)).toISOString();
}

function normalizeCondition(condition: unknown, label: string): GrantCondition | null {
  if (isAbsent(condition)) return null;
  if (!isRecord(condition)) throw new AuthorizationConfigError(`${label} 的 condition 必须是对象`);
  const { deviceState, planActive } = condition;
  if (!isAbsent(deviceState) && deviceState !== 'running' && deviceState !== 'stopped') {
    throw new AuthorizationConfigError(`${label} 的 condition.deviceState 非法：'${shown(deviceState)}'`);
  }
  // Absent members leave no key, so an empty condition stays `{}` and does not become null. A
  // given `planActive` other than true turns into false.
  return {
    ...(deviceState && { deviceState }),
    ...(!isAbsent(planActive) && { planActive: planActive === true }),
  };
}
