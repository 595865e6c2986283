/*
 * Turns calls about a device code into POST requests to the engine and its replies into flat
 * lists. Operations on a device first look it up in a catalogue kept for a short time, because the
 * engine wants the device's whole place and not just its code. They all go through one function
 * that sends the request and sorts failures into kinds. The kept catalogue belongs to one client,
 * while the request counter is shared by all clients in the process.
 */
import { cutPoints, fetchJson, isAbsent, isRecord, recordsIn } from '#common';
import type { EngineDevice, EngineProperty } from '#contracts/capability';
import { engineBase, engineHeaders } from '#protocol';
import { EngineError } from './errors.ts';

export interface EngineClientOptions {
  /** In place of the configured address. */
  base?: string;
  /** Before each path, in place of `/engine`. */
  prefix?: string;
  /** In place of the configured token. */
  token?: string;
  /**
   * For each request by itself, 8000 unless given. An operation that must fetch the catalogue
   * first can therefore take about twice as long.
   */
  timeoutMs?: number;
  /**
   * How long a catalogue may be reused, 5000 unless given. With 0 each look-up asks the engine
   * again.
   */
  catalogTtlMs?: number;
}

/** The IoT engine's operations. Whatever goes wrong is raised as an `EngineError`. */
export interface EngineClient {
  readonly base: string;
  /** All devices. The list is kept for a few seconds; `force` asks again. */
  catalog(options?: { force?: boolean }): Promise<EngineDevice[]>;
  /**
   * Fails with `bad_request` on an empty code and with `not_found` on one that the catalogue
   * lacks.
   */
  resolveDevice(deviceCode: unknown): Promise<EngineDevice>;
  properties(deviceCode: unknown): Promise<{ device: EngineDevice; properties: EngineProperty[] }>;
  attributes(deviceCode: unknown): Promise<{ device: EngineDevice; attributes: Fields[] }>;
  services(deviceCode: unknown): Promise<{ device: EngineDevice; services: Fields[] }>;
  /**
   * `state` is null where the reply holds no object under that name; `raw` is the whole reply.
   */
  operationStatus(deviceCode: unknown): Promise<{ device: EngineDevice; state: Fields | null; raw: Fields }>;
  /**
   * Returns once the engine has accepted the request. What it says about the execution has to be
   * read from `raw`.
   */
  setProperty(deviceCode: unknown, code: string, value: unknown): Promise<{ device: EngineDevice; raw: Fields }>;
}

type Fields = Record<string, unknown>;

/**
 * Counted across all clients, so that two requests sent in the same millisecond still differ in
 * their `msgId`.
 */
let requests = 0;

/**
 * Throws a plain `Error`, not an `EngineError`, when no base is left after the fallback: that is a
 * fault of the set-up and not of a call.
 */
export function createEngineClient(options: EngineClientOptions = {}): EngineClient {
  const { prefix = '/engine', token, timeoutMs = 8000, catalogTtlMs = 5000 } = options;
  // An empty `base` falls back to the configured one too. One trailing slash is cut, since each
  // path starts with its own.
  const base = (options.base || engineBase()).replace(/\/$/, '');
  if (!base) throw new Error('createEngineClient: base is required');
  // Spread last, so a given token replaces a configured one under the same header name; an empty
  // token adds no header.
  const headers = { ...engineHeaders(), ...(token && { 'X-DUV-Token': token }) };
  let known: { at: number; devices: EngineDevice[]; byCode: Map<string, EngineDevice> } | null = null;

  // The checks go from the transport inwards: no answer, no JSON object, a bad HTTP status, then
  // the engine's own error code. A reply with status 500 and an HTML page is thus `bad_response`,
  // while the same status with a JSON object is `http_error`.
  async function post(operation: string, fields: object = {}): Promise<Fields> {
    const pathname = `${prefix}/${operation}`;
    const msgId = `cap-${Date.now()}-${++requests}`;
    const reply = await fetchJson(base + pathname, { headers, body: { msgId, ...fields }, timeoutMs });
    if (reply.error) throw new EngineError('unreachable', `engine unreachable: ${reply.error}`, { pathname });
    const { status, json, text } = reply;
    if (!isRecord(json)) {
      throw new EngineError('bad_response', `engine returned non-JSON (${status})`, {
        pathname,
        text: cutPoints(text, 200),
      });
    }
    if (!reply.ok) throw new EngineError('http_error', `engine http ${status}`, { pathname, json });
    const { errorCode, errorMessage } = json;
    // Only a number other than 0 is a failure; a reply without an error code passes as a success.
    if (typeof errorCode === 'number' && errorCode !== 0) {
      const message = errorMessage ? String(errorMessage) : `engine errorCode ${errorCode}`;
      throw new EngineError('biz_error', message, { pathname, errorCode });
    }
    return json;
  }

  async function catalog({ force = false } = {}): Promise<EngineDevice[]> {
    // The age is measured on a monotonic clock, so setting the system time neither prolongs nor
    // ends it. At the default, a list 4999 ms old is still served and one of 5000 ms is fetched
    // again.
    if (known && !force && performance.now() - known.at < catalogTtlMs) return known.devices;
    const devices = devicesIn(await post('catalog'), ({ online, deviceModel }) => ({
      online: Boolean(online),
      deviceModel: (deviceModel as string | undefined) ?? null,
    }));
    // of two devices with one code the first counts
    const byCode = new Map(devices.toReversed().map((device) => [device.deviceCode, device]));
    // Reached only after a good reply: a failed request leaves the former list and its age as they
    // were. The age starts when the reply has come, not when it was asked for.
    known = { at: performance.now(), devices, byCode };
    return devices;
  }

  async function resolveDevice(deviceCode: unknown): Promise<EngineDevice> {
    if (!deviceCode) throw new EngineError('bad_request', 'deviceCode is required');
    // Called for its effect on `known`, which holds the index by code. It sends a request only if
    // the kept list is missing or too old.
    await catalog();
    const device = known?.byCode.get(deviceCode as string);
    if (!device) throw new EngineError('not_found', `device not found: ${deviceCode}`, { deviceCode });
    return device;
  }

  async function askDevice(operation: string, deviceCode: unknown, fields?: object) {
    const device = await resolveDevice(deviceCode);
    return { device, raw: await post(operation, { ...identityOf(device), ...fields }) };
  }

  return {
    base,
    catalog,
    resolveDevice,
    async properties(deviceCode) {
      const { device, raw } = await askDevice('properties', deviceCode);
      const properties = recordsIn(raw.deviceProperties).flatMap((group) =>
        recordsIn(group.properties).map(propertyOf),
      );
      // The sort is stable, so properties with equal order stay as the engine sent them. It works
      // in place on the array just built by `flatMap`, not on the reply.
      return { device, properties: properties.sort((a, b) => a.displayOrder - b.displayOrder) };
    },
    async attributes(deviceCode) {
      const { device, raw } = await askDevice('attributes', deviceCode);
      return { device, attributes: recordsIn(raw.deviceAttributes).flatMap((group) => recordsIn(group.attributes)) };
    },
    async services(deviceCode) {
      const { device, raw } = await askDevice('service', deviceCode);
      const services = recordsIn(raw.deviceService).flatMap((group) => recordsIn(group.service ?? group.services));
      return { device, services };
    },
    async operationStatus(deviceCode) {
      const { device, raw } = await askDevice('device/operation/query', deviceCode);
      return { device, state: isRecord(raw.state) ? raw.state : null, raw };
    },
    setProperty: (deviceCode, code, value) =>
      askDevice('properties/set', deviceCode, { properties: { [code]: value } }),
  };
}

/** The engine knows a device only by its whole place. */
export function identityOf({ projectCode, locationCode, systemCode, subSystemCode, deviceCode }: DevicePlace) {
  return { projectCode, locationCode, systemCode, subSystemCode, deviceCode };
}

/**
 * In nesting order. Each name gives the key of a list and of two fields: `system` is read from
 * `systems` and becomes `systemCode` and `systemName`.
 */
const LEVELS = ['project', 'location', 'system', 'subSystem', 'device'];

export type DevicePlace = Omit<EngineDevice, 'online' | 'deviceModel'>;

/**
 * The catalogue comes as a tree; each device is given the codes and names of all that stands above it, and of its own
 * fields what `own` takes.
 */
export function devicesIn<Own extends object>(catalog: Fields, own: (device: Fields) => Own): (DevicePlace & Own)[] {
  // Goes down one level per call and collects codes and names on the way. After five levels, at
  // depth 5, `LEVELS` has no entry left and the node is the device itself. A branch without
  // children yields nothing, so a subsystem without devices leaves no trace in the list.
  const walk = (node: Fields, depth: number, names: Fields): (DevicePlace & Own)[] => {
    const level = LEVELS[depth];
    if (!level) return [{ ...(names as unknown as DevicePlace), ...own(node) }];
    return recordsIn(node[`${level}s`]).flatMap((child) =>
      walk(child, depth + 1, { ...names, [`${level}Code`]: child.code, [`${level}Name`]: child.name }),
    );
  };
  return walk(catalog, 0, {});
}

/**
 * Gives each property the same shape whatever the engine left out: absent texts become empty and
 * an absent time null. `value` keeps its own type. A display order that is missing or no number
 * becomes 0, which keeps the sort from comparing with NaN.
 */
function propertyOf(raw: Fields): EngineProperty {
  const text = (value: unknown) => (isAbsent(value) ? '' : String(value));
  return {
    code: text(raw.code),
    name: text(raw.name),
    description: text(raw.description),
    value: raw.value,
    valueType: text(raw.valueType),
    unit: text(raw.unit),
    readWrite: text(raw.readWriteFlag),
    enumItems: recordsIn(raw.enumItems) as EngineProperty['enumItems'],
    quality: isRecord(raw.quality) ? text(raw.quality.code) : '',
    occurredAtMs: (raw.occurredAtMs as number | undefined) ?? null,
    displayOrder: Number(raw.displayOrder) || 0,
  };
}
