import { deviceProperties, realDevices } from '#contracts/catalog';
import { type RouteOptions, type RouteSpec, route, serve } from '#server';
import type { DataActor } from '../identity.ts';
import { deviceModel, deviceValues, engineHealth, listDevices } from '../real/devices.ts';
import { rightsOf } from '../real/rights.ts';

/** The data asset service has found out by its key which app asks; the gateway knows its user alone. */
const app: RouteOptions<DataActor | undefined> = {};

/** The owner's IoT engine as it answers at this moment, for the pages. Nothing is kept. */
export const realRoutes: RouteSpec[] = [
  route('GET', '/real/health', {}, () => engineHealth()),
  serve(realDevices, app, ({ query, caller }) => listDevices(query.props !== '0', rightsOf(caller))),
  route('GET', '/real/devices/:deviceCode/model', app, ({ params, caller }) =>
    deviceModel(params.deviceCode!, rightsOf(caller)),
  ),
  serve(deviceProperties, app, ({ params, caller }) => deviceValues(params.deviceCode, rightsOf(caller))),
];

export { realRoutes as routes };
export default realRoutes;
