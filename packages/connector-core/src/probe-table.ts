import { deepFreeze } from '#common';

/** A path of the northbound interface that the probe knocks on. */
export interface ProbePath {
  method: 'GET' | 'POST';
  path: string;
  /** A write changes something, so it is asked for only on request. */
  kind: 'read' | 'write';
  note: string;
  /** Behind the probed base, or behind its origin. */
  prefix?: 'base' | 'origin';
}

type Row = readonly [ProbePath['method'], ProbePath['path'], ProbePath['kind'], ProbePath['note']];

const BEHIND_BASE: Row[] = [
  ['POST', '/engine/catalog', 'read', '设备目录树'],
  ['POST', '/engine/properties', 'read', '设备属性（实时值）'],
  ['POST', '/engine/properties/set', 'write', '属性下发'],
  ['POST', '/engine/properties/override/set', 'write', '属性值覆盖'],
  ['POST', '/engine/properties/override/cancel', 'write', '取消覆盖'],
  ['POST', '/engine/attributes', 'read', '设备静态特性'],
  ['POST', '/engine/attributes/set', 'write', '静态特性设置'],
  ['POST', '/engine/service', 'read', '服务目录'],
  ['POST', '/engine/service/call', 'write', '服务调用'],
  ['POST', '/engine/control-suppression', 'write', '控制抑制（简写路径）'],
  ['POST', '/engine/device/control-suppression/set', 'write', '控制抑制'],
  ['POST', '/engine/device/control-suppression/cancel', 'write', '解除控制抑制'],
  ['POST', '/engine/device/event-suppression/set', 'write', '事件抑制'],
  ['POST', '/engine/device/event-suppression/cancel', 'write', '解除事件抑制'],
  ['POST', '/engine/device/maintenance-tag/set', 'write', '检修挂牌'],
  ['POST', '/engine/device/maintenance-tag/cancel', 'write', '摘牌'],
  ['POST', '/engine/device/operation/query', 'read', '操作记录'],
  ['GET', '/engine/status', 'read', '引擎状态'],
  ['GET', '/engine/status/subscribe', 'read', '状态订阅（SSE）'],
  ['GET', '/event/query', 'read', '告警事件分页查询'],
  ['GET', '/event/statistics', 'read', '告警统计'],
  ['GET', '/event/detail', 'read', '告警详情'],
  ['GET', '/video/catalog', 'read', '摄像头目录'],
  ['POST', '/video/stream/realtime', 'read', '申请实时流'],
  ['POST', '/video/stream/playback', 'read', '申请回放流'],
  ['POST', '/video/snapshot', 'read', '抓拍'],
  ['POST', '/video/ptz/control', 'write', '云台控制'],
  ['GET', '/video/ptz/status', 'read', '云台指令状态'],
  ['POST', '/plan/list', 'read', '预案列表'],
  ['POST', '/plan/category/tree', 'read', '预案分类树'],
  ['POST', '/plan/detail', 'read', '预案详情'],
  ['POST', '/plan/runtime/list', 'read', '预案运行态'],
  ['POST', '/plan/runtime/active/list', 'read', '在执行预案'],
  ['POST', '/plan/instance/detail', 'read', '预案实例详情'],
  ['POST', '/plan/interaction/list', 'read', '交互待办'],
  ['POST', '/plan/interaction/detail', 'read', '交互详情'],
  ['POST', '/plan/interaction/submit', 'write', '交互提交'],
  ['POST', '/plan/status/communication', 'read', '通信状态'],
  ['POST', '/plan/system/info', 'read', '预案系统信息'],
  ['POST', '/plan/start', 'write', '预案启动'],
  ['POST', '/plan/confirm', 'write', '预案确认'],
  ['POST', '/plan/cancel', 'write', '预案取消'],
  ['POST', '/plan/config/set', 'write', '预案配置'],
];

const BEHIND_ORIGIN: Row[] = [
  ['GET', '/meta/v2/thing-models', 'read', '物模型'],
  ['GET', '/meta/v2/device-models', 'read', '设备模型'],
  ['GET', '/meta/v2/devices', 'read', '设备台账'],
  ['GET', '/meta/v2/dictionaries', 'read', '字典'],
  ['GET', '/meta/v2/catalog', 'read', '元数据目录'],
  ['GET', '/health', 'read', '健康检查'],
  ['GET', '/version', 'read', '版本'],
];

const path = ([method, path, kind, note]: Row): ProbePath => ({ method, path, kind, note });

export const PROBE_PATHS: readonly Readonly<ProbePath>[] = deepFreeze([
  ...BEHIND_BASE.map(path),
  ...BEHIND_ORIGIN.map((row): ProbePath => ({ ...path(row), prefix: 'origin' })),
]);

/** Where a service may describe itself, behind its origin. */
export const OPENAPI_CANDIDATES: readonly string[] = Object.freeze([
  '/openapi.json',
  '/v3/api-docs',
  '/swagger.json',
  '/swagger/v1/swagger.json',
  '/api-docs',
  '/doc.html',
]);
