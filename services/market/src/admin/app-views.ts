/*
 * Builds what the console shows of an app, as a row in a list or as a full detail page, out of the
 * stored summaries. A caller gets one context from adminCtx and hands it to adminAppRow for each
 * app, so the catalogue and the developers are shared while the owner is looked up app by app.
 * adminAppDetail starts from the same row and adds the delivery and the metadata of each version.
 * The helpers for labels, owners and downloads serve the other admin views too.
 */
import type { AdminAppDetail, AdminAppRow, AppOwner } from '#contracts/market-admin';
import type { AppSummary, VersionStatus } from '#contracts/market-apps';
import type { MarketCatalog } from '#contracts/market-catalog';
import type { PublicDev } from '#contracts/market-people';
import type { Delivery } from '../apps/delivery/delivery.ts';
import { devIndex, ownerIdOf } from '../apps/owners.ts';
import { typeInfo } from '../apps/types.ts';
import { readCatalog, resolveAppCatalog } from '../catalog.ts';
import { readMeta } from '../store.ts';

/** The console's words; elsewhere a version that waits is called 送审中. */
const ADMIN_STATUS_LABEL: Readonly<Record<VersionStatus, string>> = {
  published: '已上架',
  review: '待审核',
  dev: '开发版',
  offline: '已下架',
};

/** What views of apps look up, read once for a whole request. */
interface AdminContext {
  catalog: MarketCatalog;
  /** By developer id. */
  developers: Map<string, PublicDev>;
}

export async function adminCtx(dataRoot: string): Promise<AdminContext> {
  return { catalog: readCatalog(dataRoot), developers: await devIndex(dataRoot) };
}

export function typeLabelOf(type: string): string {
  return typeInfo(type).label;
}

/** What an app is to the console: one published version is enough, whatever came after it. */
function appStatusOf({ versions }: Pick<AppSummary, 'versions'>): VersionStatus {
  const has = (wanted: VersionStatus) => versions.some(({ status }) => status === wanted);
  if (has('published')) return 'published';
  if (has('review')) return 'review';
  // What is left has neither a published nor a waiting version, so the first one decides: offline
  // before dev gives 'offline', dev before offline gives 'dev'. An app without versions is 'dev'
  // as well.
  return versions[0]?.status === 'offline' ? 'offline' : 'dev';
}

/** Null for what an administrator uploaded. */
export function ownerNamed(id: string | null | undefined, developers: Map<string, PublicDev>): AppOwner | null {
  // An id that isn't in the map gives null too, so a developer who has been removed looks the same
  // as none.
  const dev = developers.get(id ?? '');
  return dev ? { id: dev.id, name: dev.name || dev.email, email: dev.email, status: dev.status } : null;
}

export async function adminAppRow(
  dataRoot: string,
  app: AppSummary,
  { catalog, developers }: AdminContext,
): Promise<AdminAppRow> {
  const { versions } = app;
  // Relies on the newest version standing first. With an empty list this is undefined, and the
  // three latest fields become null.
  const [latest] = versions;
  const waiting = versions.find(({ status }) => status === 'review');
  const status = appStatusOf(app);
  return {
    appId: app.appId,
    name: app.name,
    type: app.type,
    description: app.description,
    author: app.author,
    typeLabel: typeLabelOf(app.type),
    latestVersion: latest?.version ?? null,
    latestStatus: latest?.status ?? null,
    latestStatusLabel: latest ? ADMIN_STATUS_LABEL[latest.status] : null,
    publishedVersion: app.publishedVersion,
    publishedAt: versions.find(({ version }) => version === app.publishedVersion)?.publishedAt ?? null,
    reviewPending: Boolean(waiting),
    reviewVersion: waiting?.version ?? null,
    versionCount: app.versionCount,
    updatedAt: app.updatedAt,
    downloads: downloadsOf(app),
    status,
    statusLabel: ADMIN_STATUS_LABEL[status],
    owner: ownerNamed(await ownerIdOf(dataRoot, app), developers),
    ...resolveAppCatalog(app, catalog),
  };
}

export async function adminAppDetail(
  dataRoot: string,
  app: AppSummary,
  context: AdminContext,
  { deliveryFor }: Delivery,
): Promise<AdminAppDetail> {
  // The metadata reads start here and are gathered at the end, in the order of app.versions. A
  // version without metadata stays in the list, with null for both fields.
  const versions = app.versions.map(async (row) => {
    const { manifest, envDeploy } = (await readMeta(dataRoot, app.appId, row.version)) ?? {};
    return { ...row, manifest: manifest ?? null, envDeploy: envDeploy ?? null };
  });
  return {
    ...(await adminAppRow(dataRoot, app, context)),
    delivery: await deliveryFor(app),
    versions: await Promise.all(versions),
  };
}

export function downloadsOf({ versions }: AppSummary): number {
  // Number(undefined) is NaN, which would spoil the whole sum, so such a count adds 0: 3,
  // undefined and '4' make 7.
  return versions.reduce((sum, { downloads }) => sum + (Number(downloads) || 0), 0);
}
