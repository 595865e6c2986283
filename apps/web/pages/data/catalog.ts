import type { CatalogCoverage, CatalogSystems } from '#contracts/catalog-views';
import { type Reply, request } from '#kit';

// The catalogue is asked for on the page's own origin, whose server passes the question on with the key that it holds.

/** The systems whose data the station has, the connected ones first. */
export function catalogSystems(): Promise<Reply<CatalogSystems>> {
  return request('/catalog/v1/systems');
}

/** In how many stations each system is connected. */
export function catalogCoverage(): Promise<Reply<CatalogCoverage>> {
  return request('/catalog/v1/coverage');
}
