/*
 * Holds the fixed data the simulator starts from: devices and their models, cameras, daily alarms
 * and plans. The entries refer to each other by code, and nothing checks those references when the
 * module loads. Plans are built from the device list, so the devices have to be declared first.
 */
import type { CameraInfo } from '#contracts/protocol';

/** The simulated lines. Demos, acceptance runs and the frame generator rely on these codes. */

export type Props = Record<string, number>;

/**
 * `modelCode` names a thing model, whose property codes are the keys of `props`. Alarms find a
 * device by `code`, so a device that an alarm names cannot be removed alone: the event lookup
 * expects to find it.
 */
export interface Device {
  code: string;
  name: string;
  projectCode: string;
  locationCode: string;
  systemCode: string;
  subSystemCode: string;
  modelCode: string;
  online: boolean;
  /** Its readings before anybody has written to it. */
  props: Props;
}

/**
 * Describes a kind of device, shared by all devices with its code. The keys of `sets` are property
 * codes of the same model.
 */
export interface ThingModel {
  code: string;
  name: string;
  systemCode: string;
  properties: Record<
    string,
    { name: string; type: 'number' | 'state'; unit?: string; states?: Record<string, string> }
  >;
  /** `sets` is what a call leaves behind in the readings. */
  services: { code: string; name: string; params: string[]; sets: Props }[];
}

/**
 * Display names for lines, stations and systems in one table, so a code may stand for one thing
 * only. Events take their location name from here without a fallback; a new location needs an
 * entry.
 */
export const names: Record<string, string> = {
  PJ01: '一号线',
  STA: '示范站',
  KQ09: '九号线',
  QMN: '青门站',
  AB01: '十一号线',
  LHU: '临湖站',
  BAS: '环境与设备监控',
  DRN: '给排水',
  VEN: '通风空调',
};

/**
 * Spread into each on/off property. The keys are strings once the object exists, yet a numeric
 * reading of 0 or 1 still finds its label.
 */
const running = { type: 'state', states: { 0: '停止', 1: '运行' } } as const;

/**
 * A service sets fixed values, whatever the reading was before: starting FAN03, which begins at
 * 960 r/min, leaves it at 1450. The order counts too, since the model list is returned in it and
 * the tests take the first entry for the pump.
 */
export const thingModels: ThingModel[] = [
  {
    code: 'PUMP',
    name: '潜污泵',
    systemCode: 'BAS',
    properties: {
      APumpStatus: { name: 'A 泵运行状态', ...running },
      WaterLevel: { name: '集水井液位', type: 'number', unit: 'm' },
      APumpCurrent: { name: 'A 泵电流', type: 'number', unit: 'A' },
    },
    services: [
      { code: 'start', name: '启动', params: [], sets: { APumpStatus: 1, APumpCurrent: 8.6 } },
      { code: 'stop', name: '停止', params: [], sets: { APumpStatus: 0, APumpCurrent: 0 } },
    ],
  },
  {
    code: 'FAN',
    name: '轴流风机',
    systemCode: 'BAS',
    properties: {
      FanStatus: { name: '运行状态', ...running },
      FanSpeed: { name: '转速', type: 'number', unit: 'r/min' },
    },
    services: [
      { code: 'start', name: '启动', params: [], sets: { FanStatus: 1, FanSpeed: 1450 } },
      { code: 'stop', name: '停止', params: [], sets: { FanStatus: 0, FanSpeed: 0 } },
    ],
  },
];

/**
 * What both pumps have in common: place, system and model.
 */
const drainage = {
  projectCode: 'PJ01',
  locationCode: 'STA',
  systemCode: 'BAS',
  subSystemCode: 'DRN',
  modelCode: 'PUMP',
};
/**
 * The same for the fans; FAN03 replaces the place.
 */
const ventilation = {
  projectCode: 'KQ09',
  locationCode: 'QMN',
  systemCode: 'BAS',
  subSystemCode: 'VEN',
  modelCode: 'FAN',
};
/** The line that the connectors' demonstrations ask for. */
const demonstration = { projectCode: 'AB01', locationCode: 'LHU' };

/**
 * The order shows outside: plan nodes are numbered by it, so PUMP01 is `PLAN-DRAIN-1` and a device
 * put in front would shift the rest. For FAN03 the demonstration place has to be spread after the
 * ventilation values, so that it overrides line and station and leaves system and model alone.
 */
export const devices: Device[] = [
  {
    code: 'PUMP01',
    name: '1 号潜污泵',
    ...drainage,
    online: true,
    props: { APumpStatus: 1, WaterLevel: 1.2, APumpCurrent: 8.6 },
  },
  {
    code: 'PUMP02',
    name: '2 号潜污泵',
    ...drainage,
    online: true,
    props: { APumpStatus: 0, WaterLevel: 1.2, APumpCurrent: 0 },
  },
  { code: 'FAN01', name: '1 号轴流风机', ...ventilation, online: true, props: { FanStatus: 1, FanSpeed: 1450 } },
  { code: 'FAN02', name: '2 号轴流风机', ...ventilation, online: false, props: { FanStatus: 0, FanSpeed: 0 } },
  {
    code: 'FAN03',
    name: '3 号轴流风机',
    ...ventilation,
    ...demonstration,
    online: true,
    props: { FanStatus: 1, FanSpeed: 960 },
  },
];

/**
 * The ids come from the location code alone, `STA` giving `CAM-STA-001`, so a second camera at one
 * location would get the same id.
 */
const camera = (code: string, name: string, projectCode: string, gbChannelId: string): CameraInfo => ({
  cameraId: `CAM-${code}-001`,
  name,
  projectCode,
  locationCode: code,
  systemCode: 'CCTV',
  deviceCode: `CAM-${code}-001`,
  gbChannelId,
  online: true,
});

/**
 * The last camera replaces only its `cameraId`, after the spread; its `deviceCode` stays
 * `CAM-LHU-001`. Code that looks up cameras must not take the two for equal.
 */
export const cameras = [
  camera('STA', '示范站站厅', 'PJ01', '34020000001320000001'),
  camera('QMN', '青门站站台', 'KQ09', '34020000001320000002'),
  { ...camera('LHU', '临湖站出入口', 'AB01', '34020000001320000003'), cameraId: 'demo-camera-01' },
];

/** What happens every day at the same minute, so that the last 24 hours always hold each of them once. */
export const alarms = [
  {
    minute: 135,
    deviceCode: 'PUMP01',
    severityCode: 'critical',
    eventTypeCode: 'threshold',
    message: '集水井液位超高',
  },
  { minute: 410, deviceCode: 'PUMP02', severityCode: 'major', eventTypeCode: 'device_fault', message: 'A 泵过载跳闸' },
  { minute: 655, deviceCode: 'FAN01', severityCode: 'minor', eventTypeCode: 'threshold', message: '风机转速偏低' },
  { minute: 900, deviceCode: 'PUMP01', severityCode: 'notice', eventTypeCode: 'state_change', message: 'A 泵已启动' },
  { minute: 1230, deviceCode: 'FAN02', severityCode: 'major', eventTypeCode: 'communication', message: '设备通信中断' },
];

/** Plans belong to the platform, not to one line. */
export const plans = [
  { code: 'PLAN-DRAIN', name: '汛期排水预案', enabled: true, category: ['给排水', '汛期'], service: 'start' },
  { code: 'PLAN-SMOKE', name: '区间排烟预案', enabled: true, category: ['通风空调', '火灾'], service: 'start' },
  { code: 'PLAN-NIGHT', name: '夜间停运预案', enabled: false, category: ['日常'], service: 'stop' },
].map(({ code, service, ...plan }) => ({
  planId: code,
  planCode: code,
  ...plan,
  updateTime: Date.UTC(2026, 0, 15, 1, 30),
  nodes: devices.map((device, index) => ({
    nodeId: `${code}-${index + 1}`,
    action: { deviceCode: device.code, serviceCode: service },
    condition: { op: 'and', items: [{ op: 'eq', left: `${device.code}.online`, right: true }] },
  })),
}));
