import type { AppListItem } from '#contracts/apps';
import type { AppDataUsage } from '#contracts/capability';
import type { CatalogNode } from '#contracts/catalog-views';
import type { DataRequest } from '#contracts/data-service';

/** What the drawer knows, for as long as the page lives: closing it loses nothing. */
export const grant = {
  /** False until the apps and the catalogue have been read once. */
  loaded: false,
  apps: [] as AppListItem[],
  nodes: [] as CatalogNode[],
  /** Why the catalogue is empty, when it could not be read. */
  nodesFault: '',
  appId: '',
  requests: [] as DataRequest[],
  requestError: '',
  usage: null as AppDataUsage | null,
  usageError: '',
  /** `system|device type|data domain`, in the order of ticking. */
  picked: new Set<string>(),
  purpose: '',
  days: 365,
  message: { text: '', tone: '' as '' | 'ok' | 'bad' },
  sending: false,
  /** Where requests are approved. */
  adminUrl: '',
};

/** One request for each kind of data of a system: for which type of device it was ticked makes no difference. */
export function wishesOf(picked: Iterable<string>): { system: string; category: string }[] {
  const wishes = new Map<string, { system: string; category: string }>();
  for (const pick of picked) {
    const [system = '', , category = ''] = pick.split('|');
    const key = `${system}|${category}`;
    if (!wishes.has(key)) wishes.set(key, { system, category });
  }
  return [...wishes.values()];
}
