import { call } from './call.ts';
import type { Alert } from './environment-alerts.ts';
import type { EnvRelease } from './environment-releases.ts';
import type { EnvOverview, EnvType, HostView, PublicSnapshot, PublicVm } from './environments.ts';
import type { RecentReview, ReviewStep } from './market-admin.ts';
import type { GateCheck, ReviewRecord, VersionStatus } from './market-apps.ts';
import type { AppCatalogFields, CatalogTag } from './market-catalog.ts';
import type {
  AppState,
  Blocker,
  BlockerReport,
  CenterAppRow,
  Completeness,
  DeployBlock,
  EnvFreshness,
  FourStates,
  ListingView,
  MyAppsView,
  NextAction,
  ProdGate,
  VersionState,
} from './market-center.ts';

// What the center's views answer with. Every reply also says when the market began to look.

export type Viewed<View> = View & { asOf: string };

export interface CenterSession {
  role: 'admin' | 'reviewer' | 'dev';
  actor: string;
  environmentId: string;
}

export interface CenterTodo {
  kind: 'review' | 'dev_pending' | 'dev_apply';
  title: string;
  at: string;
  href: string;
  appId?: string;
  version?: string;
  ageHours?: number;
}

export interface CenterOverview {
  counts: Record<
    'apps' | 'publishedApps' | 'reviewVersions' | 'devs' | 'pendingDevs' | 'pendingUsers' | 'downloads',
    number
  >;
  /** The versions that have waited longest come first; not all that wait are among them. */
  todos: CenterTodo[];
  recentReviews: RecentReview[];
  env: EnvFreshness & {
    quota: EnvOverview['quota'] | null;
    usage: EnvOverview['usage'] | null;
    running: number;
    total: number;
    hostsOnline: number;
    hostsTotal: number;
    openAlerts: number;
  };
}

export interface CenterApps {
  count: number;
  env: EnvFreshness;
  filters: Record<'q' | 'type' | 'version' | 'listing', string>;
  apps: CenterAppRow[];
}

export interface CenterVersion {
  version: string;
  state: VersionState;
  legacyStatus: VersionStatus;
  size: number | null;
  sha256: string | null;
  uploadedAt: string;
  downloads: number;
  reviewCount: number;
}

/** What administrators and the developer of an app are both shown of it. */
interface AppInWhole {
  app: Pick<CenterAppRow, 'appId' | 'name' | 'type' | 'typeLabel' | 'description' | 'owner'> & {
    categoryName: string;
    tagNames: string[];
  };
  states: FourStates;
  listing: Omit<ListingView, 'record'> & {
    visibility: string;
    completeness: Completeness;
    gateState: 'ok' | 'blocked';
    gateReason: string | null;
    prodGate: ProdGate;
    category: AppCatalogFields['category'];
    tags: CatalogTag[];
    changelog: string;
  };
  deploy: DeployBlock;
  blockers: Blocker[];
  audit: { at: string; actor: string; action: string; target: string }[];
}

export interface CenterApp extends AppInWhole {
  app: AppInWhole['app'] & { state: AppState };
  listing: AppInWhole['listing'] & { featured: boolean };
  versions: CenterVersion[];
  review: { pending: boolean; latest: ReviewStep | null; gates: GateCheck[] };
}

export interface MyApp extends AppInWhole {
  /** `changelog`: what was said when it was submitted. */
  versions: (CenterVersion & { changelog: string })[];
  review: {
    pending: boolean;
    latest: (ReviewStep & { version: string }) | null;
    gates: GateCheck[];
    /** The newest version can be sent to its review. */
    canSubmit: boolean;
  };
  nextAction: NextAction;
}

/** One version on its way through the review. */
export interface ReviewDetail {
  appId: string;
  name: string;
  version: string;
  submittedAt: string | null;
  submittedBy: string | null;
  size: number | null;
  trusted: boolean;
  gates: GateCheck[];
  history: ReviewRecord[];
  stageNote: string;
}

/** All environments, or that they can't be read: none at all would be a fact. */
export type CenterEnvs =
  | { ok: false; error: string; message: string }
  | {
      ok?: true;
      /** Some part is missing. */
      stale: boolean;
      quota: EnvOverview['quota'] | null;
      usage: EnvOverview['usage'] | null;
      vms: EnvOverview['vms'];
      hosts: HostView[];
      /** Newest first. */
      alerts: Alert[];
      unclassified: number;
    };

export interface CenterEnv {
  stale: boolean;
  env: Pick<PublicVm, 'name' | 'status' | 'cpu' | 'memMB' | 'diskGB' | 'hostId' | 'port' | 'appId' | 'appVersion'> & {
    envId: string;
    envType: EnvType | null;
    envTypeSource: string | null;
  };
  /** Newest first. */
  releases: EnvRelease[];
  snapshots: PublicSnapshot[];
  alerts: Alert[];
}

export const centerSession = call<null, Viewed<CenterSession>>('GET', '/market/api/v1/center/session');
export const centerOverview = call<null, Viewed<CenterOverview>>('GET', '/market/api/v1/center/overview');

/** An empty text means any. */
export const centerApps = call<Partial<CenterApps['filters']>, Viewed<CenterApps>>('GET', '/market/api/v1/center/apps');
export const centerApp = call<null, Viewed<CenterApp>>('GET', '/market/api/v1/center/apps/:appId/aggregate');
export const centerBlockers = call<null, Viewed<BlockerReport>>('GET', '/market/api/v1/center/apps/:appId/blockers');
export const reviewDetail = call<null, Viewed<ReviewDetail>>('GET', '/market/api/v1/center/reviews/:appId/:version');
export const centerEnvs = call<null, Viewed<CenterEnvs>>('GET', '/market/api/v1/center/envs');
export const centerEnv = call<null, Viewed<CenterEnv>>('GET', '/market/api/v1/center/envs/:envId');

/** The same for the developer of the apps. */
export const myApps = call<null, Viewed<MyAppsView>>('GET', '/market/api/v1/center/my-apps');
export const myApp = call<null, Viewed<MyApp>>('GET', '/market/api/v1/center/my-apps/:appId');
