import path from 'node:path';
import { documentStore } from '#common';
import type { AppCatalogFields, MarketCatalog } from '#contracts/market-catalog';
import { normalizeDoc } from './apps/catalog/document.ts';
import { BUILTIN_CATEGORY } from './apps/catalog/rules.ts';

export { TAG_COLORS } from '#contracts/market-catalog';
export { uniqueTexts } from './apps/catalog/document.ts';
export * from './apps/catalog/rules.ts';

/** What the catalogue needs to know of an app: its versions come newest first. */
export interface ShownApp {
  appId: string;
  versions: readonly { kind?: string }[];
}

/** A missing document reads as the defaults, which only the first change writes. */
export function readCatalog(dataRoot: string): MarketCatalog {
  return documentOf(dataRoot).read();
}

/** One change at a time. A refusal thrown by `edit` writes nothing. */
export async function mutateCatalog(
  dataRoot: string,
  edit: (catalog: MarketCatalog) => void | Promise<void>,
): Promise<MarketCatalog> {
  await documentOf(dataRoot).change(async (catalog) => {
    await edit(catalog);
    catalog.updatedAt = new Date().toISOString();
  });
  return readCatalog(dataRoot);
}

export function resolveAppCatalog({ appId, versions }: ShownApp, catalog: MarketCatalog): AppCatalogFields {
  const entry = Object.hasOwn(catalog.apps, appId) ? catalog.apps[appId]! : {};
  const named = (wanted: string | undefined) => catalog.categories.find(({ id }) => id === wanted);
  const { id, name } = (named(entry.categoryId) ??
    named(inferCategoryId(versions[0]?.kind)) ??
    named(BUILTIN_CATEGORY))!;
  return {
    category: { id, name },
    tags: (entry.tagIds ?? []).flatMap((tagId) => catalog.tags.filter((tag) => tag.id === tagId)),
    featured: catalog.featured.includes(appId),
    changelog: entry.changelog ?? '',
  };
}

export function inferCategoryId(kind: string | undefined): string {
  return kind === 'connector' || kind === 'template' ? kind : BUILTIN_CATEGORY;
}

/** The apps with their places in the catalogue, read once for all. */
export function withCatalog<App extends ShownApp>(
  dataRoot: string,
  apps: readonly App[],
): { apps: (App & AppCatalogFields)[]; catalog: MarketCatalog } {
  const catalog = readCatalog(dataRoot);
  return { apps: apps.map((app) => ({ ...app, ...resolveAppCatalog(app, catalog) })), catalog };
}

function documentOf(dataRoot: string) {
  return documentStore(path.join(dataRoot, 'catalog.json'), normalizeDoc, { damaged: 'set-aside' });
}
