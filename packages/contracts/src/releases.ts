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
