import type { AdminCatalogView } from '#contracts/market-admin';
import { known } from '../known.ts';
import { loaded } from '../parts.ts';
import { ask } from '../session.ts';

/** The display catalogue, which the other views then know too. */
export async function readCatalog(signal: AbortSignal) {
  const reply = await ask<AdminCatalogView>('admin/catalog', { signal });
  if (reply.ok) known.catalog = reply.data;
  return reply;
}

export function loadedCatalog(text: string, came: (catalog: AdminCatalogView) => void) {
  return loaded(text, async (signal) => {
    const reply = await readCatalog(signal);
    if (reply.ok && !signal.aborted) came(reply.data);
    return reply;
  });
}
