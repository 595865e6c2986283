/*
 * Builds a read-only driver for the IoT platform. Requests go through `ask`, which waits at the
 * turnstile, calls the connector and turns a reply that isn't ok into a `ConnectorFailure`. The
 * device list is kept in `known` and serves `catalog` and `devices` until `cacheTtlMs` has passed;
 * `health` and `properties` call `ask` every time.
 */
import { devicesIn } from '#capability';
import { asRecord, recordsIn, textOf } from '#common';
import { type Connector, createConnector } from '#connector-core';
import { ConnectorFailure, countDevices, pageOfDevices } from '#connector-sdk';
import type { EngineDevice } from '#contracts/capability';
import type { ConnectorDriver } from '#contracts/connectors';
import manifest from '../connector.json' with { type: 'json' };
import { turnstile } from './turnstile.ts';

export interface IotPlatformSettings {
  /** With the path prefix of the platform's northbound interface. */
  base: string;
  token: string;
  timeoutMs: number;
  /** For how long the list of devices serves. */
  cacheTtlMs: number;
  /** How many questions the platform gets at once. */
  concurrency: number;
}

/** The platform itself, with nothing in between. */
const ENDPOINT = 'iot-engine-direct';

export const readManifest = () => manifest;

/** The IoT platform's northbound interface, read only. */
export function createIotPlatformDriver(settings: IotPlatformSettings): ConnectorDriver {
  const { base, token, timeoutMs, cacheTtlMs, concurrency } = settings;
  const enter = turnstile(concurrency);
  let connector: Promise<Connector> | undefined;
  let known: { at: number; devices: EngineDevice[] } | null = null;

  const platform = () => {
    // The promise is kept, not the finished connector, so calls that arrive while it is being made
    // share one.
    connector ??= createConnector({ env: { DAVUDOV_DIRECT_BASE: base, DAVUDOV_APP_TOKEN: token } });
    return connector;
  };

  async function ask(capabilityId: string, args: Record<string, unknown> = {}) {
    const { invoker } = await platform();
    // `invoke` starts only after the turnstile lets it in, so time spent waiting in line doesn't
    // count towards `timeoutMs`.
    const reply = await enter(() => invoker.invoke(capabilityId, args, { endpointId: ENDPOINT, timeoutMs }));
    if (reply.ok) return asRecord(reply.output);
    const { code, message, httpStatus } = reply.error;
    // Callers get 502 whatever the platform answered; its own status, if any, is kept in `detail`.
    throw new ConnectorFailure({ message, code, httpStatus: 502, detail: { upstreamStatus: httpStatus ?? null } });
  }

  async function readDevices() {
    const { lines } = await ask('iot.engine.get_catalog');
    // The model is the record's `code` if it has one, else the field itself as text, and null when
    // both are empty.
    const devices = devicesIn({ projects: lines }, ({ online, deviceModel }) => ({
      online: Boolean(online),
      deviceModel: textOf(asRecord(deviceModel).code) || textOf(deviceModel) || null,
    }));
    // Reached only after a successful read: a failure leaves the earlier list and its time in
    // place.
    known = { at: Date.now(), devices };
    return known;
  }

  // With a `cacheTtlMs` of 60,000 a list aged 59,999 ms still serves, and one of 60,000 ms is read
  // anew. With 0 every call reads.
  const latest = async () => (known && Date.now() - known.at < cacheTtlMs ? known : readDevices());

  return {
    base,
    async health() {
      (await platform()).config.endpoints.resetHealth(ENDPOINT); // ask, though it failed a moment ago
      await readDevices();
      return { ok: true };
    },
    async catalog() {
      const { devices, at } = await latest();
      return countDevices(devices, at);
    },
    devices: async (query) => pageOfDevices((await latest()).devices, query),
    async properties(deviceCode) {
      // Each request takes its own place at the turnstile, so with a `concurrency` of 1 they run
      // one after the other. If either fails, the whole call fails.
      const [values, model] = await Promise.all([
        ask('iot.device.get_properties', { deviceCode }),
        ask('iot.device.get_attributes', { deviceCode }),
      ]);
      // A device missing from the values means 404, but a missing model only gives null.
      const [device] = recordsIn(values.devices);
      if (device) return { device, model: recordsIn(model.devices)[0] ?? null };
      const message = `平台没有这台设备：${deviceCode}`;
      throw new ConnectorFailure({ message, code: 'not_found', httpStatus: 404, detail: null });
    },
    async callService() {
      const message = '物联平台连接器只读，不下发写操作';
      throw new ConnectorFailure({ message, code: 'read_only', httpStatus: 403, detail: null });
    },
  };
}
