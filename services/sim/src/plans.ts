/*
 * Starts plans and looks up their running instances, which live in the world's `planInstances` map
 * under a fresh id. A start only records the instance and an audit entry; it carries out none of
 * the plan's nodes.
 */
import { newId, Refusal, textOf } from '#common';
import { type Args, known, required } from './northbound.ts';
import { plans } from './seed.ts';
import { audit, type PlanInstance, type World } from './world.ts';

export function startPlan(world: World, args: Args): PlanInstance {
  const planId = required(args, 'planId');
  const plan = known(
    plans.find((entry) => entry.planId === planId),
    'plan',
    planId,
  );
  // An unknown plan is refused before a disabled one, and both before anything is stored or
  // audited.
  if (!plan.enabled) throw new Refusal('plan_disabled');
  const instance: PlanInstance = {
    instanceId: newId('PI-'),
    planId,
    name: plan.name,
    status: 'running',
    operator: textOf(args.operator),
    startedAt: Date.now(),
  };
  world.planInstances.set(instance.instanceId, instance);
  audit(world, { operator: instance.operator, action: 'plan.start', target: planId });
  return instance;
}

export function planInstance(world: World, args: Args): PlanInstance {
  const instanceId = required(args, 'instanceId');
  return known(world.planInstances.get(instanceId), 'plan_instance', instanceId);
}
