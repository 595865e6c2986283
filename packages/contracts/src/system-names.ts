/** What the station's systems and types of devices are called. Codes that are missing here are shown as they are. */

export const SYSTEM_NAMES: Readonly<Record<string, string>> = Object.freeze({
  BAS: '楼宇自动化',
  FAS: '火灾报警',
  CCTV: '视频监控',
  PSD: '屏蔽门',
  ASC: '自动扶梯与电梯',
  AFC: '自动售检票',
  PSCADA: '供电监控',
  ISCS: '综合监控',
});

export const DEVICE_TYPE_NAMES: Readonly<Record<string, string>> = Object.freeze({
  pump: '潜污泵',
  PUMP: '潜污泵',
  crane: '行车',
  camera: '摄像机',
  elevator: '电梯',
  escalator: '自动扶梯',
  fan: '风机',
  valve: '阀门',
  smoke: '烟感',
});
