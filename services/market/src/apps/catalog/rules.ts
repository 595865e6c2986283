/*
 * Sets the limits and defaults of a catalog and the checks that its ids, names and numbers have to
 * pass. The checks take unknown values, because they are applied to data before its shape is
 * known.
 */
import type { CatalogCategory, CatalogTag } from '#contracts/market-catalog';

export const BUILTIN_CATEGORY = 'other';
export const MAX_TAGS_PER_APP = 5;
export const MAX_FEATURED = 6;
export const MAX_CHANGELOG = 1000;
export const MAX_ANNOUNCEMENT = 200;

/**
 * Keep the built-in category last: normalizeDoc takes the last entry when stored data lacks it.
 */
export const DEFAULT_CATEGORIES: readonly CatalogCategory[] = [
  { id: 'ops', name: '设备运维', order: 10 },
  { id: 'dashboard', name: '数据看板', order: 20 },
  { id: 'alarm', name: '告警与工单', order: 30 },
  { id: 'connector', name: '连接器', order: 40 },
  { id: 'template', name: '应用模板', order: 50 },
  { id: BUILTIN_CATEGORY, name: '其他', order: 90 },
];

export const DEFAULT_TAGS: readonly CatalogTag[] = [
  { id: 'pump', name: '泵房', color: 'teal' },
  { id: 'station', name: '车站', color: 'blue' },
  { id: 'mobile', name: '移动端', color: 'green' },
  { id: 'data', name: '数据', color: 'amber' },
];

/** Begins with a small letter and has 2 to 24 characters. */
function isSlug(value: unknown): boolean {
  // One letter and 1 to 23 more characters: 'ops' passes, 'a' and ' ops' don't. Nothing is trimmed
  // here, so callers do that first.
  return /^[a-z][a-z0-9-]{1,23}$/.test(String(value ?? ''));
}

export const isValidCategoryId = isSlug;
export const isValidTagId = isSlug;

export function isValidName(value: unknown): boolean {
  const { length } = String(value ?? '').trim();
  return length >= 1 && length <= 20;
}

/** The whole part of a number, or null for what is none. */
export function wholeNumber(value: unknown): number | null {
  // Number would turn '' and null into 0 and true into 1, so these are refused beforehand. '12.7'
  // gives 12 and -1.5 gives -1.
  if (value === null || value === '' || !['number', 'string'].includes(typeof value)) return null;
  const number = Number(value);
  return Number.isFinite(number) ? Math.trunc(number) : null;
}

export function byOrder(a: CatalogCategory, b: CatalogCategory): number {
  // Equal orders fall back to the id, so the result doesn't depend on the stored sequence.
  return a.order - b.order || (a.id < b.id ? -1 : 1);
}
