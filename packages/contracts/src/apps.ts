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
