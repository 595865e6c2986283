import { simulatedDevices } from '#contracts/capability';
import * as calls from '#contracts/catalog';
import { askGateway } from '../gateway.ts';

/** The data service asks the IoT engine first. */
const ANSWER_MS = 20_000;

/** Every device, without its values. */
export const realDevices = () => askGateway(calls.realDevices, {}, { props: 0 }, { timeoutMs: ANSWER_MS });
export const deviceProperties = (deviceCode: string, signal?: AbortSignal) =>
  askGateway(calls.deviceProperties, { deviceCode }, null, { timeoutMs: ANSWER_MS, signal });

export const readSimulated = (signal: AbortSignal) => askGateway(simulatedDevices, {}, null, { signal });
