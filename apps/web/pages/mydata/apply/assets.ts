/*
 * Turns the catalogue's tree of systems, device types and data domains into a flat list, one asset
 * for each domain of each type. The list can then be narrowed by a search, and a choice from it
 * put into words. The functions keep no state and leave their input as it is.
 */
import type { CatalogNode } from '#contracts/catalog-views';
import { accessOf } from '../../cards/data-words.ts';
import { domainName } from '../names.ts';

/** One kind of data of one type of device, as it can be asked for. */
export interface CatalogAsset {
  /**
   * System, device type and domain joined as `system|deviceType|domain`. The form remembers its
   * selection by this id, so a choice still fits after the catalogue has been read again.
   */
  id: string;
  system: string;
  systemName: string;
  deviceType: string;
  deviceTypeName: string;
  domain: string;
  domainName: string;
  access: 'read' | 'write';
}

/** Only what is connected can be asked for. */
export function catalogAssets(nodes: readonly CatalogNode[] = []): CatalogAsset[] {
  // A system without types, or a type without domains, adds nothing. Missing names fall back to
  // the ids, so there is something to show and to search.
  return nodes
    .filter(({ state }) => state === 'connected')
    .flatMap(({ system, systemName, deviceTypes = [] }) =>
      deviceTypes.flatMap(({ deviceType, deviceTypeName, dataDomains = [] }) =>
        dataDomains.map(
          ({ id, title, access }): CatalogAsset => ({
            id: [system, deviceType, id].join('|'),
            system,
            systemName: systemName || system,
            deviceType,
            deviceTypeName: deviceTypeName || deviceType,
            domain: id,
            domainName: title || domainName(id),
            access: access === 'write' ? 'write' : 'read',
          }),
        ),
      ),
    );
}

export function isWriteAsset({ access, domain }: Pick<CatalogAsset, 'access' | 'domain'>): boolean {
  return accessOf([domain], access) === 'write';
}

export function filteredCatalogAssets(assets: readonly CatalogAsset[], search: string): readonly CatalogAsset[] {
  // The fields are searched as one line, so a search may run across two neighbours, such as the
  // end of a type's id and the start of its name.
  const wanted = search.trim().toLowerCase();
  if (!wanted) return assets;
  return assets.filter(({ system, systemName, deviceType, deviceTypeName, domain, domainName }) =>
    [system, systemName, deviceType, deviceTypeName, domain, domainName].join(' ').toLowerCase().includes(wanted),
  );
}

/** The same in the words of a user's own request. */
export function categoryOf(assets: readonly CatalogAsset[]): string {
  // With one type its name is left out: `状态、告警`. With two it goes before each domain:
  // `水泵·状态、风机·状态`. Equal names are said once.
  const isOneType = new Set(assets.map(({ deviceTypeName }) => deviceTypeName)).size === 1;
  const names = assets.map((asset) => (isOneType ? '' : `${asset.deviceTypeName}·`) + asset.domainName);
  return [...new Set(names)].join('、');
}
