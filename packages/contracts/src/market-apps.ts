import type { ManifestKind, ManifestType } from './manifest.ts';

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
  /** Why the environment is empty: not every version is made to run in one. */
  skipped?: string;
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
