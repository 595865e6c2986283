import type { SystemNode } from '#contracts/catalog-views';
import type { DataScope } from '#contracts/dataauth';
import { domainName } from '../names.ts';

/** One kind of data of one type of device, as it can be asked for. */
export interface CatalogAsset {
  id: string;
  system: string;
  systemName: string;
  deviceType: string;
  deviceTypeName: string;
  domain: string;
  domainName: string;
  access: 'read' | 'write';
}

const WRITE_DOMAINS = ['control', 'controlCommand'];

/** Only what is connected can be asked for. */
export function catalogAssets(nodes: readonly SystemNode[] = []): CatalogAsset[] {
  return nodes
    .filter(({ state }) => state === 'connected')
    .flatMap(({ system, systemName, deviceTypes = [] }) =>
      deviceTypes.flatMap(({ deviceType, deviceTypeName, dataDomains = [] }) =>
        dataDomains.map(
          ({ id, title, access }): CatalogAsset => ({
            id: [system, deviceType, id].join('|'),
            ...{ system, systemName: systemName || system },
            ...{ deviceType, deviceTypeName: deviceTypeName || deviceType },
            ...{ domain: id, domainName: title || domainName(id) },
            access: access === 'write' ? 'write' : 'read',
          }),
        ),
      ),
    );
}

export function isWriteAsset({ access, domain }: Pick<CatalogAsset, 'access' | 'domain'>): boolean {
  return access === 'write' || WRITE_DOMAINS.includes(domain);
}

export function filteredCatalogAssets(assets: readonly CatalogAsset[], search: string): readonly CatalogAsset[] {
  const wanted = search.trim().toLowerCase();
  if (!wanted) return assets;
  return assets.filter(({ system, systemName, deviceType, deviceTypeName, domain, domainName }) =>
    [system, systemName, deviceType, deviceTypeName, domain, domainName].join(' ').toLowerCase().includes(wanted),
  );
}

/** What an app asks for: one scope for each type of device and kind of access. */
export function buildScopes(assets: readonly CatalogAsset[], needWrite: boolean): DataScope[] {
  const scopes = new Map<string, Required<DataScope>>();
  for (const { system, deviceType, domain, access: own } of assets) {
    const access = needWrite ? 'write' : own;
    const key = [system, deviceType, access].join('|');
    const scope = scopes.get(key) ?? { system, deviceType, dataDomains: [], access };
    if (!scope.dataDomains.includes(domain)) scope.dataDomains.push(domain);
    scopes.set(key, scope);
  }
  return [...scopes.values()];
}

/** The same in the words of a user's own request. */
export function categoryOf(assets: readonly CatalogAsset[]): string {
  const isOneType = new Set(assets.map(({ deviceTypeName }) => deviceTypeName)).size === 1;
  const names = assets.map((asset) => (isOneType ? '' : `${asset.deviceTypeName}·`) + asset.domainName);
  return [...new Set(names)].join('、');
}
