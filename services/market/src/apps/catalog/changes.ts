/*
 * Holds the edits that administrators make to categories, tags, featured apps, the announcement
 * and the place of a single app. The form of a request can be checked at once, but whether a
 * category or tag exists is looked up inside the returned change, in the very document that is
 * being edited. Nothing is saved here: a caller has to run the change, for example through
 * mutateCatalog, which drops the edit when the change throws. Some functions also return the
 * cleaned values, so that the caller needn't work them out again.
 */
import { asRecord, Refusal, textOf } from '#common';
import type { AppSummary } from '#contracts/market-apps';
import { type MarketCatalog, TAG_COLORS, type TagColor } from '#contracts/market-catalog';
import {
  BUILTIN_CATEGORY,
  byOrder,
  isValidCategoryId,
  isValidName,
  isValidTagId,
  MAX_ANNOUNCEMENT,
  MAX_CHANGELOG,
  MAX_FEATURED,
  MAX_TAGS_PER_APP,
  readCatalog,
  resolveAppCatalog,
  uniqueTexts,
  wholeNumber,
} from '../../catalog.ts';
import { unknownApp } from '../store/known-app.ts';

/**
 * What administrators may do to the catalogue. Each function checks what it is given and returns the change to make, so
 * that a refusal inside the change leaves nothing half done.
 */
export type CatalogChange = (catalog: MarketCatalog) => void;

const BAD_ID = '标识需为小写字母开头、只含 a-z0-9-，长度 2–24';

export function createCategory(body: unknown): { id: string; change: CatalogChange } {
  const { id: given, name, order } = asRecord(body);
  const id = textOf(given);
  if (!isValidCategoryId(id)) throw new Refusal('bad_category_id', BAD_ID);
  requireName(name, 'bad_category_name');
  return {
    id,
    change({ categories }) {
      if (categories.some((one) => one.id === id)) throw new Refusal('category_exists', `分类标识已存在：${id}`);
      // An order that wholeNumber can't read becomes 100 here, while updateCategory refuses it.
      categories.push({ id, name: String(name).trim(), order: wholeNumber(order) ?? 100 });
    },
  };
}

export function updateCategory(id: string, body: unknown): CatalogChange {
  const { name, order } = asRecord(body);
  if (name !== undefined) requireName(name, 'bad_category_name');
  return ({ categories }) => {
    const category = categories.find((one) => one.id === id);
    if (!category) throw noCategory(id);
    // Settled before either field is written, so that a bad order is refused with the name still
    // unchanged.
    const place = order === undefined ? category.order : wholeNumber(order);
    if (place === null) throw new Refusal('bad_order', '排序需为整数');
    if (name !== undefined) category.name = String(name).trim();
    category.order = place;
    // The new order may move the category to another position in the list.
    categories.sort(byOrder);
  };
}

export function deleteCategory(id: string, dataRoot: string, apps: AppSummary[]): CatalogChange {
  if (id === BUILTIN_CATEGORY) throw new Refusal('category_builtin', '内置分类「其他」不能删除（可改名）');
  const catalog = readCatalog(dataRoot);
  // Counts by the resolved category, so an app that stands here merely because of its kind blocks
  // the deletion too. The count is taken now, from the apps passed in, and not again when the
  // change runs.
  const count = apps.filter((app) => resolveAppCatalog(app, catalog).category.id === id).length;
  if (count > 0)
    throw new Refusal('category_in_use', `还有 ${count} 个应用在这个分类，先把它们改到其他分类`, { count });
  return (document) => {
    // Looked up again, because the document being changed may differ from the catalogue read
    // above.
    if (!document.categories.some((one) => one.id === id)) throw noCategory(id);
    document.categories = document.categories.filter((one) => one.id !== id);
  };
}

export function createTag(body: unknown): { id: string; color: TagColor; change: CatalogChange } {
  // 'gray' stands in only for a color that is absent. A null goes on to requireColor and is
  // refused.
  const { id: given, name, color: wanted = 'gray' } = asRecord(body);
  const id = textOf(given);
  if (!isValidTagId(id)) throw new Refusal('bad_tag_id', BAD_ID);
  requireName(name, 'bad_tag_name');
  const color = requireColor(wanted);
  return {
    id,
    color,
    change({ tags }) {
      if (tags.some((one) => one.id === id)) throw new Refusal('tag_exists', `标签标识已存在：${id}`);
      tags.push({ id, name: String(name).trim(), color });
    },
  };
}

export function updateTag(id: string, body: unknown): CatalogChange {
  const { name, color } = asRecord(body);
  if (name !== undefined) requireName(name, 'bad_tag_name');
  // Called only for its refusal. The cast inside the change relies on it.
  if (color !== undefined) requireColor(color);
  return ({ tags }) => {
    const tag = tags.find((one) => one.id === id);
    if (!tag) throw noTag(id);
    if (name !== undefined) tag.name = String(name).trim();
    if (color !== undefined) tag.color = color as TagColor;
  };
}

export function deleteTag(id: string, dataRoot: string, apps: AppSummary[]): CatalogChange {
  const catalog = readCatalog(dataRoot);
  // The tag isn't taken off any app here; one app that still resolves to it is enough to refuse.
  const count = apps.filter((app) => resolveAppCatalog(app, catalog).tags.some((tag) => tag.id === id)).length;
  if (count > 0) throw new Refusal('tag_in_use', `还有 ${count} 个应用用了这个标签，先到应用详情取消勾选`, { count });
  return (document) => {
    if (!document.tags.some((one) => one.id === id)) throw noTag(id);
    document.tags = document.tags.filter((one) => one.id !== id);
  };
}

/** Replaces all featured slots. */
export function featureApps(body: unknown, apps: AppSummary[]): { appIds: string[]; change: CatalogChange } {
  const { appIds: given } = asRecord(body);
  if (!Array.isArray(given)) throw new Refusal('bad_app_ids', 'appIds 必须是数组');
  // Blanks go before the limit is checked, so empty slots cost nothing: ' a1 ', '' and null leave
  // just 'a1'.
  const appIds = given.map((id) => String(id ?? '').trim()).filter(Boolean);
  if (appIds.length > MAX_FEATURED) throw new Refusal('too_many_featured', `推荐位最多 ${MAX_FEATURED} 个`);
  // A Set keeps each id once: a1, a2, a1 has size 2 against a length of 3. Since the ids are
  // already trimmed, 'a1' and ' a1' count as repeats.
  if (new Set(appIds).size < appIds.length) throw new Refusal('duplicate_app', '推荐位里有重复应用');
  // Every id must belong to a published app, and the first that doesn't refuses the whole list.
  for (const id of appIds) {
    const app = apps.find(({ appId }) => appId === id);
    if (!app) throw unknownApp(id);
    if (!app.publishedVersion) throw new Refusal('app_not_published', `应用 ${id} 还没有已上架版本，不能推荐`);
  }
  return {
    appIds,
    change(catalog) {
      catalog.featured = appIds;
    },
  };
}

export function announce(body: unknown): { announcement: MarketCatalog['announcement']; change: CatalogChange } {
  const { text: given, enabled } = asRecord(body);
  const text = String(given ?? '').trim();
  if (text.length > MAX_ANNOUNCEMENT) throw new Refusal('bad_announcement', `公告最多 ${MAX_ANNOUNCEMENT} 字`);
  // Only a literal true switches it on, and a blank text keeps it off: two spaces with enabled
  // true are stored as '' and false.
  const announcement = { text, enabled: enabled === true && text !== '' };
  return {
    announcement,
    change(catalog) {
      catalog.announcement = announcement;
    },
  };
}

/** Changes one app's place. What the body doesn't name stays as it is. */
export function placeApp({ appId, publishedVersion }: AppSummary, body: unknown): CatalogChange {
  const wanted = asRecord(body);
  return (catalog) => {
    // Works on a copy, so the stored entry stays untouched until the end. Object.hasOwn keeps an
    // id such as 'constructor' from picking up an inherited property.
    const entry = { ...(Object.hasOwn(catalog.apps, appId) ? catalog.apps[appId] : {}) };
    if (wanted.categoryId !== undefined) {
      // Null counts as empty and takes the app's own category away, after which the app stands
      // where its kind belongs.
      const id = String(wanted.categoryId ?? '');
      if (id && !catalog.categories.some((one) => one.id === id))
        throw new Refusal('bad_category', `分类不存在：${id}`);
      if (id) entry.categoryId = id;
      else delete entry.categoryId;
    }
    if (wanted.tagIds !== undefined) entry.tagIds = tagsFor(catalog, wanted.tagIds);
    if (wanted.changelog !== undefined) {
      const text = String(wanted.changelog ?? '');
      // Measured before trimming, so spaces around the text count towards the limit.
      if (text.length > MAX_CHANGELOG) throw new Refusal('bad_changelog', `更新日志最多 ${MAX_CHANGELOG} 字`);
      entry.changelog = text.trim();
    }
    // The last step that can refuse. It edits the featured list itself, as that belongs to the
    // catalogue and not to the entry.
    if (wanted.featured !== undefined) feature(catalog, appId, publishedVersion, wanted.featured);
    // An app that had no entry gets one here, even when the body names nothing.
    catalog.apps[appId] = entry;
  };
}

function tagsFor({ tags }: MarketCatalog, wanted: unknown): string[] {
  if (!Array.isArray(wanted)) throw new Refusal('bad_tags', 'tagIds 必须是数组');
  const ids = uniqueTexts(wanted);
  if (ids.length > MAX_TAGS_PER_APP) throw new Refusal('too_many_tags', `标签最多 ${MAX_TAGS_PER_APP} 个`);
  // One unknown tag refuses the whole list and is named in the message, whereas normalizeDoc
  // quietly leaves such tags out of a stored entry.
  const unknown = ids.find((id) => !tags.some((tag) => tag.id === id));
  if (unknown) throw new Refusal('bad_tag', `标签不存在：${unknown}`);
  return ids;
}

function feature(catalog: MarketCatalog, appId: string, publishedVersion: string | null, wanted: unknown): void {
  // Texts such as 'true' and numbers such as 1 are refused, not converted.
  if (typeof wanted !== 'boolean') throw new Refusal('bad_featured', 'featured 必须是布尔值');
  const others = catalog.featured.filter((id) => id !== appId);
  // Removal comes before the check for a published version, so an app that no longer has one can
  // still leave its slot. For an app that isn't featured this changes nothing.
  if (!wanted) {
    catalog.featured = others;
    return;
  }
  if (!publishedVersion) throw new Refusal('app_not_published', '应用还没有已上架版本，不能推荐');
  // An app that is already featured keeps its position, and passes even when all slots are taken.
  if (catalog.featured.includes(appId)) return;
  if (others.length >= MAX_FEATURED)
    throw new Refusal('featured_full', `推荐位最多 ${MAX_FEATURED} 个，请先到「运营位」移除一个`);
  // A newly featured app goes to the end.
  catalog.featured = [...others, appId];
}

function requireName(name: unknown, reason: string): void {
  if (!isValidName(name)) throw new Refusal(reason, '名称需 1–20 字');
}

/**
 * Narrows an unknown value to a TagColor at run time. The cast inside includes is for the compiler
 * alone and proves nothing.
 */
function requireColor(color: unknown): TagColor {
  if (TAG_COLORS.includes(color as TagColor)) return color as TagColor;
  throw new Refusal('bad_color', `颜色只能是 ${TAG_COLORS.join(' / ')}`);
}

/**
 * These two only build the refusal; throwing it is left to the caller.
 */
const noCategory = (id: string) => new Refusal('category_not_found', `分类不存在：${id}`);
const noTag = (id: string) => new Refusal('tag_not_found', `标签不存在：${id}`);
