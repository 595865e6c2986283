/*
 * Carries out the built-in capabilities by calling the engine client and cutting its answers down
 * to what callers get. A handler is looked up by the capability's id and run with the engine, the
 * call's parameters and its options. Permission is not decided here: the write handler only obeys
 * the `authorized` flag and, without it, stops after its checks. Errors of the client pass
 * through, except that a write without a clear answer is marked as in doubt.
 */
import { isAbsent } from '#common';
import { type CapabilityParams, type EngineDevice, WRITE_IN_DOUBT } from '#contracts/capability';
import type { EngineClient } from './engine-client.ts';
import { EngineError, type ErrorKind } from './errors.ts';

export interface CapabilityHandler {
  run(engine: EngineClient, params?: CapabilityParams, options?: RunOptions): Promise<Record<string, unknown>>;
}

export interface RunOptions {
  /** Somebody allowed this very call. Without it a write is checked and not sent. */
  authorized?: boolean;
}

/** The built-in capabilities: how each maps onto the engine, and what it gives back. */
export const HANDLERS: Readonly<Record<string, CapabilityHandler>> = Object.freeze({
  'device.list': { run: listDevices },
  'device.get_properties': { run: getProperties },
  'device.get_attributes': { run: getAttributes },
  'device.get_operation_status': { run: getOperationStatus },
  'device.set_property': { run: setProperty },
});

/**
 * Gives null for an unknown id. Only the table's own keys count, so an id such as `toString`
 * doesn't reach a method inherited from `Object`.
 */
export function handlerOf(capabilityId: string): CapabilityHandler | null {
  return Object.hasOwn(HANDLERS, capabilityId) ? HANDLERS[capabilityId]! : null;
}

async function listDevices(engine: EngineClient, params: CapabilityParams = {}) {
  // Only places that were given a non-empty value filter the list; with none of them, all devices
  // are returned.
  const wanted = (['projectCode', 'locationCode', 'systemCode'] as const).filter((place) => params[place]);
  // Forced, because `online` is part of the catalogue and a kept list could show an older state.
  const devices = (await engine.catalog({ force: true }))
    .filter((device) => wanted.every((place) => device[place] === params[place]))
    .map(({ deviceCode, deviceName, projectCode, locationCode, systemCode, subSystemCode, online }) => ({
      deviceCode,
      deviceName,
      projectCode,
      locationCode,
      systemCode,
      subSystemCode,
      online,
    }));
  return { count: devices.length, onlineCount: devices.filter((device) => device.online).length, devices };
}

/**
 * The engine is asked for all properties and the choice is made here. A missing or empty `codes`
 * means all of them, and a code that the device lacks is left out without an error.
 */
async function getProperties(engine: EngineClient, { deviceCode, codes }: CapabilityParams = {}) {
  const { device, properties: all } = await engine.properties(deviceCode);
  const chosen = Array.isArray(codes) && codes.length > 0 ? codes : null;
  const properties = all.filter((property) => !chosen || chosen.includes(property.code));
  return { device: { ...nameOf(device), online: device.online }, count: properties.length, properties };
}

async function getAttributes(engine: EngineClient, { deviceCode }: CapabilityParams = {}) {
  const { device, attributes } = await engine.attributes(deviceCode);
  return { device: nameOf(device), count: attributes.length, attributes };
}

/**
 * Callers get an empty object where the engine gave no state, so they can read fields without a
 * check for null.
 */
async function getOperationStatus(engine: EngineClient, { deviceCode }: CapabilityParams = {}) {
  const { device, state } = await engine.operationStatus(deviceCode);
  return { device: nameOf(device), state: state ?? {} };
}

/**
 * Reads the properties before anything else: this proves that the device and the property exist,
 * tells whether the property can be written, and gives the value from before the write. Each check
 * comes before the only request that changes the device.
 */
async function setProperty(engine: EngineClient, params: CapabilityParams = {}, { authorized }: RunOptions = {}) {
  const { deviceCode, value } = params;
  const { device, properties } = await engine.properties(deviceCode);
  const property = properties.find(({ code }) => code === params.code);
  if (!property) throw new EngineError('not_found', `property not found: ${params.code}`);
  const { code } = property;
  // Looks for the word within the flag, in lower case: `read` is refused, while a flag that
  // contains `write` passes.
  if (!property.readWrite.includes('write')) throw new EngineError('forbidden', `property is read-only: ${code}`);
  const write = { device: nameOf(device), code, requestedValue: value };
  // Comes before the check of `value`, so a trial call without a value is answered with the
  // current one and not refused.
  if (!authorized) {
    const note = 'S1 阶段只校验不下发；写入在 S2 接入授权与审批后开放';
    return { ...write, currentValue: property.value, executed: false, reason: 'write_requires_approval', note };
  }
  // Stops an approved call that carries no value before anything is sent.
  if (isAbsent(value)) throw new EngineError('bad_request', 'value is required');
  // Only the write gets `explainDoubt`. The read above changes nothing on the device, so its
  // failure leaves no doubt and is passed on as it is. A reply without `executed` counts as
  // carried out; only an explicit `false` does not.
  const { raw } = await engine.setProperty(deviceCode, code, value).catch(explainDoubt);
  // an engine may take a write and say that the device didn't carry it out
  return { ...write, previousValue: property.value, executed: raw.executed !== false };
}

/**
 * After these the write may have reached the device all the same: a timeout, for example, is
 * `unreachable` although the engine may have taken the request. `biz_error` is not among them,
 * since there the engine itself has answered.
 */
const NO_CLEAR_ANSWER: ErrorKind[] = ['unreachable', 'bad_response', 'http_error'];

/** Only the engine's own refusal says that a write was not carried out. */
function explainDoubt(error: unknown): never {
  // Errors of other kinds, and those that are no `EngineError`, are thrown again unchanged.
  if (!(error instanceof EngineError) || !NO_CLEAR_ANSWER.includes(error.kind)) throw error;
  // The kind stays the same, so callers that go by it see no difference; the doubt is added to the
  // message and, as `inDoubt`, to the detail.
  throw new EngineError(error.kind, `${error.message}；${WRITE_IN_DOUBT}`, { ...error.detail, inDoubt: true });
}

function nameOf({ deviceCode, deviceName }: EngineDevice) {
  return { deviceCode, deviceName };
}
