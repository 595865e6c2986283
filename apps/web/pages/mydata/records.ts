import type { AppKeyRequest } from '#contracts/app-keys';
import type { AppDataUsage } from '#contracts/capability';

export type AssetStatus = 'active' | 'pending' | 'unknown' | 'expired' | 'revoked';

/** What an app may read or write, by one scope of its key. */
export interface AppAsset {
  kind: 'app';
  id: string;
  appId: string;
  appName: string;
  /** Whose key it is, when it isn't the app's own. */
  sourceText: string;
  system: string;
  deviceType: string;
  domains: string[];
  status: AssetStatus;
  expiresAt: string | null;
  days: number | null;
  /** Of the app, whatever it read. */
  lastUsedAt: string | null;
  usageNodes: AppDataUsage['nodes'];
}

/** What the user has asked for in person. */
export interface UserAsset {
  kind: 'user';
  id: string;
  system: string;
  systemName: string;
  category: string;
  status: AssetStatus;
  days: number | null;
}

export type AssetRow = AppAsset | UserAsset;

export interface AppWarning {
  appId: string;
  name: string;
  code: string;
  message: string;
}

/** What the market says of one app. */
export interface AppData {
  assets: AppAsset[];
  requests: (AppKeyRequest & { appName: string })[];
  warnings: AppWarning[];
}

/** A request for data, whether the user's own or an app's. */
export interface RequestRow {
  id: string;
  /** Milliseconds since 1970, or ISO time. */
  at: number | string | null;
  assetsText: string;
  purpose: string;
  status: string;
  reason: string;
  decidedBy: string;
  decidedAt: number | string | null;
  source: string;
}
