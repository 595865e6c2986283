/*
 * Sorts asset rows into one group for each system and puts groups and rows in a fixed order for
 * the tab. The key order of ASSET_STATUS serves as the rank of a status, both for sorting rows and
 * for the summary text.
 */
import { systemNameOf } from '../names.ts';
import type { AssetRow, AssetStatus } from '../records.ts';
import { ASSET_STATUS, rowTitle } from './rows.ts';

export interface AssetGroup {
  /** `*` for what concerns every system. */
  code: string;
  name: string;
  rows: AssetRow[];
  /**
   * Each status has an entry, 0 included, so compareGroups can subtract without a check.
   */
  counts: Record<AssetStatus, number>;
}

/** In the order in which they matter. */
const STATES = Object.keys(ASSET_STATUS) as AssetStatus[];
const byName = new Intl.Collator('zh-CN').compare;

/** The order doesn't depend on which answer came first, so no card moves at a refresh. */
export function assetGroups(rows: readonly AssetRow[]): AssetGroup[] {
  // A blank system, or one of spaces, joins the `*` group.
  const groups = Map.groupBy(rows, ({ system }) => system.trim() || '*');
  return [...groups]
    .map(([code, own]) => ({
      code,
      name: systemNameOf(code),
      rows: own.toSorted(compareAssetRows),
      counts: Object.fromEntries(STATES.map((state) => [state, own.filter(({ status }) => status === state).length])),
    }))
    .map((group) => group as AssetGroup)
    .sort(compareGroups);
}

/**
 * Status goes first, then title, then id, which settles rows that look alike.
 */
export function compareAssetRows(a: AssetRow, b: AssetRow): number {
  return (
    STATES.indexOf(a.status) - STATES.indexOf(b.status) || byName(rowTitle(a), rowTitle(b)) || a.id.localeCompare(b.id)
  );
}

/**
 * The `*` group goes last however much it holds; the others follow by active rows, then by size,
 * then by name.
 */
function compareGroups(a: AssetGroup, b: AssetGroup): number {
  return (
    Number(a.code === '*') - Number(b.code === '*') ||
    b.counts.active - a.counts.active ||
    b.rows.length - a.rows.length ||
    byName(a.name, b.name)
  );
}

export function groupStatusText({ counts }: Pick<AssetGroup, 'counts'>): string {
  return STATES.filter((state) => counts[state])
    .map((state) => `${ASSET_STATUS[state].text} ${counts[state]}`)
    .join(' · ');
}
