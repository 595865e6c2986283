/*
 * Scores an app's listing by five yes-or-no checks on its summary and its catalog fields. The
 * percentage feeds decideAutoFollow, which wants the full 100 before a new version goes online, so
 * one more check here can hold apps back.
 */
import type { AppSummary } from '#contracts/market-apps';
import type { AppCatalogFields, MarketCatalog } from '#contracts/market-catalog';
import type { Completeness } from '#contracts/market-center';
import { resolveAppCatalog } from '../../catalog.ts';

/** How much of what people should know of an app is there. */
export function completenessOf(
  { name, description }: Pick<AppSummary, 'name' | 'description'>,
  { category, tags, changelog }: AppCatalogFields,
): Completeness {
  const checks: Completeness['checks'] = [
    { code: 'name', ok: Boolean(name) },
    { code: 'description', ok: description.trim() !== '' },
    { code: 'category', ok: Boolean(category.id) },
    { code: 'tags', ok: tags.length > 0 },
    { code: 'changelog', ok: changelog.trim() !== '' },
  ];
  const missing = checks.filter(({ ok }) => !ok).map(({ code }) => code);
  // Checks weigh the same: one missing of five gives 80. Rounding also removes floating-point
  // residue, as 1 - 4/5 falls just short of 0.2.
  return { percent: Math.round((1 - missing.length / checks.length) * 100), checks, missing };
}

/** The same as a percentage. */
export function listingCompleteness(app: AppSummary, catalog: MarketCatalog): number {
  return completenessOf(app, resolveAppCatalog(app, catalog)).percent;
}
