/*
 * Holds the storefront's list logic apart from its drawing: it cleans the store reply, then
 * filters, sorts and counts the apps. `storeIn` comes first, because the later steps rely on real
 * arrays and on apps that have a published version. `matching` and `chipsOf` both place apps
 * through `categoryOf`, so the count on a category chip agrees with what choosing it finds before
 * a search. The functions return new arrays and leave the given ones as they were.
 */
import type { PublicApp, Storefront } from '#contracts/market-apps';

export type Store = Pick<Storefront, 'apps' | 'categories' | 'featuredAppIds' | 'announcement'>;

export type Sort = 'recent' | 'name' | 'downloads';

export interface Chip {
  id: string;
  name: string;
  count: number;
}

/** What the list's reply holds of use here. */
export function storeIn(body: Partial<Store>): Store {
  const { apps, categories, featuredAppIds, announcement } = body;
  return {
    apps: listIn(apps).filter(({ publishedVersion }) => publishedVersion),
    categories: listIn(categories),
    featuredAppIds: listIn(featuredAppIds),
    announcement: announcement ?? { text: '', enabled: false },
  };
}

/**
 * A field that is missing or not an array becomes an empty list, so a partial reply doesn't stop
 * the page.
 */
const listIn = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);

/**
 * An app without a category id falls under `other`, which keeps it reachable through a chip.
 */
export const categoryOf = ({ category }: Pick<PublicApp, 'category'>) =>
  category?.id ? category : { id: 'other', name: '其他' };

export const publishedIn = <Version extends { status: string }>({ versions }: { versions: Version[] }) =>
  versions.filter(({ status }) => status === 'published');

/** Which apps are shown, in which order. */
export function matching(apps: readonly PublicApp[], category: string, search: string, sort: Sort): PublicApp[] {
  // A search of blanks trims to nothing and so filters nothing out.
  const wanted = search.trim().toLowerCase();
  // `all` and `featured` are reserved ids: the first skips the category test and the second reads
  // the app's flag. Category and search must both fit.
  const found = apps.filter(
    (app) =>
      (category === 'all' || (category === 'featured' ? app.featured : categoryOf(app).id === category)) &&
      (!wanted || searchText(app).includes(wanted)),
  );
  return sortApps(found, sort);
}

const searchText = (app: PublicApp) =>
  `${app.appId} ${app.name} ${app.description} ${categoryOf(app).name}`.toLowerCase();

const chinese = new Intl.Collator('zh-CN');
const byName = (a: PublicApp, b: PublicApp) => chinese.compare(a.name, b.name);

export function sortApps(apps: readonly PublicApp[], sort: Sort): PublicApp[] {
  if (sort === 'name') return apps.toSorted(byName);
  // The arguments are swapped to put the newest first. A missing date counts as an empty string,
  // which sorts below any date and so lands last.
  if (sort === 'recent') return apps.toSorted((a, b) => compare(b.publishedAt ?? '', a.publishedAt ?? ''));
  // Downloads are summed once per app rather than at each comparison. Equal sums are ordered by
  // name.
  const counts = new Map(apps.map((app) => [app, downloadsOf(app)]));
  return apps.toSorted((a, b) => counts.get(b)! - counts.get(a)! || byName(a, b));
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

const downloadsOf = ({ versions }: PublicApp) => versions.reduce((sum, { downloads }) => sum + (downloads || 0), 0);

/** The categories to choose from: only those that lead to something. */
export function chipsOf({ apps, categories, featuredAppIds }: Store): Chip[] {
  // An empty id list hides the featured chip, but its number comes from the apps' flags.
  const featured = featuredAppIds.length ? apps.filter((app) => app.featured).length : 0;
  const counts = new Map<string, Chip>();
  for (const app of apps) {
    const { id, name } = categoryOf(app);
    const chip = counts.get(id) ?? { id, name: name || id, count: 0 };
    chip.count++;
    counts.set(id, chip);
  }
  // Known categories go by `order`, then by id, and the catalogue's name replaces the one the app
  // carried.
  const known = categories
    .toSorted((a, b) => (a.order || 0) - (b.order || 0) || compare(a.id, b.id))
    .filter(({ id }) => counts.has(id))
    .map(({ id, name }) => ({ ...counts.get(id)!, name }));
  // Categories that the catalogue doesn't list still get a chip, after the known ones.
  const unknown = [...counts.values()].filter(({ id }) => !categories.some((category) => category.id === id));
  const all = [...known, ...unknown];
  // A lone `other` chip is left out, as it would hold the same apps as `all`.
  return [
    ...(featured ? [{ id: 'featured', name: '推荐', count: featured }] : []),
    { id: 'all', name: '全部', count: apps.length },
    ...(all.length === 1 && all[0]!.id === 'other' ? [] : all),
  ];
}
