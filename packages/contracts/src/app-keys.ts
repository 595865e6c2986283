import type { DataScope } from './dataauth.ts';

/**
 * How far an app is on its way to a data key of its own. `inherited`: it reads under the key that all apps of the
 * project share; `unknown`: nobody could confirm anything, which is never an approval.
 */
export type AppKeyState =
  'none' | 'pending' | 'rejected' | 'approved' | 'revoked' | 'expired' | 'inherited' | 'unknown';

/** What may be shown of an app's key: its id, never the key. */
export interface AppKeySummary {
  keyId: string;
  source: 'app' | 'system';
  status: string;
  expiresAt: string | null;
  grantId: string | null;
  scopeText: string;
  dataScopes: DataScope[];
}

export interface AppGrantSummary {
  grantId: string | null;
  scopeText: string;
  dataScopes: DataScope[];
  expiresAt: string | null;
}

/** A developer's request that an app may read or write certain data. */
export interface AppKeyRequest {
  id: string;
  appId: string;
  devId: string | null;
  requester: string;
  dataScopes: DataScope[];
  purpose: string;
  /** For writing: which points, who confirms, how it is audited. */
  writePurpose: string;
  days: number;
  contact: string;
  note: string;
  status: 'pending' | 'withdrawn' | 'approved' | 'rejected';
  keyId: string | null;
  /** Why it was rejected. */
  reason: string | null;
  grant: AppGrantSummary | null;
  createdAt: string | null;
  decidedAt: string | null;
  decidedBy: string | null;
}

export interface AppKeyWarning {
  code: string;
  message: string;
}

export interface DataKeyStatus {
  appId: string;
  envId: string;
  /** The key that `app.json` names. */
  localKeyId: string | null;
  centerBase: string;
  status: AppKeyState;
  key: AppKeySummary | null;
  /** Missing when the market could not be asked. */
  grant?: AppGrantSummary | null;
  /** The latest of `requests`. */
  request: AppKeyRequest | null;
  requests: AppKeyRequest[];
  warnings: AppKeyWarning[];
  /** `app.json` names this very key. */
  written: boolean;
  checkedAt: string;
}
