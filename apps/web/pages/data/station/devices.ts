import type { DeviceProperty, RealDevice } from '#contracts/catalog';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** The data service asks the IoT engine first. */
const ANSWER_MS = 20_000;

/** Every device that the IoT engine has, without its values. */
export function realDevices(): Promise<Reply<{ devices?: RealDevice[] }>> {
  return askGateway('/real/devices?props=0', { timeoutMs: ANSWER_MS });
}

/** What a device says at this moment. The IoT engine's refusal is an `errorCode` other than 0, in a reply that is ok. */
export function deviceProperties(
  deviceCode: string,
  signal?: AbortSignal,
): Promise<Reply<{ errorCode?: number | null; properties?: DeviceProperty[] }>> {
  return askGateway(path`/real/devices/${deviceCode}/properties`, { timeoutMs: ANSWER_MS, signal });
}
