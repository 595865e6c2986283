import type { MarketAuditRecord } from '#contracts/market-admin';
import type { AppSummary, VersionRow } from '#contracts/market-apps';
import type { MarketCatalog } from '#contracts/market-catalog';
import { type OwnerRef, STATE_LABELS } from '#contracts/market-center';
import type { PublicDev } from '#contracts/market-people';
import { typeLabelOf } from '../admin/app-views.ts';
import { devIndex } from '../apps/owners.ts';
import { isExternal } from '../apps/types.ts';
import { MAX_READ_LINES, readAudit } from '../audit.ts';
import { readCatalog } from '../catalog.ts';
import { versionStateOf } from '../listings.ts';
import { listApps } from '../store.ts';

/** What a view looks up, read once for a whole request. */
interface CenterContext {
  apps: AppSummary[];
  catalog: MarketCatalog;
  /** By developer id. */
  developers: Map<string, PublicDev>;
}

export async function centerContext(dataRoot: string): Promise<CenterContext> {
  const [apps, developers] = await Promise.all([listApps(dataRoot), developerIndex(dataRoot)]);
  return { apps, catalog: readCatalog(dataRoot), developers };
}

/** Views have more to show than names, so they do without where developers can't be read. */
export function developerIndex(dataRoot: string): Promise<Map<string, PublicDev>> {
  return devIndex(dataRoot).catch(() => new Map());
}

/** What was done to an app and its versions, the newest first. */
export async function appAudit(dataRoot: string, appId: string, most: number): Promise<MarketAuditRecord[]> {
  const target = `app:${appId}`;
  const found = await readAudit(dataRoot, { target, limit: MAX_READ_LINES });
  return found.filter((record) => record.target === target || record.target.startsWith(`${target}@`)).slice(0, most);
}

/** An owner in words: no view shows a bare id as a name. */
export function ownerOfId(id: string | null, developers: Map<string, PublicDev>): OwnerRef {
  if (!id) return { id: null, name: '平台代传', email: null, source: 'platform' };
  const dev = developers.get(id);
  if (!dev) return { id, name: '未知开发者', email: null, source: 'unknown' };
  return { id, name: dev.name || dev.email || id, email: dev.email || null, source: 'dev' };
}

/** What every view says of an app first. */
export function headOf(app: AppSummary) {
  const { appId, name, type, updatedAt } = app;
  return { appId, name, type, typeLabel: isExternal(app) ? '外链应用' : typeLabelOf(type), updatedAt };
}

export function versionHead(row: VersionRow) {
  const state = versionStateOf(row)!;
  return {
    version: row.version,
    state,
    stateLabel: STATE_LABELS.version[state],
    legacyStatus: row.status,
    size: row.size ?? null,
    sha256: row.sha256 || null,
    uploadedAt: row.uploadedAt,
    updatedAt: row.updatedAt,
    downloads: row.downloads,
    reviewCount: row.reviews.length,
  };
}
