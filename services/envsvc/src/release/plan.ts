import { countWithin, describeError, newId, Refusal, textOf } from '#common';
import type { PlanRecord, PlanResult, ReleasePlan, ReleaseStep } from '#contracts/environment-releases';
import type { VmRecord } from '#contracts/environments';
import { markDeployed, returnTo, settle, snapshotOf } from '../lifecycle/back-end.ts';
import type { Parts } from '../parts.ts';
import { findBuild } from './builds.ts';
import { type ReleaseOutcome, runRelease } from './release.ts';

export interface PlanOutcome {
  plan: PlanRecord;
  /** The steps of the first environment's release. */
  canarySteps: ReleaseStep[];
}

interface Released {
  vmId: string;
  snapshotId: string | null;
}

/**
 * Releases a version to one environment first, then to the others one after another. The first failure ends it, and
 * those that already run the new version return to the old one, the last of them first.
 */
export async function runPlan(parts: Parts, request: ReleasePlan): Promise<PlanOutcome> {
  const vmIds = (await targetsOf(parts, request)).map(({ id }) => id);
  if (vmIds.length === 0) throw new Refusal('no_targets', '没有匹配的环境（检查 appId / vmIds）');
  const canaryVmId = textOf(request.canaryVmId) || vmIds[0]!;
  if (!vmIds.includes(canaryVmId)) throw new Refusal('bad_canary', 'canaryVmId 不在目标环境里');

  const planId = newId('plan_', 4);
  const start = performance.now();
  const released: Released[] = [];
  const release = async (vmId: string): Promise<{ result: PlanResult; steps: ReleaseStep[] }> => {
    const { ok, failedAt, steps, snapshotId } = await releaseOne(parts, vmId, request);
    if (ok) released.push({ vmId, snapshotId: snapshotId ?? null });
    return { result: { vmId, ok, failedAt }, steps };
  };

  const canary = await release(canaryVmId);
  const batchSize = countWithin(request.batchSize, 1, 20);
  const plan: PlanRecord = {
    planId,
    at: new Date().toISOString(),
    appId: textOf(request.appId) || null,
    version: textOf(request.version) || null,
    canaryVmId,
    vmIds,
    batchSize,
    ok: canary.result.ok,
    canary: canary.result,
    batches: [],
    rollbacks: [],
    failedVmId: canary.result.ok ? null : canaryVmId,
    durationMs: 0,
  };

  const others = vmIds.filter((id) => id !== canaryVmId);
  for (let at = 0; plan.ok && at < others.length; at += batchSize) {
    const batch: PlanRecord['batches'][number] = { vmIds: others.slice(at, at + batchSize), results: [], ok: true };
    for (const vmId of batch.vmIds) {
      const { result } = await release(vmId);
      batch.results.push(result);
      if (result.ok) continue;
      plan.ok = batch.ok = false;
      plan.failedVmId = vmId;
      break;
    }
    plan.batches.push(batch);
  }
  if (!plan.ok && request.rollbackOnFailure !== false) {
    for (const one of released.reverse()) plan.rollbacks.push(await rollbackVmTo(parts, one));
  }
  plan.durationMs = Math.round(performance.now() - start);
  parts.plans.append(plan);
  return { plan, canarySteps: canary.steps };
}

/** Named environments, else those of the app, also when only a build of it is named, else all. */
async function targetsOf({ store, builds }: Parts, request: ReleasePlan): Promise<VmRecord[]> {
  const { vmIds } = request;
  const buildId = textOf(request.buildId);
  if (Array.isArray(vmIds) && vmIds.length > 0) return store.vms().filter(({ id }) => vmIds.includes(id));
  const appId = textOf(request.appId) || (buildId && ((await findBuild(builds, buildId))?.appId ?? null));
  return store.vms().filter((vm) => appId === '' || (appId !== null && vm.appId === appId));
}

async function releaseOne(parts: Parts, vmId: string, request: ReleasePlan): Promise<ReleaseOutcome> {
  const simulated =
    request.simulateFailVmId === vmId
      ? 'simulateFailVmId'
      : parts.settings.simulateFailVm === vmId
        ? 'ENV_PLAN_SIMULATE_FAIL_VM'
        : '';
  if (!simulated) return runRelease(parts, vmId, request);
  return { ok: false, failedAt: '模拟失败', steps: [{ name: '模拟失败', ok: false, ms: 0, error: simulated }] };
}

async function rollbackVmTo(parts: Parts, { vmId, snapshotId }: Released): Promise<PlanRecord['rollbacks'][number]> {
  try {
    const vm = parts.store.take(vmId);
    const snapshot = snapshotOf(vm, snapshotId);
    if (!snapshot) throw new Error('no_snapshot');
    await returnTo(parts, vm, snapshot);
    markDeployed(vm, 'rollback:auto');
    settle(parts, vm);
    return { vmId, ok: true, error: null, appVersion: vm.appVersion };
  } catch (error) {
    return { vmId, ok: false, error: describeError(error), appVersion: null };
  }
}
