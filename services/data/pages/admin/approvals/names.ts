import { plainLine } from '#common/text';
import type { DataScope } from '#contracts/dataauth';
import { publicApp } from '#contracts/market-apps';
import { DEVICE_TYPE_NAMES, SYSTEM_NAMES } from '#contracts/system-names';
import { askMarket, signedOn } from '../api.ts';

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

const nameIn = (names: Readonly<Record<string, string>>, code: string) =>
  Object.hasOwn(names, code) ? names[code]! : code;

export const systemName = (code: string) => nameIn(SYSTEM_NAMES, code);
export const domainName = (code: string) => nameIn(DOMAINS, code);

/** What a scope opens, in one line; and whether somebody can switch equipment with it. */
export function scopeName({ system, deviceType, dataDomains, access }: DataScope): { name: string; writes: boolean } {
  const codes = Array.isArray(dataDomains) ? dataDomains : ['*'];
  const domains = [...new Set(codes.map(domainName))];
  const writes = access === 'write' || access === '*' || domains.includes(CONTROL);
  const where = `${systemName(system || '全部系统')} / ${nameIn(DEVICE_TYPE_NAMES, deviceType || '全部设备')}`;
  return { name: plainLine(`${domains.join('、')}（${where}，${writes ? '可控制（需审批）' : '只读'}）`), writes };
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
  const found = await askMarket(publicApp, { appId }, null, { allow401: true }).catch(() => null);
  return found?.name || appId;
}
