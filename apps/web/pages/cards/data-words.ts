import { catalogDomains, DATA_DOMAINS, DOMAIN_ALIASES } from '#contracts/data-domains';
import type { DataScope } from '#contracts/dataauth';

/** What kinds of data are called, in the catalogue's words and in those of the apps' manifests. */
export const DOMAIN_NAMES: Readonly<Record<string, string>> = {
  ...Object.fromEntries(DATA_DOMAINS.map(({ id, title }) => [id, title])),
  deviceCatalog: '设备台账',
  realtimeProperties: '实时点位',
  operationStatus: '运维状态',
  controlCommand: '控制下发',
  '*': '全部数据域',
};

/** With these, something in the station can be changed. */
const WRITE_DOMAINS: readonly string[] = ['control', 'controlCommand'];

/** Whoever changes something needs to write, whatever was declared. */
export function accessOf(dataDomains: readonly string[], declared?: unknown): 'read' | 'write' {
  return declared === 'write' || dataDomains.some((id) => WRITE_DOMAINS.includes(id)) ? 'write' : 'read';
}

/** One kind of data of one type of device. */
interface WantedData {
  system: string;
  deviceType: string;
  domain: string;
  access: 'read' | 'write';
}

/**
 * A device's readings come with all their kinds of data or not at all. Says which are missing beside those that are asked
 * for; empty when nothing is amiss. `nameOf` tells a device type in words.
 */
export function missingReadings<T extends WantedData>(wanted: readonly T[], nameOf: (one: T) => string): string {
  const isIn = (has: string, wants: string) => has === '*' || has === wants;
  const types = new Map(wanted.map((one) => [`${one.system}|${one.deviceType}`, one]));
  const gaps = [...types.values()].flatMap((one) => {
    const together = wanted.filter(
      ({ system, deviceType }) => isIn(system, one.system) && isIn(deviceType, one.deviceType),
    );
    const kinds = catalogDomains(together.map(({ domain }) => domain));
    const missing = READINGS.filter((kind) => !kinds.includes(kind));
    if (kinds.includes('*') || missing.length === 0 || missing.length === READINGS.length) return [];
    return `${nameOf(one)}还缺「${missing.map((kind) => DOMAIN_NAMES[kind]).join('」「')}」`;
  });
  return gaps.length ? `实时点位要四类数据都有才读得到：${gaps.join('；')}。` : '';
}

const READINGS = DOMAIN_ALIASES.realtimeProperties!;

/** What is asked for: one scope for each system, type of device and access. With `needWrite` all of it may be changed. */
export function buildScopes(wanted: readonly WantedData[], needWrite = false): DataScope[] {
  const rows = wanted.map((row) => ({ ...row, access: needWrite ? ('write' as const) : row.access }));
  const groups = Map.groupBy(rows, ({ system, deviceType, access }) => [system, deviceType, access].join('|'));
  return [...groups.values()].map((group) => {
    const { system, deviceType, access } = group[0]!;
    return { system, deviceType, dataDomains: [...new Set(group.map(({ domain }) => domain))], access };
  });
}
