/*
 * Builds a connector driver for pumps from an engine client and the shared capability handlers.
 * Device lists come from the client's catalogue, while properties are read and written by handlers
 * chosen by id. Engine errors from both ways pass through `explain` and leave as
 * `ConnectorFailure`.
 */
import { CAP_ERRORS, createEngineClient, EngineError, HANDLERS } from '#capability';
import { ConnectorFailure, countDevices, pageOfDevices } from '#connector-sdk';
import type { ConnectorDriver } from '#contracts/connectors';
import manifest from '../connector.json' with { type: 'json' };

export interface DuvPumpSettings {
  base: string;
  /** Before each of the engine's paths. */
  prefix: string;
  token: string;
  timeoutMs: number;
}

export const readManifest = () => manifest;

/** The drainage pumps, by the engine in front of them. Its one service, `set_property`, writes `value` to `code`. */
export function createDuvPumpDriver(settings: DuvPumpSettings): ConnectorDriver {
  const engine = createEngineClient(settings);
  const run = (capabilityId: string, params: Record<string, unknown>) =>
    HANDLERS[capabilityId]!.run(engine, params, { authorized: true }).catch(explain);
  return {
    base: engine.base,
    async health() {
      // A failed read rejects with a `ConnectorFailure`; `health` never resolves to a value that
      // says "not ok".
      await engine.catalog({ force: true }).catch(explain);
      return { ok: true };
    },
    catalog: async () => countDevices(await engine.catalog().catch(explain)),
    devices: async (query) => pageOfDevices(await engine.catalog().catch(explain), query),
    properties: (deviceCode) => run('device.get_properties', { deviceCode }),
    async callService(deviceCode, service, { code, value }) {
      if (service === 'set_property') return run('device.set_property', { deviceCode, code, value });
      const message = `水泵没有服务 ${service}，只有 set_property`;
      throw new ConnectorFailure({ message, code: 'service_unknown', httpStatus: 404, detail: null });
    },
  };
}

function explain(error: unknown): never {
  // Anything but an engine error is thrown on unchanged, so a programming mistake isn't passed off
  // as a connector failure.
  if (!(error instanceof EngineError)) throw error;
  const { message, kind, detail = null } = error;
  // The HTTP status is the table's number less 4000: an entry of 4404 would give 404.
  throw new ConnectorFailure({ message, code: kind, httpStatus: CAP_ERRORS[kind] - 4000, detail });
}
