import type { AppListItem, AppUpdateInfo } from './apps.ts';

/** What the gateway answers when the user does something with the apps of the workspace. */

export interface AppList {
  workspace: string;
  /** When the gateway started, in milliseconds since 1970: what is older comes from an earlier run. */
  startedAt: number;
  /** The one changed last first. */
  apps: AppListItem[];
}

/** What apps begin as: what its `app.json` says, and the folder that it lies in. */
export type AppTemplate = { key: string } & Record<string, unknown>;

export interface CreatedApp {
  name: string;
  appId: string;
  path: string;
  inheritedKeyId: string | null;
  marketChecked: boolean;
  warning: string | null;
}

export interface UpdateCheck {
  /** The market could be reached for none of the apps. */
  offline: boolean;
  count: number;
  apps: AppUpdateInfo[];
  market: string;
}

export type Upgrade =
  | {
      ok: true;
      fromVersion: string;
      toVersion: string;
      backupDir: string;
      manifestSha256: string | null;
      sha256: string;
      files: number;
    }
  | { ok: true; upToDate: true; fromVersion: string; toVersion: string; message: string }
  | { ok: false; offline: true; message: string }
  | { ok: false; reason: string; message: string };

export type Rollback =
  | {
      ok: true;
      restoredVersion: string | null;
      manifestSha256: string | null;
      fromVersion: string;
      backupDir: string;
      /** How many versions can be restored now. */
      backups: number;
    }
  | { ok: false; reason: 'app_not_found' | 'no_backup' | 'restore_failed'; message: string };

/** What the market has accepted for review. */
export interface Submission {
  ok: true;
  appId: string;
  version: string;
  sha256: string;
  bytes: number;
  status: string;
  statusLabel: string;
  market: string;
  note: string;
  submittedAt: string;
}
