/*
 * Turns a release, a plan record, a resource's usage or an unhealthy environment into the hit that
 * the alert store takes. The key gives a hit its identity: the store holds one unresolved alert
 * per key, so the form of the key decides when the same trouble counts as new.
 */
import { numberOf } from '#common';
import type { EnvRelease, PlanRecord } from '#contracts/environment-releases';
import type { Resources, VmRecord } from '#contracts/environments';
import type { AlertHit } from './store.ts';

export function releaseAlert({ id, ok, appId, version, vmId, steps }: EnvRelease): AlertHit | null {
  // A record without `ok` counts as failed too.
  if (ok === true) return null;
  // Null when there are no steps or none of them failed.
  const failedAt = steps?.find((step) => !step.ok)?.name ?? null;
  return {
    rule: 'release_failed',
    severity: 'high',
    key: `release:${id}`,
    message: `最近一次发布失败：${appId}@${version}（${vmId}）`,
    detail: { releaseId: id, failedAt },
  };
}

export function planAlert({ planId, ok, appId, version, failedVmId }: PlanRecord): AlertHit | null {
  if (ok === true) return null;
  return {
    rule: 'plan_failed',
    severity: 'high',
    key: `plan:${planId}`,
    message: `灰度计划失败：${appId}@${version}（failedVmId=${failedVmId || '—'}）`,
    detail: { planId, failedVmId: failedVmId || null },
  };
}

const NEARLY_ALL = 0.9;

/** Null while there is enough left; nothing at all for a resource that has no limit. */
export function quotaAlert(
  resource: keyof Resources,
  usage: Resources,
  quotas: Resources,
  now = new Date(),
): AlertHit | null | undefined {
  const quota = numberOf(quotas[resource]);
  // A quota of 0 counts as no limit, so the division below has no zero beneath it.
  if (!quota) return undefined;
  const used = usage[resource] || 0;
  const ratio = used / quota;
  // The threshold itself raises: 9 of 10 gives a hit, 8 of 10 gives null.
  if (ratio < NEARLY_ALL) return null;
  return {
    rule: 'quota_high',
    severity: 'warn',
    key: `${quotaKeys(resource)}${now.toISOString().slice(0, 13)}`, // reminds once an hour
    message: `配额接近上限：${resource} ${used}/${quota}（${Math.round(ratio * 100)}%）`,
    detail: { resource, used, quota },
  };
}

/** How the keys of all alerts about a resource begin. */
export const quotaKeys = (resource: keyof Resources) => `quota:${resource}:`;

/**
 * Raising and resolving both build the key here, or an alert would not be found again.
 */
export const healthKey = (vmId: string) => `vm:${vmId}`;

export function healthAlert({ id, name, port }: VmRecord): AlertHit {
  return {
    rule: 'vm_unhealthy',
    severity: 'high',
    key: healthKey(id),
    message: `环境健康检查失败：${name}（${id}, 端口 ${port}）`,
    detail: { vmId: id, port },
  };
}
