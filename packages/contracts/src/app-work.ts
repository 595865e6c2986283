import type {
  Adoption,
  AppListItem,
  AppManifest,
  AppStatusView,
  AppUpdateInfo,
  DevSessionView,
  Revision,
  RevisionIndex,
} from './apps.ts';
import { call } from './call.ts';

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

/** What the user says of an app that they take on. */
export interface AdoptionForm {
  version: string;
  appId: string;
  name: string;
  category: string;
  description: string;
  /** `self`, `team` or `all`. */
  audience: string;
}

export interface AdoptedApp extends Pick<Adoption, 'appId' | 'name' | 'version' | 'rev' | 'at'> {
  status: 'adopted';
}

export type CreatedRevision = Omit<Revision, 'frozen' | 'base'> & { unchanged?: true };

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

/** A package in the workspace, ready for the market. */
export interface AppPackage {
  appId: string;
  version: string;
  file: string;
  sha256: string;
  bytes: number;
  manifest: AppManifest;
}

/** Somebody's session at the market, signed in with a password of their own. */
export type PublisherSession = Pick<DevSessionView, 'dev' | 'marketBase' | 'expiresAt'> & { ok: true };

/** What the market no longer keeps. */
export interface MarketDeletion {
  ok: true;
  appId: string;
  versions: unknown[];
  market: string;
}

/** The apps of the workspace, by the names of their folders. */
export const listApps = call<null, AppList>('GET', '/apps');

export const appTemplates = call<null, { templates: AppTemplate[] }>('GET', '/apps/templates');

/** An identity that is taken is refused with 409, and perhaps with another one as `suggestion`. */
export const createApp = call<{ template: string; name: string }, CreatedApp>('POST', '/apps/from-template');

/** Changes the name that people see. */
export const renameApp = call<{ name: string }, { name: string; displayName: string }>('POST', '/apps/:name/rename');

/** Deletes an app. One that was adopted goes only by force. */
export const deleteApp = call<{ force?: 1 }, { deleted: string }>('DELETE', '/apps/:name');

/** The first look at an app without revisions makes one. */
export const appRevisions = call<null, RevisionIndex & { name: string }>('GET', '/apps/:name/revisions');

/** Freezes the app as it stands. */
export const reviseApp = call<{ summary: string; base?: unknown }, CreatedRevision>('POST', '/apps/:name/revisions');

/** Under which identity and version the user keeps an app. */
export const appAdoption = call<null, { adopted: Partial<Adoption> | null }>('GET', '/apps/:name/adopt');

/** Makes the newest revision a version of the user's app. */
export const adoptApp = call<AdoptionForm, AdoptedApp>('POST', '/apps/:name/adopt');

/** How far an app has come on its way to the market. */
export const appStatus = call<null, AppStatusView>('GET', '/apps/:name/status');

/** Of which apps the market has another version than this client. */
export const appUpdates = call<{ appId?: string; name?: string }, UpdateCheck>('GET', '/apps/updates');

/** Installs the newest version that the market has. */
export const upgradeApp = call<{ appId?: string }, Upgrade>('POST', '/apps/:name/upgrade');

/** Returns to the version before, or to the one that is named. */
export const rollBackApp = call<{ version?: string }, Rollback>('POST', '/apps/:name/rollback');

/** Builds the package of an app as it stands. */
export const packApp = call<{ appId?: string; version?: string }, AppPackage>('POST', '/apps/:name/pack');

/** The session in which apps are published. The gateway makes one from the client's own sign-in. */
export const publishSession = call<null, DevSessionView>('GET', '/apps/market/session');

/** Publishes as somebody else from now on. */
export const signInPublisher = call<{ email: string; password: string }, PublisherSession>(
  'POST',
  '/apps/market/login',
);

/** Packs the adopted version, uploads it and asks for its review. */
export const submitApp = call<{ note: string }, Submission>('POST', '/apps/:name/submit');

/** Removes what the market keeps of an app that was never published. */
export const deleteMarketRecord = call<null, MarketDeletion>('DELETE', '/apps/:name/market-record');
