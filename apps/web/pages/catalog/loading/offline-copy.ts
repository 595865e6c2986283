import { store } from '#kit';
import type { CatalogViews } from '../../data/station/catalog.ts';

const KEY = 'davudov.catalog.snapshot.v1';
const LIFETIME_MS = 6 * 3600 * 1000;

/** The last load that succeeded, shown at the next opening until the services have answered. */
export interface CatalogOfflineCopy {
  at: number;
  scale: string;
  data: CatalogViews;
}

export function keepCopy(scale: string, data: CatalogViews): void {
  store.setJson(KEY, { at: Date.now(), scale, data } satisfies CatalogOfflineCopy);
}

/** Null when there is none of the last six hours. */
export function usableCopy(): CatalogOfflineCopy | null {
  const copy = store.getJson<CatalogOfflineCopy>(KEY);
  return copy?.data?.stats && Date.now() - copy.at <= LIFETIME_MS ? copy : null;
}
