import type { Call } from '#contracts/call';
import {
  type CapabilityParams,
  callCapability,
  type EngineDevice,
  type EngineProperty,
  simulatedDevices,
} from '#contracts/capability';
import * as calls from '#contracts/catalog';
import { askGateway } from '../gateway.ts';
import { dataKey } from './data-key.ts';

/** The data service asks the IoT engine first. */
const ANSWER_MS = 20_000;

/** Every device, without its values. */
export const realDevices = () => askGateway(calls.realDevices, {}, { props: 0 }, { timeoutMs: ANSWER_MS });
export const deviceProperties = (deviceCode: string, signal?: AbortSignal) =>
  askGateway(calls.deviceProperties, { deviceCode }, null, { timeoutMs: ANSWER_MS, signal });

// The same by way of capabilities, with the key that the user entered, as an app gets them.
export const listDevices = (signal: AbortSignal) => invoke<{ devices: EngineDevice[] }>('device.list', {}, signal);
export const readProperties = (deviceCode: string, signal: AbortSignal) =>
  invoke<{ properties: EngineProperty[] }>('device.get_properties', { deviceCode }, signal);

/** Each capability has results of its own. */
function invoke<Result>(capId: string, params: CapabilityParams, signal: AbortSignal) {
  const call = callCapability as Call<CapabilityParams, Result>;
  return askGateway(call, { capId }, params, { headers: { 'x-data-api-key': dataKey.read() }, signal });
}

export const readSimulated = (signal: AbortSignal) => askGateway(simulatedDevices, {}, null, { signal });
