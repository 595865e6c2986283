/*
 * Builds the console's list of apps: every app becomes a row first, and only then are rows
 * filtered and sorted, because the search also covers the owner and the derived status. The
 * context is loaded once and shared by all rows.
 */
import { newestFirst, textOf } from '#common';
import type { AdminAppRow, AppFilter } from '#contracts/market-admin';
import { listApps } from '../store.ts';
import { adminAppRow, adminCtx } from './app-views.ts';

export async function adminApps(dataRoot: string, filter: AppFilter): Promise<AdminAppRow[]> {
  const context = await adminCtx(dataRoot);
  const apps = await listApps(dataRoot);
  const rows = await Promise.all(apps.map((app) => adminAppRow(dataRoot, app, context)));
  // An empty search keeps every row, since any text includes the empty one.
  const q = textOf(filter.q).toLowerCase();
  // Empty filters are skipped. `review` looks at `reviewPending`, as an app with a version under
  // review may have the status `published`.
  const [type, category, status] = [filter.type, filter.category, filter.status].map(textOf);
  return rows
    .filter(
      (row) =>
        wordsOf(row).includes(q) &&
        (!type || row.type === type) &&
        (!category || row.category.id === category) &&
        (!status || (status === 'review' ? row.reviewPending : row.status === status)),
    )
    .sort(ORDERS.get(textOf(filter.sort)) ?? byUpdate);
}

function wordsOf({ appId, name, description, owner }: AdminAppRow): string {
  return [appId, name, description, owner?.email ?? '', owner?.name ?? ''].join(' ').toLowerCase();
}

const byName = (a: AdminAppRow, b: AdminAppRow) => a.name.localeCompare(b.name, 'zh-CN');
const byUpdate = newestFirst<AdminAppRow>(({ updatedAt }) => updatedAt);

/**
 * A Map finds only its own keys, so a sort named `__proto__` falls back to the latest update.
 * Equal downloads are ordered by name.
 */
const ORDERS = new Map([
  ['name', byName],
  ['downloads', (a: AdminAppRow, b: AdminAppRow) => b.downloads - a.downloads || byName(a, b)],
]);
