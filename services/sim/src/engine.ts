/*
 * Finds devices by their codes, nests them into a catalogue, gives their readings and carries out
 * control on them. Control changes `world.readings` in place, and `world.suppressed` holds the
 * devices for which it is blocked. Each change ends in `record`, which writes the audit entry,
 * calls `changed` and makes the answer; refusals are thrown before anything is changed.
 */
import { asRecord, newId, Refusal, textOf } from '#common';
import { type Args, known, required } from './northbound.ts';
import { type Device, devices, names, type ThingModel, thingModels } from './seed.ts';
import { audit, changed, type World } from './world.ts';

const PLACES = ['projectCode', 'locationCode', 'systemCode', 'subSystemCode'] as const;

/** The devices that a caller's codes leave over; all of them without any. */
export function devicesAt(args: Args): Device[] {
  // An empty or missing code sets no limit. The codes that are given must all fit.
  const fits = (code: string, wanted: unknown) => !textOf(wanted) || textOf(wanted) === code;
  return devices.filter(
    (device) => fits(device.code, args.deviceCode) && PLACES.every((place) => fits(device[place], args[place])),
  );
}

/** Lines, their stations, systems, subsystems and devices, one inside the other. */
export function catalogOf(list: Device[]) {
  // Each level groups only the members of the one above, so a system code found at two stations
  // gets an entry under both. One online device is enough for its station to be online.
  return grouped(list, 'projectCode', (line) => ({
    locations: grouped(line, 'locationCode', (station) => ({
      online: station.some((device) => device.online),
      systems: grouped(station, 'systemCode', (system) => ({
        subSystems: grouped(system, 'subSystemCode', (part) => ({ devices: part.map(catalogEntry) })),
      })),
    })),
  }));
}

function grouped<T>(list: Device[], place: (typeof PLACES)[number], inside: (members: Device[]) => T) {
  // `Map.groupBy` keeps the order of first appearance, so the entries follow the order of `list`.
  return [...Map.groupBy(list, (device) => device[place])].map(([code, members]) => ({
    code,
    name: names[code],
    ...inside(members),
  }));
}

function catalogEntry(device: Device) {
  const { code, name, online } = device;
  const model = modelOf(device);
  return { code, name, online, deviceModel: { code: model.code, name: model.name } };
}

export function modelOf(device: Device): ThingModel {
  // The `!` relies on the seed: each device's `modelCode` must have its entry in `thingModels`.
  return thingModels.find((model) => model.code === device.modelCode)!;
}

export function readingOf(world: World, device: Device) {
  const { code: deviceCode, name: deviceName, online } = device;
  // `props` is the live object, not a copy; later control shows through it.
  return { deviceCode, deviceName, online, props: world.readings.get(deviceCode)! };
}

export function setProperties(world: World, args: Args) {
  const device = controllable(world, args);
  const properties = asRecord(args.properties);
  const wrong = Object.entries(properties).find(([, value]) => typeof value !== 'number');
  if (wrong) throw new Refusal('invalid_argument', `not_a_number: ${wrong[0]}`);
  if (Object.keys(properties).length === 0) throw new Refusal('invalid_argument', 'missing_argument: properties');
  const { properties: defined } = modelOf(device);
  // All codes are checked before the first value is set, so one unknown code leaves the readings
  // as they were. `Object.hasOwn` keeps inherited names such as `toString` from counting as
  // properties.
  for (const code of Object.keys(properties)) known(Object.hasOwn(defined, code) || undefined, 'property', code);
  Object.assign(world.readings.get(device.code)!, properties);
  return record(world, 'properties.set', device, args, properties);
}

export function callService(world: World, args: Args) {
  const device = controllable(world, args);
  const serviceCode = required(args, 'serviceCode');
  const service = known(
    modelOf(device).services.find(({ code }) => code === serviceCode),
    'service',
    serviceCode,
  );
  // Properties that the service doesn't set keep their values.
  Object.assign(world.readings.get(device.code)!, service.sets);
  return record(world, `service.${serviceCode}`, device, args);
}

export function suppressControl(world: World, args: Args) {
  const device = deviceNamed(args);
  // An empty reason blocks control as well, because `controllable` asks whether there is an entry,
  // not what it says.
  world.suppressed.set(device.code, textOf(args.reason));
  return record(world, 'control-suppression.set', device, args);
}

export function allowControl(world: World, args: Args) {
  // Goes through `deviceNamed`, since `controllable` would refuse the very devices that are to be
  // freed. Freeing a device that isn't suppressed is no error and is recorded all the same.
  const device = deviceNamed(args);
  world.suppressed.delete(device.code);
  return record(world, 'control-suppression.cancel', device, args);
}

function deviceNamed(args: Args): Device {
  const code = required(args, 'deviceCode');
  return known(
    devices.find((device) => device.code === code),
    'device',
    code,
  );
}

function controllable(world: World, args: Args): Device {
  const device = deviceNamed(args);
  if (world.suppressed.has(device.code)) throw new Refusal('control_suppressed');
  return device;
}

function record(world: World, action: string, device: Device, args: Args, detail?: unknown) {
  audit(world, { operator: textOf(args.operator), action, target: device.code, detail });
  changed(world, device.code);
  return { commandId: newId('CMD-'), status: 'done', deviceCode: device.code };
}
