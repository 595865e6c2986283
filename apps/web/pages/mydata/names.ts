import { textOf } from '#common/text';
import type { AppListItem } from '#contracts/apps';
import { state } from './state.ts';

const SYSTEM_FALLBACK: Record<string, string> = {
  BAS: '楼宇自动化',
  FAS: '火灾报警',
  CCTV: '视频监控',
  PSD: '屏蔽门',
  ASC: '自动扶梯与电梯',
  AFC: '自动售检票',
  PSCADA: '供电监控',
  ISCS: '综合监控',
};

const TYPE_FALLBACK: Record<string, string> = {
  pump: '潜污泵',
  PUMP: '潜污泵',
  fan: '风机',
  smoke: '感烟探测器',
  camera: '摄像机',
  elevator: '电梯',
  escalator: '自动扶梯',
  valve: '阀门',
};

const DOMAIN_NAME: Record<string, string> = {
  runStatus: '运行状态',
  level: '水位/液位',
  current: '电流/负载',
  fault: '故障与告警',
  operation: '运维状态',
  attributes: '设备特性',
  control: '控制下发',
  deviceCatalog: '设备台账',
  realtimeProperties: '实时点位',
  operationStatus: '运维状态',
  controlCommand: '控制下发',
  '*': '全部数据',
};

// The catalogue knows the names best, once it is there.

export function systemNameOf(code = ''): string {
  if (!code || code === '*') return '全部系统';
  return state.catalog?.find(({ system }) => system === code)?.systemName || SYSTEM_FALLBACK[code] || code;
}

export function deviceTypeNameOf(system = '', code = ''): string {
  if (!code || code === '*') return '全部设备类型';
  const types = state.catalog?.find((node) => node.system === system)?.deviceTypes;
  return types?.find(({ deviceType }) => deviceType === code)?.deviceTypeName || TYPE_FALLBACK[code] || code;
}

export function domainName(id: string): string {
  const types = state.catalog?.flatMap(({ deviceTypes }) => deviceTypes ?? []) ?? [];
  for (const { dataDomains } of types) {
    const title = dataDomains?.find((domain) => domain.id === id)?.title.trim();
    if (title) return title;
  }
  return DOMAIN_NAME[id] || id;
}

export function appLabelOf({ manifest, name, appId }: AppListItem): string {
  return textOf(manifest?.name) || name.trim() || appId;
}

export function daysText(days: unknown): string {
  return typeof days === 'number' && days > 0 ? `${days} 天` : '—';
}
