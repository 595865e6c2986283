import type { PublicVm } from './environments.ts';
import type { AppCatalogFields } from './market-catalog.ts';
import type { FollowReason, Listing, ListingState } from './market-releases.ts';

/** The words for the states of an app, its newest version, its deployment and its listing. */
export const STATE_LABELS = Object.freeze({
  app: Object.freeze({ draft: '草稿', active: '使用中', archived: '已归档' }),
  version: Object.freeze({
    uploaded: '已上传',
    validated: '预检通过',
    in_review: '送审中',
    approved: '已通过',
    rejected: '已驳回',
    deprecated: '已废弃',
  }),
  deploy: Object.freeze({
    not_deployed: '未部署',
    pending: '待调度',
    deploying: '发布中',
    deployed: '已部署',
    degraded: '降级',
    failed: '失败',
    rolled_back: '已回滚',
    unknown: '状态未知',
    not_applicable: '不适用（外链）',
  }),
  listing: Object.freeze({ unlisted: '未上架', listed: '已上架', suspended: '已暂停' }),
});

export type AppState = keyof (typeof STATE_LABELS)['app'];
export type VersionState = keyof (typeof STATE_LABELS)['version'];
export type DeployState = keyof (typeof STATE_LABELS)['deploy'];

/** Where an app stands, as every view of the center shows it. */
export interface FourStates {
  app: { state: AppState; label: string };
  /** Of the newest version; an app that is only a link has none. */
  version: { state: VersionState | null; label: string | null; version: string | null; hasArtifact: boolean };
  deploy: DeployBlock;
  listing: { state: ListingState; label: string; currentVersion: string | null };
  catalog: AppCatalogFields;
}

/** Where an app runs. */
export interface DeployProjection {
  state: DeployState;
  reason: string | null;
  envs: EnvRow[];
  byType: Record<'prod' | 'test' | 'staging' | 'dev' | 'unclassified', EnvRow[]>;
  /** The environment that counts as production. */
  prod: EnvRow | null;
  hasProd: boolean;
  /** The version that runs; the newest one where that runs anywhere. */
  matchedVersion: string | null;
  isLatest: boolean | null;
  /** Something runs, but not the newest version. */
  versionDrift: boolean;
}

export interface DeployBlock extends DeployProjection {
  label: string;
  /** The environments couldn't be read. */
  stale: boolean;
  asOf: string | null;
  applicable: boolean;
}

export interface EnvRow {
  envId: string;
  name: string;
  status: PublicVm['status'] | 'unknown';
  appVersion: string | null;
  port: number | null;
  hostId: string | null;
  /** Whether it runs the newest version. */
  versionMatch: 'exact' | 'other';
  state: 'deployed' | 'failed';
  envType: PublicVm['envType'];
  envTypeSource: string | null;
}

export type CompletenessCode = 'name' | 'description' | 'category' | 'tags' | 'changelog';

/** How much of what people should know of an app is there. */
export interface Completeness {
  percent: number;
  checks: { code: CompletenessCode; ok: boolean }[];
  missing: CompletenessCode[];
}

/** Whether production runs the newest version, and that is approved. */
export interface ProdGate {
  ok: boolean;
  reason: 'env_unreachable' | 'no_prod_env' | 'env_type_unclassified' | 'prod_not_deployed' | null;
  prodEnvId: string | null;
  prodVersion: string | null;
  /** An app that is only a link is never deployed. */
  notApplicable?: true;
}

export type BlockerCode =
  | 'no_version'
  | 'review_pending'
  | 'review_rejected'
  | 'not_submitted'
  | 'env_type_unclassified'
  | 'no_prod_env'
  | 'prod_not_deployed'
  | 'deploy_unknown'
  | 'listing_incomplete';

/** Something that keeps an app's newest version from being online. */
export interface Blocker {
  gate: 'intake' | 'review' | 'deploy' | 'listing';
  code: BlockerCode;
  message: string;
  /** Where it can be dealt with: a view of the center's page. */
  action: { label: string; href: string } | null;
}

export interface BlockerReport {
  ready: boolean;
  blockers: Blocker[];
  completeness: Completeness;
  isExternal: boolean;
  prodGate: ProdGate;
}

/** What people see of an app, and whether that follows production. */
export interface ListingView {
  state: ListingState;
  label: string;
  currentVersion: string | null;
  record: Listing | null;
  autoFollow: {
    enabled: boolean;
    eligible: boolean;
    targetVersion: string | null;
    reason: FollowReason;
    lastSyncAt: string | null;
  };
}

export interface OwnerRef {
  id: string | null;
  name: string;
  email: string | null;
  /** `platform`: an administrator uploaded it. */
  source: 'platform' | 'unknown' | 'dev';
}

/** What a developer should do next about an app. */
export interface NextAction {
  code: BlockerCode | 'none';
  label: string;
  href: string | null;
}

/** How fresh the facts about environments are. */
export interface EnvFreshness {
  stale: boolean;
  asOf: string;
  reason: string | null;
  envType: null;
}

/** An app in the administrators' list. */
export interface CenterAppRow {
  appId: string;
  name: string;
  type: string;
  typeLabel: string;
  description: string;
  owner: OwnerRef;
  updatedAt: string;
  versionCount: number;
  downloads: number;
  states: FourStates;
}

/** An app in its developer's list. */
export interface MyAppRow extends Pick<CenterAppRow, 'appId' | 'name' | 'type' | 'typeLabel' | 'updatedAt' | 'states'> {
  blockers: Blocker[];
  nextAction: NextAction;
}

export interface MyAppsView {
  dev: { id: string; name: string; email: string };
  quota: { used: number; total: number };
  env: EnvFreshness;
  groups: Record<'todo' | 'doing' | 'listed', MyAppRow[]>;
  count: number;
}
