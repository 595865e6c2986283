import { call } from '#contracts/call';
import type { EngineDevice, EngineProperty } from '#contracts/capability';
import { askGateway } from '../data/gateway.ts';
import { dataKey } from '../data/station/data-key.ts';

// The two capabilities by which this page reads devices, with the key that the user entered, as an app does. The
// acceptance run looks for their addresses in the page's own script.
const deviceList = call<null, { devices: EngineDevice[] }>('POST', '/cap/device.list/invoke');
const deviceProperties = call<{ deviceCode: string }, { properties: EngineProperty[] }>(
  'POST',
  '/cap/device.get_properties/invoke',
);

const asApp = (signal: AbortSignal) => ({ headers: { 'x-data-api-key': dataKey.read() }, signal });

export const listDevices = (signal: AbortSignal) => askGateway(deviceList, {}, null, asApp(signal));
export const readProperties = (deviceCode: string, signal: AbortSignal) =>
  askGateway(deviceProperties, {}, { deviceCode }, asApp(signal));
