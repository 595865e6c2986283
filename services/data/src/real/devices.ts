/*
 * Serves live device data by asking the engine on each call; nothing is kept between calls. A
 * request finds its devices in the engine's catalogue, checks them against `mayRead` where the
 * caller passes one, and only then asks for properties and the like. `realDevices` and
 * `propertiesIn` bring the replies into the shapes of the contracts. Expected refusals are
 * returned as `__error` values, whereas an engine that gives no whole reply makes most of these
 * calls reject.
 */
import { devicesIn, identityOf } from '#capability';
import { asRecord, describeError, recordsIn, textOf } from '#common';
import type { DeviceProperty, DeviceValues, RealDevice, RealDevices } from '#contracts/catalog';
import { engineBase } from '#protocol';
import type { RouteError } from '#server';
import { businessFault, engineChannel, inParallel } from './engine.ts';
import { countSetting } from './limits.ts';
import type { MayRead } from './rights.ts';

type Fields = Record<string, unknown>;

/**
 * This channel throws only when no whole reply comes within 8 seconds. HTTP errors and refusals
 * come back as ordinary replies, so whoever calls it has to look at `ok` and `errorCode`.
 */
const ask = engineChannel('qz', 8000);

/** Whether the engine answers, and how much it has. */
export async function engineHealth() {
  // Without a whole reply this rejects; an HTTP error or a refusal gives `reachable: false`
  // instead.
  const { ok, json } = await ask('/engine/catalog');
  const { errorCode = null } = asRecord(json);
  const devices = realDevices(json);
  return {
    engine: engineBase(),
    reachable: ok && errorCode === 0,
    errorCode,
    devices: devices.length,
    onlineDevices: devices.filter(({ online }) => online).length,
    ts: Date.now(),
  };
}

const VALUES = 'device.get_properties';
const OUTSIDE = '数据范围不足：该应用的授权不含这台设备的数据';

/**
 * All devices, with their values unless those aren't wanted. A device that doesn't answer, or may not be read, spoils only
 * its own.
 */
export async function listDevices(withValues: boolean, mayRead: MayRead): Promise<RealDevices | RouteError> {
  const { ok, status, json } = await ask('/engine/catalog');
  if (!ok) return refused(5001, `engine_unreachable: ${status}`);
  // The engine can refuse with a status of success. Without this check such a reply would pass for
  // a catalogue with no devices.
  const fault = businessFault(json);
  if (fault) return refused(5001, `engine_refused: ${textOf(asRecord(json).errorMessage) || fault}`);
  // Each device starts with an empty list, so `properties` is there even when values aren't wanted
  // or may not be read.
  const devices: RealDevices['devices'] = realDevices(json).map((device) => ({
    ...device,
    properties: [],
  }));
  if (withValues) {
    // Workers finish in any order, but each writes to the index of its own device, so the list
    // keeps the order of the catalogue.
    await inParallel(devices, countSetting('REAL_PROPS_CONCURRENCY', 8), async (device, index) => {
      // The right is checked first, so a device outside the grant is never asked. `valuesOf` turns
      // failures into an `error` field; a throw here would end the whole list.
      devices[index] = { ...device, ...(mayRead(device, VALUES) ? await valuesOf(device) : { error: OUTSIDE }) };
    });
  }
  return { engine: engineBase(), count: devices.length, devices, ts: Date.now() };
}

/** Everything that the engine says of one device, also in its own words. */
export async function deviceModel(deviceCode: string, mayRead: MayRead) {
  const device = await findDevice(deviceCode);
  if (!device) return refused(4404, 'device_not_found');
  // All three capabilities are needed at once, because the result holds properties, attributes and
  // the operation state together. One missing right refuses the whole model.
  if (!mayRead(device, VALUES, 'device.get_attributes', 'device.get_operation_status')) return refused(4403, OUTSIDE);
  const place = identityOf(device);
  // The four questions go out together, and one that gets no whole reply rejects the whole model.
  // The order of the paths matters: the destructuring below and `named` both go by position.
  const replies = await Promise.all(
    ['/engine/properties', '/engine/attributes', '/engine/service', '/engine/device/operation/query'].map((path) =>
      ask(path, place).then(({ json = null }) => json as Fields | null),
    ),
  );
  // A reply that is no object becomes an empty record, so its part of the model is empty. `raw`
  // still shows the reply as it came.
  const [values, attributes, services, operation] = replies.map(asRecord) as [Fields, Fields, Fields, Fields];
  const properties = propertiesIn(values);
  const attributeGroups = recordsIn(attributes.deviceAttributes);
  const serviceGroups = recordsIn(services.deviceService);
  return {
    device: {
      ...place,
      name: device.deviceName,
      online: device.online,
      source: 'engine',
      engine: engineBase(),
      modelCode: textOf(asRecord(device.deviceModel).code),
    },
    summary: {
      properties: properties.length,
      goodQuality: properties.filter(({ quality }) => quality === 'good').length,
      readWrite: properties.filter(({ readWriteFlag }) => String(readWriteFlag).includes('write')).length,
      services: serviceGroups.flatMap((group) => recordsIn(group.services ?? group.service)).length,
      attributes: attributeGroups.flatMap((group) => recordsIn(group.attributes)).length,
      errorCodes: named(replies.map((reply) => asRecord(reply).errorCode)),
    },
    properties,
    attributes: attributeGroups,
    services: serviceGroups,
    operation: operation.device ? { device: operation.device, state: operation.state } : null,
    raw: named(replies),
  };
}

/**
 * Unlike in `listDevices`, a failed request for the values isn't caught here: the caller gets the
 * rejection. A refusal by the engine shows in `errorCode`, beside whatever properties came with
 * it.
 */
export async function deviceValues(deviceCode: string, mayRead: MayRead): Promise<DeviceValues | RouteError> {
  const device = await findDevice(deviceCode);
  if (!device) return refused(4404, 'device_not_found');
  if (!mayRead(device, VALUES)) return refused(4403, OUTSIDE);
  const { json } = await ask('/engine/properties', identityOf(device));
  const { errorCode = null } = asRecord(json);
  return { deviceCode, errorCode, properties: propertiesIn(json), ts: Date.now() };
}

/** How a device and its properties are called. */
export interface KnownDevice {
  /** With its station: each has a pump of the same name. */
  name: string;
  properties: DeviceProperty[];
}

/** Null when the engine doesn't have it. */
export async function knownDevice(deviceCode: string): Promise<KnownDevice | null> {
  const device = await findDevice(deviceCode);
  if (!device) return null;
  const { locationName, deviceName } = device;
  // The station `STA站` and the device `1号` give `STA站 1号`. A device without a name of its own gets
  // none, even if its station is known, and a missing station leaves no stray space.
  const name = deviceName && [locationName, deviceName].filter(Boolean).join(' ');
  // When the values can't be read the device is still known, only with an empty list of
  // properties.
  return { name, properties: (await valuesOf(device)).properties };
}

function refused(code: number, message: string): RouteError {
  return { __error: { code, message } };
}

/**
 * Gives the four replies of `deviceModel` their keys, by position.
 */
function named<T>([properties, attributes, service, operation]: T[]) {
  return { properties, attributes, service, operation };
}

/**
 * Never rejects: a failed request becomes an empty list with an `error` text. `listDevices` and
 * `knownDevice` count on that.
 */
async function valuesOf(device: RealDevice) {
  try {
    const { json } = await ask('/engine/properties', identityOf(device));
    const { errorCode = null } = asRecord(json);
    return { properties: propertiesIn(json), errorCode };
  } catch (error) {
    return { properties: [], errorCode: null, error: describeError(error) };
  }
}

/**
 * The code goes along in the request, but the reply is searched for an exact match all the same,
 * so a reply with other devices can't yield the wrong one. Undefined also covers a reply of
 * refusal without devices.
 */
async function findDevice(deviceCode: string): Promise<RealDevice | undefined> {
  const { json } = await ask('/engine/catalog', { deviceCode });
  return realDevices(json).find((device) => device.deviceCode === deviceCode);
}

function realDevices(catalog: unknown): RealDevice[] {
  return devicesIn(asRecord(catalog), ({ online, deviceModel = null }) => ({ online: Boolean(online), deviceModel }));
}

/**
 * Flattens the groups of properties into one list sorted by `displayOrder`. A missing or
 * unreadable order counts as 0, so orders 2, none and 1 come out as none, 1, 2; equal ones keep
 * the engine's order.
 */
function propertiesIn(reply: unknown): DeviceProperty[] {
  return recordsIn(asRecord(reply).deviceProperties)
    .flatMap((group) => recordsIn(group.properties))
    .map(({ code, name, description, value, valueType, unit, readWriteFlag, occurredAtMs, displayOrder, ...more }) => {
      // Only these fields are passed on, along with the two below; whatever else the engine sends
      // is dropped.
      const told = { code, name, description, value, valueType, unit, readWriteFlag, occurredAtMs, displayOrder };
      // The engine sends quality as an object, of which only the code is kept, such as `good`.
      const quality = textOf(asRecord(more.quality).code);
      return { ...told, enumItems: recordsIn(more.enumItems), quality } as DeviceProperty;
    })
    .sort((a, b) => (Number(a.displayOrder) || 0) - (Number(b.displayOrder) || 0));
}
