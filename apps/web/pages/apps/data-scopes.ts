import { isAbsent, isRecord, recordsIn } from '#common/text';
import type { DataScope } from '#contracts/dataauth';
import { DEVICE_TYPE_NAMES, SYSTEM_NAMES } from '#contracts/system-names';
import { DOMAIN_NAMES } from '../cards/data-words.ts';

/** Data that an app wants, or has been granted: of one type of device in one system. `*` means all of them. */
export interface ScopeRow {
  system: string;
  deviceType: string;
  dataDomains: string[];
  access: 'read' | 'write';
}

/** One that the app's manifest declares, with what it narrows the data down to. The access is the declared one. */
interface DeclaredScope extends ScopeRow {
  lines: string[];
  stations: string[];
}

export const systemName = (code: string) => (code === '*' ? '全部系统' : nameIn(SYSTEM_NAMES, code));
export const deviceTypeName = (code: string) => (code === '*' ? '全部设备类型' : nameIn(DEVICE_TYPE_NAMES, code));
export const domainName = (id: string) => nameIn(DOMAIN_NAMES, id);

export function nameIn<T>(names: Readonly<Record<string, T>>, code: string): T | string {
  return Object.hasOwn(names, code) ? names[code]! : code;
}

/**
 * What a manifest's `requestedScopes` ask for: a list of scopes, or one record whose systems and device types are
 * combined.
 */
export function declaredScopes(requested: unknown): DeclaredScope[] {
  if (Array.isArray(requested)) {
    return recordsIn(requested)
      .filter(({ system, deviceType, dataDomains }) => system || deviceType || dataDomains)
      .map((entry) => scopeOf(entry, entry.system, entry.deviceType));
  }
  if (!isRecord(requested)) return [];
  return orAll(requested.systems).flatMap((system) =>
    orAll(requested.deviceTypes).map((deviceType) => scopeOf(requested, system, deviceType)),
  );
}

function scopeOf(entry: Record<string, unknown>, system: unknown, deviceType: unknown): DeclaredScope {
  const dataDomains = orAll(entry.dataDomains);
  return {
    system: String(system || '*'),
    deviceType: String(deviceType || '*'),
    dataDomains,
    access: entry.access === 'write' ? 'write' : 'read',
    lines: textsIn(entry.lines ?? entry.lineCodes),
    stations: textsIn(entry.stations ?? entry.stationCodes),
  };
}

const textsIn = (value: unknown): string[] =>
  isAbsent(value) || value === '' ? [] : (Array.isArray(value) ? value : [value]).map(String);

const orAll = (value: unknown): string[] => (textsIn(value).length ? textsIn(value) : ['*']);

/** A scope in one line, such as `楼宇自动化 / 风机 · 运行状态、故障与告警（只读）`. */
export function scopeText({ system, deviceType, dataDomains, access }: DataScope): string {
  const domains = Array.isArray(dataDomains) ? dataDomains.map(domainName).join('、') : '';
  const where = `${systemName(system || '*')} / ${deviceTypeName(deviceType || '*')}`;
  return `${where} · ${domains || '—'}（${access === 'write' ? '读写' : '只读'}）`;
}

export function scopeTextCn(scopes: unknown): string {
  return recordsIn(scopes).map(scopeText).join('；') || '—';
}
