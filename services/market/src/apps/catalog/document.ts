/*
 * Builds a well-formed catalog out of a stored value of unknown shape. normalizeDoc settles the
 * categories and tags first, because every app entry is then checked against those two lists, and
 * an entry loses what they don't contain. The helpers copy what they keep into new objects and
 * lists, so the stored value isn't changed. Limits, defaults and id checks come from rules.ts.
 */
import { asList, asRecord, cutUnits, isRecord, recordsIn } from '#common';
import {
  type CatalogAppEntry,
  type CatalogCategory,
  type CatalogTag,
  type MarketCatalog,
  TAG_COLORS,
  type TagColor,
} from '#contracts/market-catalog';
import {
  BUILTIN_CATEGORY,
  byOrder,
  DEFAULT_CATEGORIES,
  DEFAULT_TAGS,
  isValidCategoryId,
  isValidName,
  isValidTagId,
  MAX_ANNOUNCEMENT,
  MAX_CHANGELOG,
  MAX_FEATURED,
  wholeNumber,
} from './rules.ts';

/** What a stored document means. Whatever it can't use is left out, so that old or hand-edited data never breaks a page. */
export function normalizeDoc(found: unknown = {}): MarketCatalog | null {
  // Without an argument the default {} goes through and gives a catalog made of defaults; null is
  // the answer to a value that is no record.
  if (!isRecord(found)) return null;
  const categories = categoriesOf(found.categories);
  // An empty stored list stays empty, so tags can all be removed. The defaults stand in where
  // there is no list at all.
  const tags = Array.isArray(found.tags) ? tagsOf(found.tags) : [...DEFAULT_TAGS];
  const entries = Object.entries(asRecord(found.apps)).filter(([, entry]) => isRecord(entry));
  return {
    version: 1,
    categories,
    tags,
    featured: uniqueTexts(asList(found.featured)).slice(0, MAX_FEATURED),
    announcement: announcementOf(asRecord(found.announcement)),
    apps: Object.fromEntries(entries.map(([appId, entry]) => [appId, entryOf(asRecord(entry), categories, tags)])),
    updatedAt: typeof found.updatedAt === 'string' ? found.updatedAt : null,
  };
}

/** The texts of a list, trimmed, each once and none empty. */
export function uniqueTexts(list: unknown[]): string[] {
  // Null and undefined turn into '' and drop out, while 0 stays as '0': [' a', 'a', null, 0] gives
  // ['a', '0']. The Set keeps the order of first appearance.
  return [...new Set(list.map((value) => String(value ?? '').trim()).filter(Boolean))];
}

function categoriesOf(found: unknown): CatalogCategory[] {
  // A category without a usable order gets 100 and so sorts behind the defaults, which end at 90.
  const categories = recordsById(found, isValidCategoryId).map(({ id, name, order }) => ({
    id: String(id),
    name: nameOf(name, id),
    order: wholeNumber(order) ?? 100,
  }));
  if (categories.length === 0) categories.push(...DEFAULT_CATEGORIES);
  // Relies on the built-in category being the last of DEFAULT_CATEGORIES. After the fallback above
  // it is already there and isn't added twice.
  if (!categories.some(({ id }) => id === BUILTIN_CATEGORY)) categories.push(DEFAULT_CATEGORIES.at(-1)!);
  return categories.sort(byOrder);
}

function tagsOf(found: unknown): CatalogTag[] {
  return recordsById(found, isValidTagId).map(({ id, name, color }) => ({
    id: String(id),
    name: nameOf(name, id),
    color: TAG_COLORS.includes(color as TagColor) ? (color as TagColor) : 'gray',
  }));
}

/** Records with a usable id, the first of each. */
function recordsById(found: unknown, isValid: (id: unknown) => boolean): Record<string, unknown>[] {
  // Ids are trimmed before they are compared, so ' ops' and 'ops' are the same one. seen.add
  // returns the set, which is truthy, so the filter notes an id and lets its record pass in one
  // step.
  const seen = new Set<string>();
  return recordsIn(found)
    .map((record) => ({ ...record, id: String(record.id ?? '').trim() }))
    .filter(({ id }) => isValid(id) && !seen.has(id) && seen.add(id));
}

function nameOf(name: unknown, id: unknown): string {
  // A name that is empty or longer than 20 gives way to the id, so there is something to show.
  return isValidName(name) ? String(name).trim() : String(id);
}

function announcementOf({ text: found, enabled }: Record<string, unknown>): MarketCatalog['announcement'] {
  const text = cutUnits(String(found ?? '').trim(), MAX_ANNOUNCEMENT);
  return { text, enabled: Boolean(enabled) && text !== '' };
}

function entryOf(found: Record<string, unknown>, categories: CatalogCategory[], tags: CatalogTag[]): CatalogAppEntry {
  const categoryId = String(found.categoryId ?? '').trim();
  const entry: CatalogAppEntry = {};
  // An id that is no longer in the catalog leaves the field unset instead of pointing nowhere.
  if (categories.some(({ id }) => id === categoryId)) entry.categoryId = categoryId;
  if (Array.isArray(found.tagIds)) {
    entry.tagIds = uniqueTexts(found.tagIds).filter((tagId) => tags.some(({ id }) => id === tagId));
  }
  // An empty changelog is kept as ''; a missing or null one leaves the field out.
  if (found.changelog !== undefined && found.changelog !== null) {
    entry.changelog = cutUnits(String(found.changelog), MAX_CHANGELOG);
  }
  return entry;
}
