/**
 * `app.json` of an app in the workspace, as the agent, a template or an upgrade wrote it: whoever reads a field checks
 * it. With a meaning: `appId` (older: `id`), `name`, `version`, `type`, `entry`, `backend` {`entry`, `healthUrl`},
 * `description`, `author`, `category`, `capabilities` (`device_list`) or `requestedCapabilities` (`device.list`),
 * `devices`, `dataKeyId` (never a key), `dataScopes`, `requestedScopes`, `externalBuild`, `updatedAt`.
 */
export type AppManifest = Record<string, unknown>;

/** When which revision became which version. */
export interface AdoptedVersion {
  version: string;
  rev: number | null;
  at: string | null;
}

/** `adopted.json`: under which identity and version the user keeps an app. The first adoption fixes the `appId`. */
export interface Adoption extends AdoptedVersion {
  appId: string;
  name: string;
  category: string | null;
  description: string | null;
  audience: string;
  by: 'local';
  /** Every adoption so far, the present one last. */
  history: AdoptedVersion[];
  /** The last submission that the market accepted. */
  market?: { version: string; sha256: string; status: string; submittedAt: string; marketBase: string };
}

/** One frozen state of an app's files. */
export interface Revision {
  rev: number;
  at: string | null;
  sha256: string;
  files: number;
  bytes: number;
  summary: string;
  /** Whatever its maker named as the state that it began from. */
  base: unknown;
  /** Adopted, and therefore never deleted. */
  frozen: boolean;
}

export interface RevisionIndex {
  appId: string;
  /** 0 when there is none. */
  latest: number;
  /** Oldest first. */
  revisions: Revision[];
}

/** One line of the app list. */
export interface AppListItem {
  /** The folder's name, by which every route knows the app. */
  name: string;
  /** By which the market and the data service know it. An adoption may have fixed another one than the manifest names. */
  appId: string;
  manifest: AppManifest | null;
  hasManifest: boolean;
  dataKeyId: string | null;
  dataKeySource: 'app' | 'system' | null;
  entry: string | null;
  files: number;
  sizeKB: number;
  type: string;
  /** Milliseconds since 1970; 0 when it can't be told. */
  updatedAt: number;
  adopted: { version: string | null; rev: number | null; at: string | null } | null;
  latestRev: number;
  revisions: number;
}

export type AppState = 'draft' | 'adopted' | 'submitted' | 'published' | 'offline' | 'returned' | 'unknown';

/** A version as the market lists it to its developer. */
export interface MarketVersion {
  version: string;
  status: string;
  statusLabel: string;
  uploadedAt: string | null;
  /** The last three. */
  reviews: Record<string, unknown>[];
}

/** How far an app has come on its way to the market. */
export interface AppStatusView {
  appId: string;
  name: string;
  local: { adopted: { version: string | null; rev: number | null; at: string | null } | null; latestRev: number };
  market: {
    /** A developer session is held and the market accepts it. */
    loggedIn: boolean;
    online: boolean;
    /** The market lists the app among the developer's own. */
    found: boolean;
    versions: MarketVersion[];
  };
  state: AppState;
}

/** The developer session as pages may see it. */
export interface DevSessionView {
  loggedIn: boolean;
  dev: Record<string, unknown> | null;
  /** Empty while no market is set up. */
  marketBase: string;
  expiresAt: string | null;
  /** It came with the client's sign-in. */
  auto: boolean;
  /** Why there is none, although the client tried. */
  reason?: string;
  message?: string;
  userLoggedIn?: boolean;
}

/** One app in the check for newer versions. */
export type AppUpdateInfo = { name: string; appId: string; localVersion: string } & (
  | { offline: true; message: string }
  | {
      offline: false;
      latestVersion: string | null;
      updateAvailable: boolean;
      size: number | null;
      sha256: string | null;
      status: string | null;
    }
);

/** `_backup.json` in the copy of an app's folder. */
export interface AppBackupMeta {
  name: string;
  version: string;
  at: string;
  reason: 'before-upgrade' | 'before-rollback';
  manifestSha256: string | null;
}

export interface AppBackup {
  version: string;
  dir: string;
  meta: AppBackupMeta | null;
}
