import { countWithin, numberOf, textOf } from '#common';
import type { EngineDevice } from '#contracts/capability';
import type { DeviceQuery } from '#contracts/connectors';

const USUAL = 50;
const MOST = 500;

/** A page of the devices that a query asks for; `total` counts all that fit. Places go by their code or name. */
export function pageOfDevices(devices: EngineDevice[], query: DeviceQuery) {
  const { location, system, model, online } = query;
  const word = textOf(query.q).toLowerCase();
  const found = devices.filter(
    (device) =>
      (!location || [device.locationCode, device.locationName].includes(location)) &&
      (!system || [device.systemCode, device.systemName].includes(system)) &&
      (!model || device.deviceModel === model) &&
      (online === undefined || device.online === online) &&
      `${device.deviceCode}\n${device.deviceName}`.toLowerCase().includes(word),
  );
  const limit = countWithin(query.limit, USUAL, MOST);
  const offset = Math.max(0, Math.trunc(numberOf(query.offset)) || 0);
  return { total: found.length, limit, offset, devices: found.slice(offset, offset + limit) };
}

/** How much a system has, and how much of it can be reached. */
export function countDevices(devices: EngineDevice[], asOf = Date.now()) {
  const online = devices.filter((device) => device.online).length;
  return { count: devices.length, online, asOf: new Date(asOf).toISOString() };
}
