/*
 * Loads the catalogue of categories and tags and keeps each good reply in `known`; a failed one
 * leaves the earlier catalogue there.
 */
import type { AdminCatalogView } from '#contracts/market-admin';
import { loadCatalog } from '../../calls/catalog.ts';
import { known } from '../known.ts';
import { loaded } from '../parts.ts';

/** The display catalogue, which the other views then know too. */
export async function readCatalog(signal: AbortSignal) {
  const reply = await loadCatalog(signal);
  if (reply.ok) known.catalog = reply.data;
  return reply;
}

/**
 * `came` is skipped when the load was aborted, so that an outdated reply does not reach the view.
 */
export function loadedCatalog(text: string, came: (catalog: AdminCatalogView) => void) {
  return loaded(text, async (signal) => {
    const reply = await readCatalog(signal);
    if (reply.ok && !signal.aborted) came(reply.data);
    return reply;
  });
}
