/*
 * Holds the checks that the decision steps apply to a single grant: validity, scope, device and
 * quota. They change nothing, and a failed check comes back as data from which the caller builds
 * its refusal. Limits that are absent or lists that are empty restrict nothing, while a
 * restriction that the request does not answer counts as a failure.
 */
import {
  type Grant,
  type GrantScope,
  type GrantUsage,
  SCOPE_DIMENSIONS,
  type ScopeDimension,
  type TimeWindow,
} from '#contracts/authorization';
import type {
  DeviceCheck,
  GrantScopeCheck,
  GrantState,
  QuotaCheck,
  RequestScope,
  ScopeFailure,
} from '#contracts/decisions';
import { localParts, parseInstant } from '../time/business-time.ts';
import { distinct, texts } from '../values.ts';

/** Whether a grant is in force at an instant. Raises when its dates cannot be read. */
export function grantState(grant: Grant, nowMs: number): GrantState {
  const { grantId, status, validFrom, expiresAt } = grant;
  // A final status settles the matter before any date is read, so a revoked grant with a broken
  // date does not raise.
  if (status === 'revoked' || status === 'expired') return status;
  if (validFrom && nowMs < parseInstant(validFrom, `${grantId}.validFrom`)) return 'not_yet_valid';
  // The start is inclusive and the end exclusive: at exactly 22:30, a grant with `validFrom` 22:30
  // is active and one with `expiresAt` 22:30 has expired. A missing date leaves its side open.
  if (expiresAt && nowMs >= parseInstant(expiresAt, `${grantId}.expiresAt`)) return 'expired';
  return 'active';
}

/**
 * A grant may use the single field, the list or both; the single window comes first.
 */
export function grantWindows(grant: Grant): TimeWindow[] {
  return [...(grant.timeWindow ? [grant.timeWindow] : []), ...(grant.timeWindows ?? [])];
}

/** A request must name a value in every dimension that the grant restricts. Devices are checked apart. */
export function checkScope(granted: GrantScope | null | undefined, requested: RequestScope): GrantScopeCheck {
  const restrictedDimensions = SCOPE_DIMENSIONS.filter((dimension) => granted?.[dimension]?.length);
  // Failures of all dimensions are gathered, so one refusal can name everything that is out of
  // scope.
  const failed = restrictedDimensions.flatMap((dimension) =>
    checkDimension(dimension, granted![dimension]!, requested?.[dimension]),
  );
  return { ok: failed.length === 0, failed, restrictedDimensions };
}

function checkDimension(dim: ScopeDimension, granted: readonly string[], requested: unknown): ScopeFailure[] {
  // A single value and an array are treated alike, and a missing value ends up as an empty list.
  const wanted = distinct(texts(Array.isArray(requested) ? requested : [requested]));
  if (wanted.length === 0) return [{ dim, reason: 'request_missing' }];
  // Every requested value must be granted. With ST-A granted and ST-A and ST-B requested, the
  // check fails and names only ST-B.
  const values = wanted.filter((value) => !granted.includes(value));
  return values.length > 0 ? [{ dim, reason: 'not_listed', values }] : [];
}

/** Where a global whitelist and the grant's own list both exist, both must hold the device. */
export function checkDevice(
  grant: Grant,
  request: { deviceId: string | null },
  whitelist: ReadonlySet<string> | null = null,
): DeviceCheck {
  const { deviceId } = request;
  const granted = grant.scope?.deviceIds ?? [];
  // An empty whitelist restricts nothing, just like null; a filled one also refuses a call without
  // a device id.
  if (whitelist?.size && !(deviceId && whitelist.has(deviceId))) {
    const message = deviceId
      ? `设备 '${deviceId}' 不在全局设备白名单内`
      : '已配置全局设备白名单，但请求未携带 deviceId（fail-closed）';
    return { ok: false, source: 'global_whitelist', message };
  }
  if (granted.length > 0 && !(deviceId && granted.includes(deviceId))) {
    const message = deviceId
      ? `设备 '${deviceId}' 不在该授权的设备白名单内`
      : '该授权限定了设备白名单，但请求未携带 deviceId（fail-closed）';
    return { ok: false, source: 'grant_device_ids', message };
  }
  // `source` names the grant's own list whenever it has one, even if the global list was checked
  // as well.
  return {
    ok: true,
    deviceId,
    source: granted.length ? 'grant_device_ids' : whitelist?.size ? 'global_whitelist' : 'none',
  };
}

/** Whether one more call fits into the grant's limits. Nothing is counted. */
export function checkQuota(
  store: { getUsage(grantId: string): GrantUsage },
  grant: Grant,
  attributionDay: string | null | undefined,
  nowMs: number,
): QuotaCheck {
  // Without an attribution day the local date serves as the key, which makes the limit per window
  // a daily one.
  const windowKey = attributionDay || localParts(nowMs).dateStr;
  const usage = store.getUsage(grant.grantId);
  const total = quotaSide(usage.total, grant.maxInvocations);
  const inWindow = quotaSide(usage.windows[windowKey] ?? 0, grant.maxInvocationsPerWindow);
  // Both limits are judged, so the message can name two that are used up.
  const spent = [
    ...(total.ok ? [] : [`累计 ${total.text} 已用尽`]),
    ...(inWindow.ok ? [] : [`本窗口（${windowKey}）${inWindow.text} 已用尽`]),
  ];
  return {
    ok: spent.length === 0,
    windowKey,
    usedTotal: total.used,
    usedInWindow: inWindow.used,
    maxInvocations: total.limit,
    maxInvocationsPerWindow: inWindow.limit,
    remainingTotal: total.remaining,
    remainingInWindow: inWindow.remaining,
    message: spent.join('；') || `配额充足（累计 ${total.text}，本窗口 ${inWindow.text}）`,
  };
}

/**
 * Asks whether the next call still fits, hence `used + 1`: with 4 of 5 used the fifth call passes,
 * with 5 of 5 used the sixth does not, and a maximum of 0 admits none. A null maximum means no
 * limit. `remaining` does not yet include the call being judged and stops at 0 if more was used
 * than is allowed.
 */
function quotaSide(used: number, max: number | null) {
  const limit = Number.isInteger(max) ? max : null;
  return {
    used,
    limit,
    ok: limit === null || used + 1 <= limit,
    remaining: limit === null ? null : Math.max(0, limit - used),
    text: `${used}/${limit ?? '∞'}`,
  };
}
