import { type RouteSpec, route } from '#server';
import { deviceModel, deviceValues, engineHealth, listDevices } from '../real/devices.ts';

/** The owner's IoT engine as it answers at this moment, for the pages. Nothing is kept. */
export const realRoutes: RouteSpec[] = [
  route('GET', '/real/health', {}, () => engineHealth()),
  route('GET', '/real/devices', {}, ({ query }) => listDevices(query.props !== '0')),
  route('GET', '/real/devices/:deviceCode/model', {}, ({ params }) => deviceModel(params.deviceCode!)),
  route('GET', '/real/devices/:deviceCode/properties', {}, ({ params }) => deviceValues(params.deviceCode!)),
];

export { realRoutes as routes };
export default realRoutes;
