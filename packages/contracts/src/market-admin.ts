import { call } from './call.ts';
import type { AppSummary, DeliveryFields, ReviewRecord, VersionRow, VersionStatus } from './market-apps.ts';
import type { AppCatalogFields, CatalogCategory, CatalogTag, MarketCatalog } from './market-catalog.ts';
import type { PublicDev } from './market-people.ts';

/** The developer who uploaded an app's newest version. */
export type AppOwner = Pick<PublicDev, 'id' | 'name' | 'email' | 'status'>;

/** An app in the console's list. */
export interface AdminAppRow
  extends Pick<AppSummary, 'appId' | 'name' | 'type' | 'description' | 'author' | 'versionCount' | 'updatedAt'>,
    AppCatalogFields {
  typeLabel: string;
  latestVersion: string | null;
  latestStatus: VersionStatus | null;
  latestStatusLabel: string | null;
  publishedVersion: string | null;
  publishedAt: string | null;
  /** Some version waits for its review. */
  reviewPending: boolean;
  reviewVersion: string | null;
  /** Over all versions. */
  downloads: number;
  /** `published` wins over `review`; the newest version decides between the others. */
  status: VersionStatus;
  statusLabel: string;
  /** Null for what an administrator uploaded. */
  owner: AppOwner | null;
}

export interface AdminAppDetail extends AdminAppRow {
  delivery: DeliveryFields;
  versions: (VersionRow & { manifest: unknown; envDeploy: unknown })[];
}

/** A version that waits for its review. */
export interface ReviewQueueRow {
  appId: string;
  name: string;
  type: string;
  typeLabel: string;
  version: string;
  kind: string;
  size: number;
  uploadedAt: string;
  submittedAt: string;
  ageHours: number;
  owner: Omit<AppOwner, 'status'> | null;
  reviewCount: number;
}

/** The catalogue as the console shows it, with how much stands where. */
export interface AdminCatalogView {
  categories: (CatalogCategory & { builtin: boolean; appCount: number; publishedCount: number })[];
  tags: (CatalogTag & { appCount: number })[];
  featured: FeaturedSlot[];
  announcement: MarketCatalog['announcement'];
  updatedAt: string | null;
}

export interface FeaturedSlot {
  appId: string;
  name: string;
  type: string;
  typeLabel: string;
  publishedVersion: string | null;
  available: boolean;
}

/** Something that waits for an administrator. `href` is the console's own view of it. */
export interface AdminTodo {
  kind: 'review' | 'dev_pending' | 'dev_apply' | 'user_pending';
  title: string;
  at: string;
  href: string;
  id?: string;
  devId?: string;
  appId?: string;
  version?: string;
  ageHours?: number;
}

export interface AdminOverview extends Pick<AdminCatalogView, 'featured' | 'announcement'> {
  environmentId: string;
  version: string;
  counts: Record<
    'apps' | 'publishedApps' | 'reviewVersions' | 'devs' | 'pendingDevs' | 'users' | 'pendingUsers' | 'downloads',
    number
  >;
  todos: AdminTodo[];
  recentReviews: RecentReview[];
  recentApps: (Pick<AdminAppRow, 'appId' | 'name' | 'type' | 'typeLabel' | 'publishedVersion' | 'updatedAt'> & {
    category: AppCatalogFields['category'];
  })[];
  recentAudit: MarketAuditRecord[];
}

/** A step in a version's review, with how many gates it had passed. */
export interface ReviewStep extends Pick<ReviewRecord, 'action' | 'at' | 'by' | 'comment'> {
  checksPassed: number;
  checksFailed: number;
}

export interface RecentReview extends ReviewStep {
  appId: string;
  name: string;
  version: string;
}

/** Who did what to which account, developer, app or catalogue entry. */
export interface MarketAuditRecord {
  /** ISO 8601. */
  at: string;
  /** An account's user name, or `admin`, `token`, `system`. */
  actor: string;
  /** Such as `user.approve`. */
  action: string;
  /** `<kind>:<id>`, as in `app:pump-a@1.2.0`, or a bare word. */
  target: string;
  detail?: Record<string, AuditDetail>;
}

type Plain = string | number | boolean;
export type AuditDetail = Plain | Plain[];

export const adminOverview = call<null, AdminOverview>('GET', '/market/api/v1/admin/overview');

/** The latest first. A target's beginning is enough. */
export const readAudit = call<
  { limit?: string | number; action?: string; target?: string; actor?: string },
  { count: number; rows: MarketAuditRecord[] }
>('GET', '/market/api/v1/admin/audit');
export const reviewQueue = call<null, { count: number; rows: ReviewQueueRow[] }>(
  'GET',
  '/market/api/v1/admin/review-queue',
);

/** An empty text means any. `review` as status also finds published apps with a newer version that waits. */
export type AppFilter = Partial<Record<'q' | 'type' | 'category' | 'status' | 'sort', string>>;

export const adminApps = call<AppFilter, { count: number; apps: AdminAppRow[] }>('GET', '/market/api/v1/admin/apps');
export const adminApp = call<null, { app: AdminAppDetail }>('GET', '/market/api/v1/admin/apps/:appId');

/** How the storefront shows an app. */
export interface AppPresentation {
  categoryId: string;
  tagIds: string[];
  featured: boolean;
  changelog: string;
}

export const presentApp = call<AppPresentation, { app: AdminAppDetail }>(
  'PUT',
  '/market/api/v1/admin/apps/:appId/catalog',
);

// Every change of the catalogue is answered with the catalogue as it is then.

export const adminCatalog = call<null, AdminCatalogView>('GET', '/market/api/v1/admin/catalog');
export const createCategory = call<CatalogCategory, AdminCatalogView>(
  'POST',
  '/market/api/v1/admin/catalog/categories',
);
export const updateCategory = call<Omit<CatalogCategory, 'id'>, AdminCatalogView>(
  'PUT',
  '/market/api/v1/admin/catalog/categories/:id',
);
export const deleteCategory = call<null, AdminCatalogView>('DELETE', '/market/api/v1/admin/catalog/categories/:id');
export const createTag = call<CatalogTag, AdminCatalogView>('POST', '/market/api/v1/admin/catalog/tags');
export const updateTag = call<Omit<CatalogTag, 'id'>, AdminCatalogView>('PUT', '/market/api/v1/admin/catalog/tags/:id');
export const deleteTag = call<null, AdminCatalogView>('DELETE', '/market/api/v1/admin/catalog/tags/:id');
export const featureApps = call<{ appIds: string[] }, AdminCatalogView>(
  'POST',
  '/market/api/v1/admin/catalog/featured',
);
export const announce = call<MarketCatalog['announcement'], AdminCatalogView>(
  'POST',
  '/market/api/v1/admin/catalog/announcement',
);
