import { call } from './call.ts';

/** How far a build of the client has come. */
export type ReleaseStatus = 'dev' | 'review' | 'published' | 'offline';

export interface ReleaseChange {
  /** Such as `feat` or `fix`; may be empty. */
  type: string;
  text: string;
}

/** What a reviewer has to pass before a build is published. */
export interface ReviewGate {
  id: string;
  title: string;
  desc: string;
}

export interface ReleaseReview {
  submittedAt: string | null;
  submittedBy: string | null;
  /** What the reviewer said of each gate, by its id. */
  gates: Record<string, unknown>;
  decision: 'approved' | 'rejected' | null;
  reviewer: string | null;
  comment: string | null;
  reviewedAt: string | null;
}

/** One version of the client's installer, as the release service keeps it. Times are ISO texts in UTC. */
export interface ClientRelease {
  schema: 1;
  /** Names the record: `1.2.0-dev.3`, under review `1.2.0-rc.1`, published `1.2.0`. */
  version: string;
  /** The line that it belongs to, such as `1.2.0`. */
  base: string;
  platform: string;
  status: ReleaseStatus;
  /** `local`: the service has the bytes. `r2`: they lie in the object storage alone. */
  storage: 'local' | 'r2';
  file: string;
  /** What the file was called where it came from. */
  originalName: string;
  size: number;
  sha256: string;
  signature: 'ed25519' | 'none';
  signatureB64: string;
  signedBy: string;
  trusted: boolean;
  build: Record<string, unknown>;
  notes: string;
  changelog: ReleaseChange[];
  requirements: Record<string, unknown>;
  mandatory: boolean;
  /** Older clients than this one are made to update. */
  minFrom: string;
  review: ReleaseReview;
  createdAt: string;
  updatedAt: string;
  publishedAt: string | null;
  offlineAt: string | null;
  offlineReason: string | null;
  downloads: number;
  history: ({ at: string; action: string } & Record<string, unknown>)[];
  /** The build whose installer has taken the place of this one's in the object storage. */
  overwrittenBy?: string;
  /** Only in the archive. */
  supersededAt?: string;
  supersededReason?: string;
}

/** What operators see of a release. */
export type ReleaseAdminView = ClientRelease & { gates: readonly ReviewGate[] };

/** What everybody may see of a published release. */
export interface ReleasePublicView
  extends Pick<
    ClientRelease,
    | 'version'
    | 'base'
    | 'platform'
    | 'status'
    | 'file'
    | 'storage'
    | 'size'
    | 'sha256'
    | 'signature'
    | 'signatureB64'
    | 'signedBy'
    | 'build'
    | 'notes'
    | 'changelog'
    | 'requirements'
    | 'mandatory'
    | 'minFrom'
    | 'publishedAt'
    | 'downloads'
  > {
  /** Where the installer lies below a download address. */
  downloadKey: string;
}

/** The answer to a client that asks for updates. */
export interface UpdateCheck {
  updateAvailable: boolean;
  current: string;
  latest: ReleasePublicView | null;
}

/** What goes with an installer. An upload carries it in a header, as base64 of the JSON text. */
export interface ReleaseMeta {
  actor?: string;
  signedBy?: string;
  notes?: string;
  changelog?: ReleaseChange[] | string;
  build?: Record<string, unknown>;
  requirements?: Record<string, unknown>;
  mandatory?: boolean;
  minFrom?: string;
}

/** One step of somebody's, as the release service remembers it. */
export interface ReleaseAuditEntry extends Record<string, unknown> {
  ts: string;
  action: string;
  version: string | null;
}

/** How the release service is, and what it offers. */
export interface ReleaseServiceHealth {
  ok: boolean;
  service: string;
  version: string;
  environmentId: string;
  /** Whether it takes builds: with a key, without one, or not at all. */
  trust: string;
  writes: string;
  artifactStore: string;
  /** The version that clients are offered. */
  current: string | null;
  counts: Record<string, number>;
  time: string;
}

interface Signed {
  /** Who does it, for the audit trail. */
  actor?: string;
}

interface Withdrawal extends Signed {
  reason: string;
}

export interface Review {
  decision: 'approve' | 'reject';
  reviewer: string;
  comment?: string;
  /** What the reviewer says of each gate, by its id. */
  gates: Record<string, unknown>;
}

interface StepDone {
  ok: boolean;
  release: ReleaseAdminView;
}

/** The reply to each of these is the record itself. `platform` is `win-x64` when none is named. */
export const releaseServiceHealth = call<null, ReleaseServiceHealth>('GET', '/release/api/v1/health');
export const checkForUpdate = call<{ platform?: string; current?: string }, UpdateCheck>(
  'GET',
  '/release/api/v1/check',
);
export const publishedReleases = call<
  null,
  { environmentId: string; generatedAt: string; releases: ReleasePublicView[] }
>('GET', '/release/api/v1/releases');
export const publishedRelease = call<null, ReleasePublicView>('GET', '/release/api/v1/releases/:version');
export const latestRelease = call<{ platform?: string }, ReleasePublicView>('GET', '/release/api/v1/latest');

export const signIn = call<{ username: string; password: string }, { ok: boolean; user: string; expiresIn: number }>(
  'POST',
  '/release/api/v1/auth/login',
);
export const signOut = call<null, { ok: boolean }>('POST', '/release/api/v1/auth/logout');

/** `role` only where the market has signed in whoever asks: nobody can log out here then. */
export const whoAmI = call<null, { ok: boolean; user: string | null; role?: string }>('GET', '/release/api/v1/auth/me');

export const listReleases = call<
  { status?: ReleaseStatus },
  { environmentId: string; releases: ReleaseAdminView[]; gates: readonly ReviewGate[] }
>('GET', '/release/api/v1/admin/releases');
export const showRelease = call<null, ReleaseAdminView>('GET', '/release/api/v1/admin/releases/:version');
export const releaseAudit = call<{ limit?: number }, { items: ReleaseAuditEntry[] }>(
  'GET',
  '/release/api/v1/admin/audit',
);

/** The body is the installer; what goes with it stands in headers. */
export const uploadBuild = call<null, StepDone>('PUT', '/release/api/v1/admin/releases/:version');

/** A build whose installer lies in the object storage. */
export const registerBuild = call<
  ReleaseMeta & {
    platform?: string;
    file: string;
    originalName?: string;
    size: number;
    sha256: string;
    signature?: string;
  },
  StepDone
>('POST', '/release/api/v1/admin/releases/:version/register');
export const submitRelease = call<Signed, StepDone>('POST', '/release/api/v1/admin/releases/:version/submit');

export const reviewRelease = call<Review, StepDone>('POST', '/release/api/v1/admin/releases/:version/review');
export const takeReleaseOffline = call<Withdrawal, StepDone & { current: string | null }>(
  'POST',
  '/release/api/v1/admin/releases/:version/offline',
);
export const republishRelease = call<Signed & { reviewer?: string }, StepDone>(
  'POST',
  '/release/api/v1/admin/releases/:version/republish',
);

/** Puts a release into the archive, so that its version can be uploaded again. */
export const supersedeRelease = call<
  Withdrawal,
  { ok: boolean; superseded: string; archivedAt: string; current: string | null }
>('POST', '/release/api/v1/admin/releases/:version/supersede');
export const removeBuild = call<Signed, { ok: boolean; version: string }>(
  'DELETE',
  '/release/api/v1/admin/releases/:version',
);
