/**
 * An endpoint as the page's list offers it, followed by the fixed table of them. Each entry
 * carries its method, its full path and sample parameters to start from. The samples are flat,
 * because a GET writes them into the query string, where a nested object would be lost.
 */
export interface Endpoint {
  id: string;
  title: string;
  method: 'GET' | 'POST';
  path: string;
  sample: Record<string, string | number>;
}

const ROOT = '/qx-hmi-service/v2';
const EVER = { startTime: 0, endTime: 9_999_999_999_999 };
const PUMP = { deviceCode: 'PUMP01' };
const CAMERA = { cameraId: 'CAM-QMN-001' };

/** The northbound endpoints of the IoT engine and the video platform, with parameters that the simulator knows. */
export const ENDPOINTS: Endpoint[] = [
  one('iot.engine.catalog', '设备目录查询', 'POST', 'engine/catalog', { projectCode: 'KQ09', locationCode: 'QMN' }),
  one('iot.engine.properties', '设备属性查询', 'POST', 'engine/properties', PUMP),
  one('iot.engine.attributes', '设备特性查询', 'POST', 'engine/attributes', PUMP),
  one('iot.engine.service', '服务目录查询', 'POST', 'engine/service', PUMP),
  one('iot.event.query', '告警事件查询', 'GET', 'event/query', { ...EVER, page: 1, pageSize: 5 }),
  one('iot.event.statistics', '告警事件统计', 'GET', 'event/statistics', EVER),
  one('video.camera.list', '摄像头目录', 'GET', 'video/catalog', {}),
  one('video.stream.realtime', '取实时流地址', 'POST', 'video/stream/realtime', CAMERA),
  one('video.snapshot', '抓图', 'POST', 'video/snapshot', CAMERA),
  one('video.ptz.control', '云台控制（写）', 'POST', 'video/ptz/control', { ...CAMERA, command: 'left' }),
];

/**
 * Puts the common root before the short path: `engine/catalog` becomes
 * `/qx-hmi-service/v2/engine/catalog`. The short path must not begin with a slash.
 */
function one(id: string, title: string, method: Endpoint['method'], path: string, sample: Endpoint['sample']) {
  return { id, title, method, path: `${ROOT}/${path}`, sample };
}
