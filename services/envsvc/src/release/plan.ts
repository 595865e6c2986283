/*
 * Carries one version through a set of environments, the canary first, and brings back the changed
 * ones when a release fails. `runPlan` picks the targets and releases through a closure that notes
 * successes in `released`; `releaseToOthers` gets the same closure, and `rollbackVmTo` later works
 * through that list backwards. The plan is filled in along the way and appended to the journal
 * once at the end, so a request refused for its targets or its canary leaves no record.
 */
import { countWithin, describeError, newId, Refusal, textOf } from '#common';
import type { PlanRecord, PlanResult, ReleasePlan, ReleaseStep } from '#contracts/environment-releases';
import { markDeployed, returnTo, settle, snapshotOf, undo } from '../lifecycle/back-end.ts';
import type { Parts } from '../parts.ts';
import { findBuild } from './builds.ts';
import { type ReleaseOutcome, runRelease } from './release.ts';

interface PlanOutcome {
  plan: PlanRecord;
  /** The steps of the first environment's release. */
  canarySteps: ReleaseStep[];
}

/** An environment that runs the new version, and the state to which it can return. */
interface Released {
  vmId: string;
  snapshotId: string | null;
  wasStopped: boolean;
}

/**
 * Releases a version to one environment first, then to the others one after another. The first failure ends it, and
 * those that already run the new version return to the old one, the last of them first.
 */
export async function runPlan(parts: Parts, request: ReleasePlan): Promise<PlanOutcome> {
  const buildId = textOf(request.buildId);
  const build = buildId ? await findBuild(parts.builds, buildId) : undefined;
  // The app named in the request wins over that of the build. With neither, `targetsOf` has to
  // decide.
  const appId = textOf(request.appId) || build?.appId;
  const vmIds = targetsOf(parts, request, appId);
  if (vmIds.length === 0) throw new Refusal('no_targets', '没有匹配的环境（检查 appId / vmIds）');
  const canaryVmId = textOf(request.canaryVmId) || vmIds[0]!;
  if (!vmIds.includes(canaryVmId)) throw new Refusal('bad_canary', 'canaryVmId 不在目标环境里');

  const planId = newId('plan_', 4);
  const start = performance.now();
  const released: Released[] = [];
  const release = async (vmId: string): Promise<PlanResult & { steps: ReleaseStep[] }> => {
    // Read before the release, which can start a stopped environment; afterwards the earlier state
    // could no longer be told.
    const wasStopped = parts.store.findVm(vmId)?.status === 'stopped';
    const { ok, failedAt, steps, snapshotId = null } = await releaseOne(parts, vmId, request);
    // A failed release is not noted here: bringing back that environment is left to `runRelease`,
    // and the plan returns only the ones that succeeded.
    if (ok) released.push({ vmId, snapshotId, wasStopped });
    return { vmId, ok, failedAt, steps };
  };

  const { steps: canarySteps, ...canary } = await release(canaryVmId);
  // `ok` begins as the canary's result and can still turn false in `releaseToOthers`, which
  // changes this same object.
  const plan: PlanRecord = {
    planId,
    at: new Date().toISOString(),
    appId: appId || null,
    version: textOf(request.version) || build?.version || null,
    canaryVmId,
    vmIds,
    batchSize: countWithin(request.batchSize, 1, 20),
    ok: canary.ok,
    canary,
    batches: [],
    rollbacks: [],
    failedVmId: canary.ok ? null : canaryVmId,
    durationMs: 0,
  };
  if (plan.ok) await releaseToOthers(plan, release);
  // Read again, as the other releases may have changed it. Only an explicit false turns the return
  // off. If A and B succeeded and C failed, B returns first, then A.
  if (!plan.ok && request.rollbackOnFailure !== false) {
    for (const one of released.reverse()) plan.rollbacks.push(await rollbackVmTo(parts, one));
  }
  plan.durationMs = Math.round(performance.now() - start);
  parts.plans.append(plan);
  return { plan, canarySteps };
}

/** Named environments, else those of the app, else all, unless a build is named that nobody knows; in their usual order. */
function targetsOf({ store }: Parts, { vmIds, buildId }: ReleasePlan, appId: string | undefined): string[] {
  const all = store.vms();
  const idsOf = (vms: typeof all) => vms.map(({ id }) => id);
  // An empty list counts as no list. Ids that the store does not know drop out without an error,
  // and the store's order holds.
  if (Array.isArray(vmIds) && vmIds.length > 0) return idsOf(all.filter(({ id }) => vmIds.includes(id)));
  // A build id without an app at this point means that the lookup found no build. Giving no
  // targets keeps a mistyped id from reaching every environment.
  if (!appId) return textOf(buildId) ? [] : idsOf(all);
  return idsOf(all.filter((vm) => vm.appId === appId));
}

/** Batches only group what is recorded: one release runs at a time. */
async function releaseToOthers(
  plan: PlanRecord,
  release: (vmId: string) => Promise<PlanResult & { steps: unknown }>,
): Promise<void> {
  const others = plan.vmIds.filter((id) => id !== plan.canaryVmId);
  // With six targets and a batch size of 2, the five others form batches of 2, 2 and 1. A failure
  // ends this loop through `plan.ok`.
  for (let at = 0; plan.ok && at < others.length; at += plan.batchSize) {
    const batch: PlanRecord['batches'][number] = {
      vmIds: others.slice(at, at + plan.batchSize),
      results: [],
      ok: true,
    };
    plan.batches.push(batch);
    for (const vmId of batch.vmIds) {
      const { ok, failedAt } = await release(vmId);
      batch.results.push({ vmId, ok, failedAt });
      if (ok) continue;
      plan.ok = batch.ok = false;
      plan.failedVmId = vmId;
      // The ids after the failed one stay in the batch's `vmIds` without a result.
      break;
    }
  }
}

async function releaseOne(parts: Parts, vmId: string, request: ReleasePlan): Promise<ReleaseOutcome> {
  const simulated = {
    simulateFailVmId: request.simulateFailVmId,
    ENV_PLAN_SIMULATE_FAIL_VM: parts.settings.simulateFailVm,
  };
  // Finds the name of the setting that asks for this failure, the request's own first if both name
  // the environment. That name becomes the step's error.
  const error = Object.entries(simulated).find(([, id]) => id === vmId)?.[0];
  if (!error) return runRelease(parts, vmId, request);
  // The environment has not been touched, so there is no snapshot to pass on.
  return { ok: false, failedAt: '模拟失败', steps: [{ name: '模拟失败', ok: false, ms: 0, error }] };
}

async function rollbackVmTo(
  parts: Parts,
  { vmId, snapshotId, wasStopped }: Released,
): Promise<PlanRecord['rollbacks'][number]> {
  try {
    const vm = parts.store.take(vmId);
    const snapshot = snapshotOf(vm, snapshotId);
    if (!snapshot) throw new Error('no_snapshot');
    await returnTo(parts, vm, snapshot);
    // Returning to a snapshot concerns the version; an environment that was stopped before the
    // plan is stopped again here, before its record is settled.
    if (wasStopped) {
      await parts.dispatch.stopService(vm);
      vm.status = 'stopped';
    }
    markDeployed(vm, 'rollback:auto');
    settle(parts, vm);
    return { vmId, ok: true, error: null, appVersion: vm.appVersion };
  } catch (error) {
    // The environment may have been deleted meanwhile, so `undo` runs only while the store still
    // knows it.
    if (parts.store.findVm(vmId)) await undo(parts, vmId);
    // Returned instead of thrown, so `runPlan` records the failure and goes on with the next
    // environment.
    return { vmId, ok: false, error: describeError(error), appVersion: null };
  }
}
