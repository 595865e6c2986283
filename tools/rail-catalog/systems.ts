/*
 * Lists the systems that a simulated metro has, as plain data for the catalogue's generator. A
 * system goes to each place whose type equals its `at`, and its device types say in what
 * proportion devices are shared out there. Two optional marks turn cells into gaps: one for
 * elevated stations, one for the whole network.
 */
import type { NetworkNode } from '#contracts/catalog';

/** A system of a metro line, where it stands, and what devices of it one place has. */
export interface RailSystem {
  /**
   * Must be unique: cells are grouped and the summary is keyed by it.
   */
  code: string;
  name: string;
  /**
   * Only sums are grouped by this; where the system stands is decided by `at`.
   */
  level: 'network' | 'line' | 'station' | 'edge';
  domain: string;
  at: NetworkNode['type'];
  /**
   * `count` is a weight, scaled later to the wanted total, while `fields` is taken as it is.
   */
  types: { code: string; name: string /** Values of one device. */; fields: number; count: number }[];
  /** Places above the ground do without it. */
  undergroundOnly?: boolean;
  /** Why it is connected nowhere. */
  note?: string;
}

/**
 * Two numbers side by side: values of one device first, then devices at a place. Swapped, they
 * would still compile.
 */
const type = (code: string, name: string, fields: number, count: number) => ({ code, name, fields, count });

function atStations(code: string, name: string, domain: string, types: RailSystem['types']): RailSystem {
  return { code, name, level: 'station', domain, at: 'STATION', types };
}

/**
 * The order matters: a system's position among those with the same `at` helps to choose where it
 * is missing, so a new one in the middle shifts the gaps of those after it. Before scaling, the
 * first entry gives a station 36 + 60 = 96 devices with 36 × 14 + 60 × 5 = 804 values.
 */
export const SYSTEMS: RailSystem[] = [
  atStations('BAS', '环控', '机电', [type('FAN', '风机', 14, 36), type('VALVE', '风阀', 5, 60)]),
  atStations('GPS', '给排水', '机电', [type('PUMP', '潜污泵', 8, 20)]),
  atStations('ESC', '电扶梯', '机电', [type('ESCALATOR', '扶梯', 12, 14), type('LIFT', '电梯', 10, 4)]),
  atStations('FAS', '火灾报警', '消防', [type('SMOKE', '感烟探测器', 2, 80), type('CALL', '手动报警按钮', 2, 24)]),
  atStations('PSCADA', '电力监控', '供电', [type('SWITCH', '开关柜', 18, 24)]),
  atStations('UPS', '不间断电源', '供电', [type('UPS', 'UPS 主机', 16, 3)]),
  atStations('LIGHT', '照明', '供电', [type('CIRCUIT', '照明回路', 4, 30)]),
  atStations('CCTV', '视频监视', '安防', [type('CAMERA', '摄像机', 3, 70)]),
  atStations('ACS', '门禁', '安防', [type('DOOR', '门禁点', 4, 26)]),
  atStations('AFC', '自动售检票', '票务', [type('GATE', '闸机', 9, 22), type('TVM', '售票机', 11, 8)]),
  atStations('PA', '广播', '通信', [type('ZONE', '广播分区', 3, 10)]),
  atStations('PIS', '乘客信息', '通信', [type('SCREEN', '信息屏', 5, 18)]),
  atStations('CLK', '时钟', '通信', [type('CLOCK', '子钟', 2, 12)]),
  { ...atStations('PSD', '站台门', '机电', [type('PLATFORM', '站台门单元', 6, 48)]), undergroundOnly: true },
  { ...atStations('FLOOD', '防汛', '机电', [type('LEVEL', '水位计', 3, 4)]), undergroundOnly: true },
  { ...atStations('ENV', '环境监测', '机电', [type('AIR', '空气质量仪', 6, 6)]), note: '厂家接口未开放' },
  {
    code: 'TVF',
    name: '隧道通风',
    level: 'edge',
    domain: '机电',
    at: 'SECTION',
    types: [type('JET', '射流风机', 9, 6)],
  },
  {
    code: 'SIG',
    name: '信号',
    level: 'line',
    domain: '行车',
    at: 'LINE',
    types: [type('ATS', 'ATS 工作站', 12, 20)],
  },
  {
    code: 'DMS',
    name: '车辆段管理',
    level: 'line',
    domain: '车辆',
    at: 'DEPOT',
    types: [type('TRACK', '股道设备', 5, 30)],
  },
  {
    code: 'TCC',
    name: '线网指挥',
    level: 'network',
    domain: '行车',
    at: 'OCC',
    types: [type('SEAT', '调度席位', 4, 24)],
  },
];
