import { deviceProperties, realDevices } from '#contracts/catalog';
import { type RouteSpec, route, serve } from '#server';
import { deviceModel, deviceValues, engineHealth, listDevices } from '../real/devices.ts';

/** The owner's IoT engine as it answers at this moment, for the pages. Nothing is kept. */
export const realRoutes: RouteSpec[] = [
  route('GET', '/real/health', {}, () => engineHealth()),
  serve(realDevices, {}, ({ query }) => listDevices(query.props !== '0')),
  route('GET', '/real/devices/:deviceCode/model', {}, ({ params }) => deviceModel(params.deviceCode!)),
  serve(deviceProperties, {}, ({ params }) => deviceValues(params.deviceCode)),
];

export { realRoutes as routes };
export default realRoutes;
