import type { AppGrantSummary, AppKeyRequest, AppKeySummary, AppKeyWarning } from '#contracts/app-keys';
import type { AppListItem, MarketVersion } from '#contracts/apps';
import type { PublicVm } from '#contracts/environments';
import type { Tone } from '#kit';
import type { ClientAccount } from '../publish/session.ts';
import type { AppStatus } from '../state.ts';

/** Something that is asked for once and shown in several places. `error` says why there is nothing. */
export interface Load<T> {
  loading: boolean;
  error: string;
  data?: T;
}

/** A version as the market lists it, or as the client remembers it. */
export type Version = Pick<MarketVersion, 'version' | 'status' | 'statusLabel' | 'uploadedAt'> & {
  appId?: string;
  updatedAt?: string;
  size?: number;
  reviews?: unknown;
};

export interface VersionList {
  /** The newest first. */
  rows: Version[];
  warning: string;
  /** Which of them people see, and which they may try out. */
  online: string | null;
  trial: string | null;
}

/** How the app stands with its data key, as the gateway says it or the market. */
export interface KeyData {
  status: string;
  key: Pick<AppKeySummary, 'keyId' | 'source' | 'expiresAt' | 'dataScopes'> | null;
  grant: Pick<AppGrantSummary, 'dataScopes' | 'expiresAt'> | null;
  request: AppKeyRequest | null;
  warnings: AppKeyWarning[];
  /** Tells keys apart on the screen. */
  fingerprint: string;
}

export type EnvironmentRow = Pick<PublicVm, 'id' | 'name' | 'envType' | 'port' | 'appVersion'> & { status: string };

export type DetailTab = 'overview' | 'versions' | 'keys' | 'data' | 'env';

export interface DetailOptions {
  account?: ClientAccount;
  status?: AppStatus;
  /** The app has asked for data. */
  onChanged?: () => unknown;
}

/** What the drawer knows of the app that it was opened for. The next opening begins with nothing. */
export interface Detail extends DetailOptions {
  app: AppListItem;
  /** Under which the market and the environments know the app. */
  appId: string;
  state: string;
  tab: DetailTab;
  versions: Load<VersionList>;
  key: Load<KeyData>;
  environments: Load<EnvironmentRow[]>;
  /** The form for a data key is open. */
  applying: boolean;
  notice: string;
  redraw(): void;
}

/** States in words, with what their colour says. */
export type Named = Readonly<Record<string, { text: string; tone: Tone }>>;
