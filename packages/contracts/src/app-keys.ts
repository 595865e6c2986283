import { call } from './call.ts';
import type { DataRequest } from './data-service.ts';
import type { DataScope, KeyKind } from './dataauth.ts';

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
  /**
   * Only for approvers, while it is pending: until when the app has its present data, and what of it nobody asks for here.
   * The next key takes the place of the present one, so it opens this as well, and all of it for `days`.
   */
  kept?: { dataScopes: DataScope[]; expiresAt: string | null };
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

/** A data key as the market lists it, whether it has issued it or only the data service knows it. Never the key itself. */
export interface AppKeyRecord {
  keyId: string;
  appId: string;
  kind: KeyKind;
  label?: string;
  status: string;
  createdAt?: string | null;
  createdBy?: string | null;
  /** Null for one without end. */
  expiresAt?: string | null;
  revokedAt?: string | null;
  revokedBy?: string | null;
  revokeReason?: string | null;
  dataScopes?: DataScope[];
  apiScopes?: string[] | null;
  /** What may be shown of the key itself; empty for one that the market doesn't keep. */
  mask: string;
  /** The market can show it again. */
  vaulted: boolean;
}

/** `incomplete`: the data service didn't tell which others there are. */
export interface KeyList {
  count: number;
  keys: AppKeyRecord[];
  incomplete?: boolean;
}

export const listAppKeys = call<{ appId?: string; status?: string; kind?: string }, KeyList>(
  'GET',
  '/market/api/v1/app-keys',
);

/** What a key is to open. */
export interface NewAppKey {
  appId: string;
  kind: string;
  label: string;
  dataScopes: DataScope[];
  /** Left out, the key has no end. */
  ttlDays?: number;
  apiScopes?: string[];
}

/** Issues a key and tells it. */
export const issueAppKey = call<
  NewAppKey,
  { key: AppKeyRecord; keyId: string; plaintextKey: string; scopeText: string | null }
>('POST', '/market/api/v1/app-keys');
export const revealAppKey = call<null, { keyId: string; key: string }>('GET', '/market/api/v1/app-keys/:keyId/reveal');
export const revokeAppKey = call<{ reason: string }, { keyId: string; status: string }>(
  'POST',
  '/market/api/v1/app-keys/:keyId/revoke',
);

interface KeyRequests {
  count: number;
  requests: AppKeyRequest[];
}

export const listKeyRequests = call<{ appId?: string; status?: string }, KeyRequests>(
  'GET',
  '/market/api/v1/app-key-requests',
);

/** Issues the key that was asked for. `kept`: the data beside it that the approver was shown, if only that there is none. */
export const approveKeyRequest = call<{ kept: DataScope[] }, { request: AppKeyRequest; keyId: string | null }>(
  'POST',
  '/market/api/v1/app-key-requests/:id/approve',
);
export const rejectKeyRequest = call<{ reason: string }, { request: AppKeyRequest }>(
  'POST',
  '/market/api/v1/app-key-requests/:id/reject',
);

/** Those of the developer who asks. */
export const ownKeyRequests = call<{ appId?: string }, KeyRequests>('GET', '/market/api/v1/app-key-requests/mine');

/** Whoever asks for the same again, while it is undecided, gets the request that is there. */
export const fileKeyRequest = call<
  Pick<AppKeyRequest, 'appId' | 'dataScopes' | 'purpose'> &
    Partial<Pick<AppKeyRequest, 'writePurpose' | 'days' | 'contact' | 'note'>>,
  { request: AppKeyRequest; existing: boolean }
>('POST', '/market/api/v1/app-key-requests');
export const withdrawKeyRequest = call<null, { request: AppKeyRequest }>(
  'POST',
  '/market/api/v1/app-key-requests/:id/withdraw',
);

/** How far the app is, for its developer. */
export const appKeyStanding = call<
  null,
  Omit<DataKeyStatus, 'envId' | 'localKeyId' | 'centerBase' | 'written'> & {
    keyId: string | null;
    source: AppKeySummary['source'] | null;
  }
>('GET', '/market/api/v1/dev/apps/:appId/data-key');

/** What users ask to read. The data service decides about it, and its replies come as they are. */
export const listDataRequests = call<null, { count: number; requests: DataRequest[] }>(
  'GET',
  '/market/api/v1/data-requests',
);
export const approveDataRequest = call<null, { request: DataRequest }>(
  'POST',
  '/market/api/v1/data-requests/:id/approve',
);
export const rejectDataRequest = call<{ reason: string }, { request: DataRequest }>(
  'POST',
  '/market/api/v1/data-requests/:id/reject',
);

/** What an app's developer wants it to read or write. */
export type KeyWish = Pick<AppKeyRequest, 'dataScopes' | 'purpose' | 'writePurpose' | 'days' | 'contact' | 'note'>;

/** Whether `app.json` names another key now. */
export interface WriteBack {
  written: boolean;
  /** Why nothing was written. */
  reason?: string;
  status: string;
  keyId: string | null;
  request?: AppKeyRequest | null;
}

/** How an app of the workspace stands with its data key. Nobody here ever sees the key itself. */
export const dataKeyStatus = call<null, DataKeyStatus>('GET', '/apps/:name/data-key');

/** Puts the id of an approved key into the app's manifest. */
export const writeKeyBack = call<null, WriteBack>('POST', '/apps/:name/data-key/refresh');

/** Asks the market under the app's own identity. Its answers come as they are, here and in the next one. */
export const requestAppKey = call<KeyWish, { request: AppKeyRequest; existing: boolean }>(
  'POST',
  '/apps/:name/data-key/requests',
);
export const withdrawAppKeyRequest = call<null, { request: AppKeyRequest }>(
  'POST',
  '/apps/:name/data-key/requests/:id/withdraw',
);
