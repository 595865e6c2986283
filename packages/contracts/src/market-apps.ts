import { call } from './call.ts';
import type { ManifestKind, ManifestType } from './manifest.ts';
import type { AppCatalogFields, MarketCatalog } from './market-catalog.ts';
import type { DeployResult } from './market-releases.ts';

/** `offline`: it was published and is gone, which differs from a version that never existed. */
export type VersionStatus = 'dev' | 'review' | 'published' | 'offline';

/** One version of an app, as the market keeps it beside the package. Times are ISO 8601. */
export interface VersionMeta {
  appId: string;
  version: string;
  kind: ManifestKind;
  type: ManifestType;
  entry: string | null;
  /** The package was made by a build chain outside. */
  externalBuild: boolean;
  /** Its name in the app's folder; the store writes it. */
  artifactFile: string;
  /** `webzip`: a static site; `raw`: an installer or a single page, stored as it came. Absent means `vapp`. */
  artifactFormat?: 'vapp' | 'webzip' | 'raw';
  /** With its dot; `raw` alone has one. */
  artifactExt?: string;
  /** Bytes. */
  size: number;
  sha256: string;
  uploadedAt: string;
  updatedAt?: string;
  /** Absent means `dev`. */
  status?: VersionStatus;
  statusLabel?: string;
  /** Oldest first. */
  reviews?: ReviewRecord[];
  environmentId?: string;
  signature?: 'ed25519' | 'none';
  /** Filled exactly when the version is trusted. */
  signatureB64?: string;
  trusted?: boolean;
  /** These three come with a signature that the market itself made. */
  signedBy?: 'market';
  signedAt?: string;
  signatureFingerprint?: string;
  /** The developer who uploaded it; null for an administrator. */
  ownerId?: string | null;
  uploadedBy?: 'admin' | 'dev';
  downloads?: number;
  manifest?: Record<string, unknown>;
  /** The id of the app's data key, never the key. */
  dataKeyId?: string;
  /** What the data service said of that key. */
  dataKey?: {
    keyId: string;
    kind: string | null;
    appId: string | null;
    checkedAt: string;
    scopeText: string | null;
  };
  /** How many files the package holds. */
  entries?: number;
  pipeline?: PipelineRecord;
  pipelineError?: string;
  publishedAt?: string | null;
  offlineAt?: string;
  /** Where reviewers can try it out. */
  reviewEnv?: ReviewEnvRecord;
  /** What became of its last deployment. */
  envDeploy?: Record<string, unknown>;
}

/** What happened to a version on its way to the public. */
export interface ReviewRecord {
  at: string;
  by: string;
  action: 'submit' | 'approve' | 'reject' | 'offline';
  comment: string;
  actorRole?: string;
  checks?: GateCheck[];
  acknowledgements?: { check: string; reason: string; by: string; at: string }[];
}

/** What one gate of the review found. `null`: a machine can't decide it, or it doesn't apply. */
export interface GateCheck {
  id: string;
  name: string;
  ok: boolean | null;
  detail: string;
  /** A person has to confirm it. */
  requiresAck?: boolean;
  url?: string;
  acknowledged?: boolean;
  ackReason?: string;
  ackBy?: string;
  ackAt?: string;
}

/** The state of a version's automatic checks. */
export interface PipelineRecord {
  state: 'not_configured' | 'queued' | 'trigger_failed' | 'not_applicable' | 'passed' | 'failed';
  at: string;
  detail?: string | null;
  reason?: string;
  /** These come with the runner's result; null for what it left out. */
  sha256?: string | null;
  digest?: string | null;
  scan?: unknown;
  logTail?: string;
}

export interface ReviewEnvRecord {
  version: string;
  /** When its preparation began. */
  at: string;
  ok: boolean;
  envId?: string;
  error?: string;
  detail?: string;
  /** How often whoever should have run it went away meanwhile, which says nothing about the version. */
  brokenOff?: number;
  /** Why the environment is empty: not every version is made to run in one. */
  skipped?: string;
  /** The version is decided, so that its environment has to go. */
  isOver?: true;
  /** After the decision. */
  cleanedAt?: string;
  cleanupError?: string;
}

/** A version as lists show it: without manifest, owner and key. */
export interface VersionRow {
  version: string;
  size: number;
  sha256: string;
  uploadedAt: string;
  updatedAt: string;
  publishedAt: string | null;
  status: VersionStatus;
  statusLabel: string;
  /** It can be downloaded. */
  actionable: boolean;
  kind: ManifestKind;
  trusted: boolean;
  downloads: number;
  signature: 'ed25519' | 'none';
  signatureB64: string;
  reviews: ReviewRecord[];
  pipeline: PipelineRecord | null;
  artifactFormat: 'vapp' | 'webzip' | 'raw';
}

/** An app of the market. Name, description, type, author and capabilities are those of its latest version. */
export interface AppSummary {
  appId: string;
  name: string;
  description: string;
  type: ManifestType;
  author: string;
  latestVersion: string;
  /** The highest version that is published. */
  publishedVersion: string | null;
  publishedAt: string | null;
  publishedSize: number | null;
  publishedTrusted: boolean | null;
  requestedCapabilities: unknown[];
  /** When the latest version was uploaded. */
  updatedAt: string;
  versionCount: number;
  /** Every version is. */
  trusted: boolean;
  /** Highest first. */
  versions: VersionRow[];
}

/** How a browser or client gets at an app: a web app runs where it is, any other is downloaded. */
export interface DeliveryFields {
  type: ManifestType;
  typeLabel: string;
  platform: string;
  publishedVersion: string | null;
  publishedAt: string | null;
  publishedSize: number | null;
  publishedTrusted: boolean | null;
  action: 'run' | 'download';
  runPath: string | null;
  download: { path: string; filename: string; contentType: string; label: string } | null;
}

/** What a published version is, for programs that fetch it and check what came. */
export interface DeploymentDescriptor {
  appId: string;
  version: string;
  type: string;
  entry: string | null;
  externalBuild: boolean;
  /** Of the package, as are its digest and signature. */
  size: number;
  sha256: string;
  signature: { alg: 'ed25519' | 'none'; value: string | null; signedAt: string | null };
  downloadPath: string;
  environmentId: string;
  contractsVersion: string;
}

/** What a market is, and whether it can be worked with. */
export interface MarketHealth {
  service: string;
  version: string;
  contractsVersion: string;
  environmentId: string;
  /** Whether it knows by which key packages are signed. */
  trust: string;
  writes: string;
  apps: number;
  artifacts: number;
  /** Its folder. */
  data: string;
  time: string;
}

export const marketHealth = call<null, MarketHealth>('GET', '/market/api/v1/health');

/** An app as everybody sees it. */
export type PublicApp = AppSummary & DeliveryFields & AppCatalogFields;

/** The apps that are online, with what the market's catalogue says of them. */
export interface Storefront extends Pick<MarketCatalog, 'categories' | 'tags' | 'announcement'> {
  environmentId: string;
  generatedAt: string;
  apps: PublicApp[];
  featuredAppIds: string[];
}

export const listPublicApps = call<{ q?: string }, Storefront>('GET', '/market/api/v1/apps');

/** The same of one app, with what its packages say of themselves. */
export interface PublicAppDetail extends Omit<PublicApp, 'versions'> {
  versions: (VersionRow & { manifest: Record<string, unknown> | null })[];
}

export const publicApp = call<null, PublicAppDetail>('GET', '/market/api/v1/apps/:appId');

/** One version of one app. */
export interface VersionPlace {
  appId: string;
  version: string;
}

export type ListedVersion = VersionRow & Pick<AppSummary, 'appId' | 'name'>;

export const listVersions = call<
  { appId?: string; status?: VersionStatus; kind?: ManifestKind },
  { count: number; versions: ListedVersion[] }
>('GET', '/market/api/v1/versions');

type ReviewedVersion = VersionPlace & Pick<VersionRow, 'kind' | 'status'>;

/** What was decided about versions, newest first. */
export const listReviews = call<Partial<VersionPlace>, { count: number; reviews: (ReviewRecord & ReviewedVersion)[] }>(
  'GET',
  '/market/api/v1/reviews',
);

/** Where a version stands after something was done with it. */
interface VersionStep extends VersionPlace {
  status?: VersionStatus;
  statusLabel?: string;
}

/** The body is the package itself; headers tell what comes with it. */
export const uploadVersion = call<null, VersionMeta>('PUT', '/market/api/v1/artifacts/:appId/:version');
export const submitVersion = call<VersionPlace, VersionStep>('POST', '/market/api/v1/submissions');

/** Publishes a version, or sends it back to its developer. */
export interface Review extends VersionPlace {
  decision: 'approve' | 'reject';
  comment: string;
  /** The gates look, and nothing is decided. */
  dryRun?: boolean;
  /** False leaves the app's own back end alone. */
  probe?: boolean;
  /** The gates that a person lets pass, and why. */
  ack?: Record<string, { reason: string }>;
}

export const reviewVersion = call<Review, VersionStep & { checks: GateCheck[]; deploy?: DeployResult }>(
  'POST',
  '/market/api/v1/review',
);
export const takeOffline = call<VersionPlace & { comment: string }, VersionStep>('POST', '/market/api/v1/offline');

/** How a review's environment does; `error` says why there is none. */
export interface ReviewEnvView {
  ok: boolean;
  appId: string;
  envId: string | null;
  /** What runs there, be it another version of the app that was submitted later. */
  version: string | null;
  status: string | null;
  error: string | null;
  consoleUrl: string;
  at: string | null;
  cleanedAt: string | null;
  cleanupError: string | null;
  skipped: string | null;
}

export const reviewEnv = call<null, ReviewEnvView>('GET', '/market/api/v1/apps/:appId/review-env');
export const rebuildReviewEnv = call<null, ReviewEnvView>('POST', '/market/api/v1/apps/:appId/review-env/rebuild');

/** What became of an app that was never published. */
export interface AppRemoval {
  appId: string;
  action: 'deleted';
  /** Such as `1.0.0(dev)`. */
  versions: string[];
  catalogCleared: boolean;
  listingCleared: boolean;
}

export const removeApp = call<null, AppRemoval>('DELETE', '/market/api/v1/dev/apps/:appId');
