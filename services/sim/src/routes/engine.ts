/*
 * Binds the device interfaces to the engine's functions, all over the one world passed in. The
 * reading routes select devices by the caller's arguments and shape each one for the reply; the
 * writing routes hand the arguments on whole. The status route stays open and is driven by the
 * world's set of watchers.
 */
import { openEventStream, type RouteSpec, route } from '#server';
import {
  allowControl,
  callService,
  catalogOf,
  devicesAt,
  modelOf,
  readingOf,
  setProperties,
  suppressControl,
} from '../engine.ts';
import { call, northbound, PREFIX } from '../northbound.ts';
import type { World } from '../world.ts';

const PING_MS = 15_000;

export function engineRoutes(world: World): RouteSpec[] {
  const engine = `${PREFIX}/engine`;
  return [
    call('POST', `${engine}/catalog`, (args) => ({ projects: catalogOf(devicesAt(args)) })),
    call('POST', `${engine}/properties`, (args) => ({
      properties: devicesAt(args).map((device) => readingOf(world, device)),
    })),
    call('POST', `${engine}/attributes`, (args) => ({
      attributes: devicesAt(args).map((device) => {
        // These are the model's definitions of its properties, not the device's current values.
        const { code, name, properties } = modelOf(device);
        return { deviceCode: device.code, deviceModel: { code, name }, attributes: properties };
      }),
    })),
    call('POST', `${engine}/service`, (args) => ({
      services: devicesAt(args).map((device) => ({
        deviceCode: device.code,
        services: modelOf(device).services.map(({ code, name, params }) => ({ code, name, params })),
      })),
    })),
    call('POST', `${engine}/properties/set`, (args) => setProperties(world, args)),
    call('POST', `${engine}/service/call`, (args) => callService(world, args)),
    call('POST', `${engine}/device/control-suppression/set`, (args) => suppressControl(world, args)),
    call('POST', `${engine}/device/control-suppression/cancel`, (args) => allowControl(world, args)),
    statusStream(world, `${engine}/status/subscribe`),
  ];
}

/** All devices at once when somebody begins to listen, then each one that changes. */
function statusStream(world: World, path: string): RouteSpec {
  // The handler writes to the response itself and returns only when the listener has gone.
  return route('GET', path, { ...northbound, raw: true, stream: true }, async ({ res }) => {
    const stream = openEventStream(res);
    // Without a code the message covers all devices; with one it holds that device alone, read at
    // the moment of sending.
    const send = (deviceCode?: string) =>
      stream.send({ ts: Date.now(), devices: devicesAt({ deviceCode }).map((device) => readingOf(world, device)) });
    // The full list goes out before the watcher is added, so it comes first. Nothing is awaited in
    // between, so no change can slip through.
    send();
    world.watchers.add(send);
    const pings = setInterval(stream.ping, PING_MS);
    await stream.closed;
    // Without this cleanup the timer would run on and the world would keep calling a sender whose
    // listener has left.
    clearInterval(pings);
    world.watchers.delete(send);
  });
}
