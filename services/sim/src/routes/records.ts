/*
 * Binds the routes for alarms, plans and thing models. Events, plan lists and model summaries go
 * through the same paging; only plan starts and instance lookups touch the world, the rest comes
 * from the seed.
 */
import type { RouteSpec } from '#server';
import { eventsFor, statisticsOf } from '../events.ts';
import { type Args, call, known, PREFIX, pageOf, required } from '../northbound.ts';
import { planInstance, startPlan } from '../plans.ts';
import { plans, thingModels } from '../seed.ts';
import type { World } from '../world.ts';

/** Alarms, plans and thing models. */
export function recordRoutes(world: World): RouteSpec[] {
  return [
    call('GET', `${PREFIX}/event/query`, (args) => pageOf(eventsFor(args), args)),
    call('GET', `${PREFIX}/event/statistics`, (args) => statisticsOf(eventsFor(args))),
    call('POST', `${PREFIX}/plan/list`, (args) => {
      // Callers find the page under `plans` here, while the other lists keep `items`.
      const { items, ...page } = pageOf(plans, args);
      return { ...page, plans: items };
    }),
    call('POST', `${PREFIX}/plan/start`, (args) => startPlan(world, args)),
    call('POST', `${PREFIX}/plan/instance/detail`, (args) => planInstance(world, args)),
    call('GET', '/meta/v2/thing-models', (args) => {
      // The summary leaves out properties and services, which only the detail route returns.
      const summaries = modelsOf(args).map(({ code, name, systemCode }) => ({ code, name, systemCode }));
      return pageOf(summaries, args);
    }),
    call('GET', '/meta/v2/thing-models/detail', (args) => {
      // A missing code is refused as an invalid argument, an unmatched one as unknown. A model of
      // another system than the one asked for counts as unknown too.
      const code = required(args, 'code');
      const model = modelsOf(args).find((entry) => entry.code === code);
      return known(model, 'thing_model', code);
    }),
  ];
}

function modelsOf({ systemCode }: Args) {
  // An absent or empty system code lets all models through.
  return thingModels.filter((model) => !systemCode || model.systemCode === systemCode);
}
