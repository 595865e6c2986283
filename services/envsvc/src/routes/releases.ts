/*
 * Takes in builds, releases them to one environment or by plan, and reads back the history of all
 * three. Both kinds of release run through `inTurn`, so they don't overlap with other changes of
 * the environments; registering and reading don't wait. A release that fails in one of its steps
 * is a result and not an exception, and is turned into an error status here.
 */
import { asRecord, countWithin, Refusal } from '#common';
import * as calls from '#contracts/environment-releases';
import { answer, type RouteSpec, serve } from '#server';
import type { Parts } from '../parts.ts';
import { findBuild, registerBuild } from '../release/builds.ts';
import { runPlan } from '../release/plan.ts';
import { lastOfEach, runRelease } from '../release/release.ts';
import { publicVm } from '../store/public-vm.ts';
import { inTurn } from './turns.ts';

const MOST_LISTED = 200;

export function releaseRoutes(parts: Parts): RouteSpec[] {
  const { store, releases, builds, plans } = parts;
  return [
    serve(
      calls.releaseToVm,
      { caller: ({ params }) => store.take(params.id!) },
      inTurn(parts, async ({ params, body }) => {
        const { ok, failedAt, steps, rolledBack, release } = await runRelease(parts, params.id, asRecord(body));
        // The record is taken from the store again, because the one found before the turn may be
        // out of date.
        if (ok) return { steps, vm: publicVm(store.take(params.id)), release, entry: release?.entry };
        const message = `发布失败于「${failedAt}」，${rolledBack ? '已自动回滚' : '未回滚'}`;
        return failed(409, 'release_failed', message, { steps, rolledBack, release });
      }),
    ),
    serve(calls.listReleases, {}, async ({ query }) => {
      // `lastOfEach` remembers the ids it has seen, so each call needs a new one; a shared one
      // would hide releases that an earlier call had listed.
      const found = await releases.newest({ match: lastOfEach(), limit: countWithin(query.limit, 50, MOST_LISTED) });
      return { count: found.length, releases: found };
    }),
    serve(
      calls.runPlan,
      {},
      inTurn(parts, async ({ body }) => {
        const { plan, canarySteps } = await runPlan(parts, asRecord(body));
        // Once the canary is healthy the plan itself is the answer: 200 when all went well, 207
        // when a later environment failed. A failed canary gives 502 below.
        if (plan.canary.ok) return answer({ status: plan.ok ? 200 : 207, data: plan });
        return failed(502, 'canary_failed', '灰度实例发布失败，已停止扩散', { plan, steps: canarySteps });
      }),
    ),
    serve(calls.listPlans, {}, async ({ query }) => {
      const found = await plans.newest({ limit: countWithin(query.limit, 20, MOST_LISTED) });
      // Turned round, so plans come in the opposite order to the releases and builds listed here.
      return { plans: found.reverse() };
    }),
    serve(calls.registerBuild, {}, async ({ body }) => {
      const { build, isNew } = await registerBuild(parts, asRecord(body));
      // Registering the same package twice is no error: 201 the first time, then 200 with the
      // existing build and `idempotent: true`.
      return isNew ? answer({ status: 201, data: build }) : { ...build, idempotent: true };
    }),
    serve(calls.listBuilds, {}, async ({ query }) => {
      const found = await builds.newest({ limit: countWithin(query.limit, 50, MOST_LISTED) });
      return { count: found.length, builds: found };
    }),
    serve(calls.showBuild, {}, async ({ params }) => {
      const build = await findBuild(builds, params.id);
      if (!build) throw new Refusal('build_not_found', `制品登记不存在：${params.id}`);
      return build;
    }),
  ];
}

/** A failure whose callers read on: what was tried stands in `data`, as it does after a success. */
function failed<Data>(status: number, reason: string, message: string, data: Data) {
  // Sent as a whole `body`, since `data` alone would leave no place for the reason and message.
  return answer({ status, body: { code: status, reason, message, data } });
}
