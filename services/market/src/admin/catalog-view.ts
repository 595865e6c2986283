/*
 * Prepares the catalogue for the console: categories and tags with the number of apps in them, the
 * featured slots and the announcement. The place of each app is resolved once, and the counts are
 * then taken from that list. A caller that has already read the apps and the catalogue can pass
 * them in; otherwise they are read from the data root.
 */
import type { AdminCatalogView, FeaturedSlot } from '#contracts/market-admin';
import type { AppSummary } from '#contracts/market-apps';
import type { MarketCatalog } from '#contracts/market-catalog';
import { BUILTIN_CATEGORY, readCatalog, resolveAppCatalog } from '../catalog.ts';
import { listApps } from '../store.ts';
import { typeLabelOf } from './app-views.ts';

export async function catalogView(
  dataRoot: string,
  apps?: AppSummary[],
  catalog = readCatalog(dataRoot),
): Promise<AdminCatalogView> {
  const all = apps ?? (await listApps(dataRoot));
  // Counting goes by the resolved place, so an app without an entry of its own still counts in the
  // category where it ends up.
  const shown = all.map((app) => ({ ...resolveAppCatalog(app, catalog), isPublished: Boolean(app.publishedVersion) }));
  return {
    categories: catalog.categories.map((category) => {
      const inside = shown.filter((app) => app.category.id === category.id);
      return {
        ...category,
        builtin: category.id === BUILTIN_CATEGORY,
        appCount: inside.length,
        publishedCount: inside.filter(({ isPublished }) => isPublished).length,
      };
    }),
    tags: catalog.tags.map((tag) => ({
      ...tag,
      appCount: shown.filter(({ tags }) => tags.some(({ id }) => id === tag.id)).length,
    })),
    featured: featuredSlots(all, catalog),
    announcement: catalog.announcement,
    updatedAt: catalog.updatedAt,
  };
}

/** An app that has gone keeps its slot, so that an administrator sees it and fills it anew. */
function featuredSlots(apps: AppSummary[], { featured }: MarketCatalog): FeaturedSlot[] {
  // Slots keep the stored order. For an id without an app the name becomes the id and the type
  // 'web', and it is as unavailable as an app with nothing published.
  return featured.map((appId) => {
    const app = apps.find((one) => one.appId === appId);
    const publishedVersion = app?.publishedVersion ?? null;
    const type = app?.type ?? 'web';
    return {
      appId,
      name: app?.name ?? appId,
      type,
      typeLabel: typeLabelOf(type),
      publishedVersion,
      available: publishedVersion !== null,
    };
  });
}
