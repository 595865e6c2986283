/*
 * Turns the codes that records carry into words for the reader: first from the catalogue in the
 * shared state, then from fixed tables, and at last the code itself. The catalogue is looked up on
 * each call, so a name can improve once it has loaded.
 */
import { DEVICE_TYPE_NAMES, SYSTEM_NAMES } from '#contracts/system-names';
import { DOMAIN_NAMES } from '../cards/data-words.ts';
import { state } from './state.ts';

const TYPE_NAMES: Readonly<Record<string, string>> = { ...DEVICE_TYPE_NAMES, smoke: '感烟探测器' };

// The catalogue knows the names best, once it is there.

export function systemNameOf(code = ''): string {
  if (!code || code === '*') return '全部系统';
  return state.catalog?.find(({ system }) => system === code)?.systemName || SYSTEM_NAMES[code] || code;
}

export function deviceTypeNameOf(system = '', code = ''): string {
  if (!code || code === '*') return '全部设备类型';
  const types = state.catalog?.find((node) => node.system === system)?.deviceTypes;
  return types?.find(({ deviceType }) => deviceType === code)?.deviceTypeName || TYPE_NAMES[code] || code;
}

export function domainName(id: string): string {
  for (const { deviceTypes } of state.catalog ?? []) {
    for (const { dataDomains } of deviceTypes ?? []) {
      // A blank title doesn't end the search, since another node may list the same domain with a
      // title.
      const title = dataDomains?.find((domain) => domain.id === id)?.title.trim();
      if (title) return title;
    }
  }
  return id === '*' ? '全部数据' : DOMAIN_NAMES[id] || id;
}

export function daysText(days: unknown): string {
  return typeof days === 'number' && days > 0 ? `${days} 天` : '—';
}
