/*
 * Puts together the simulator's routes over a single world, so that a write through one route
 * shows in the readings of another. Two more routes let a test put the world back and look into
 * its state.
 */
import { simulatedDevices } from '#contracts/capability';
import { type RouteSpec, serve } from '#server';
import { devicesAt, readingOf } from '../engine.ts';
import { call, northbound } from '../northbound.ts';
import type { FrameSource } from '../playback.ts';
import { createWorld, reset } from '../world.ts';
import { engineRoutes } from './engine.ts';
import { recordRoutes } from './records.ts';
import { videoRoutes } from './video.ts';

/** Every route of the simulator, over a world of their own. */
export function simRoutes({ frameSource }: { frameSource: FrameSource }): RouteSpec[] {
  // Each call makes a new world. The route builders keep this very object, so a reset has to
  // change it in place.
  const world = createWorld();
  // A function, so that each request reads the current values.
  const readings = () => devicesAt({}).map((device) => readingOf(world, device));
  return [
    ...engineRoutes(world),
    ...recordRoutes(world),
    ...videoRoutes(world, frameSource),
    serve(simulatedDevices, northbound, () => ({ devices: readings() })),
    call('POST', '/sim/reset', () => {
      reset(world);
      return { reset: true };
    }),
    call('GET', '/__state', () => ({
      devices: readings(),
      suppressed: Object.fromEntries(world.suppressed),
      planInstances: [...world.planInstances.values()],
      audits: world.audits,
    })),
  ];
}
