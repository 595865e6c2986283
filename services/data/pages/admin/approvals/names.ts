import { plainLine } from '#common/text';
import type { DataScope } from '#contracts/dataauth';
import { request } from '#kit';
import { signedOn } from '../api.ts';

const SYSTEMS: Record<string, string> = {
  BAS: '楼宇自动化',
  FAS: '火灾报警',
  CCTV: '视频监控',
  PSD: '屏蔽门',
  ASC: '自动扶梯与电梯',
  AFC: '自动售检票',
  PSCADA: '供电监控',
  ISCS: '综合监控',
};

const DEVICE_TYPES: Record<string, string> = {
  pump: '潜污泵',
  PUMP: '潜污泵',
  camera: '摄像机',
  elevator: '电梯',
  escalator: '自动扶梯',
  fan: '风机',
  valve: '阀门',
  smoke: '烟感',
};

const CONTROL = '控制下发';
const DOMAINS: Record<string, string> = {
  runStatus: '实时点位',
  level: '实时点位',
  current: '实时点位',
  fault: '实时点位',
  realtimeProperties: '实时点位',
  operation: '运维状态',
  operationStatus: '运维状态',
  attributes: '设备特性',
  control: CONTROL,
  controlCommand: CONTROL,
  deviceCatalog: '设备台账',
  '*': '全部数据域',
};

const nameIn = (names: Record<string, string>, code: string) => (Object.hasOwn(names, code) ? names[code]! : code);

export const systemName = (code: string) => nameIn(SYSTEMS, code);
export const domainName = (code: string) => nameIn(DOMAINS, code);

/** What a scope opens, in one line. */
export function scopeName({ system, deviceType, dataDomains, access }: DataScope): string {
  const codes = Array.isArray(dataDomains) ? dataDomains : ['*'];
  const domains = [...new Set(codes.map(domainName))];
  const writes = access === 'write' || domains.includes(CONTROL);
  const where = `${systemName(system || '全部系统')} / ${nameIn(DEVICE_TYPES, deviceType || '全部设备')}`;
  return plainLine(`${domains.join('、')}（${where}，${writes ? '可控制（需审批）' : '只读'}）`);
}

const appNames = new Map<string, Promise<string>>();

/** What the market calls an app; its id where the market says nothing. Asked once. */
export function appName(appId: string): Promise<string> {
  if (!appId) return Promise.resolve('—');
  const name = appNames.get(appId) ?? (signedOn ? nameAtMarket(appId) : Promise.resolve(appId));
  appNames.set(appId, name);
  return name;
}

/** An app that may not be seen says nothing about the login. */
async function nameAtMarket(appId: string): Promise<string> {
  const { ok, body } = await request(`/market/api/v1/apps/${encodeURIComponent(appId)}`);
  return (ok && body?.name) || appId;
}
