import type { AuditEntry, AuditQuery, AuditStats, ChainVerification } from './audit.ts';
import { call } from './call.ts';
import type { ApprovalStats, ApprovalTicket, CapabilityEntry, CapabilityInvokeResult } from './capability.ts';
import type { DataGrant, DataScope, KeyKind, PublicKeyView } from './dataauth.ts';

/** A user's request that an app may read one kind of data of one system. Times are milliseconds since 1970. */
export interface DataRequest {
  id: string;
  appId: string;
  /** The key with which it was filed, twice. */
  requesterKeyId: string;
  keyId: string;
  envId: string;
  /** The user's e-mail. */
  requester: string;
  system: string;
  /** A data domain, or the titles of several as people read them. */
  category: string;
  purpose: string;
  days: number;
  status: 'pending' | 'approved' | 'rejected';
  /** Percent. */
  progress: number;
  at: number;
  updatedAt?: number;
  decidedAt?: number;
  decidedBy?: string;
  /** Why it was rejected. */
  reason?: string;
}

/** What approvers are told of a user's `days`, which are no end: what was granted lasts as long as the app's key. */
export const NO_END = '满期后不会自动收回，授权与应用的 KEY 一起到期；需要时请提前收回。';

/** What a user asks for, for the app that the key belongs to unless another one is named. */
export type DataWish = Partial<Pick<DataRequest, 'appId' | 'system' | 'category' | 'purpose' | 'days'>>;

/** Whether a key can be used, and whether its app may touch what it asks for. */
export interface KeyValidation {
  valid: boolean;
  reason: string | null;
  checks: {
    exists: true;
    status: PublicKeyView['status'];
    active: boolean;
    revoked: boolean;
    expired: boolean;
    envMatch: boolean;
    /** Null for a system's key, which is bound to no app. */
    appBound: boolean | null;
  };
  key: PublicKeyView;
  grant: {
    grantId: string | null;
    appId: string;
    envId: string;
    status: string;
    /** The key may last longer, and opens nothing then. */
    expiresAt: string | null;
    dataScopes: DataScope[];
    scopeText: string;
  } | null;
  requested: DataScope[] | null;
  coverage: { ok: boolean; uncovered: DataScope[] } | null;
}

/** One request to the data service. */
export interface AccessLogEntry {
  ts: string;
  reqId: string;
  method: string;
  path: string;
  /** With its question mark; null when there is none. */
  query: string | null;
  ip: string | null;
  ua: string | null;
  appId: string | null;
  keyId: string | null;
  envId: string;
  status: number;
  ms: number;
  /** Why it was refused at the entrance. What a feature refused stands in the audit log. */
  reason: string | null;
  outcome: 'success' | 'error';
}

export const ENTRY_KINDS = ['device', 'point', 'capability', 'dataset'] as const;
export const SENSITIVITIES = ['P1', 'P2', 'P3'] as const;
export const ENTRY_STATUSES = ['draft', 'published', 'archived'] as const;

export interface CatalogRef {
  connectorId?: string;
  deviceCode?: string;
  capabilityId?: string;
}

/** What the owner's staff tell about a piece of data. Clients see it once it is published. */
export interface CatalogEntry {
  id: string;
  system: string;
  name: string;
  description: string;
  kind: (typeof ENTRY_KINDS)[number];
  sensitivity: (typeof SENSITIVITIES)[number];
  tags: string[];
  refs: CatalogRef[];
  status: (typeof ENTRY_STATUSES)[number];
  /** Counts the updates. */
  version: number;
  createdAt: string;
  createdBy: string;
  updatedAt: string;
  updatedBy: string;
  publishedAt?: string;
  publishedBy?: string;
  archivedAt?: string;
}

export type PublishedEntry = Pick<
  CatalogEntry,
  'id' | 'system' | 'name' | 'description' | 'kind' | 'sensitivity' | 'tags' | 'refs' | 'version' | 'publishedAt'
>;

/** The answer to an administrator who issues a key. */
export interface NewKey {
  appId: string;
  keyId: string;
  /** In plain, this once. */
  key: string;
  environmentId: string;
  kind: KeyKind;
  label: string;
  scopeText: string;
  record: PublicKeyView;
}

/** On what terms a key is issued. Its data scopes replace whatever the app was granted before. */
export interface KeyTerms {
  appId: string;
  kind?: KeyKind;
  label?: string;
  /** A development key may leave them out, and reads everything then. */
  dataScopes?: DataScope[];
  /** ISO time. Without it and without days the key has no end. */
  expiresAt?: string | null;
  ttlDays?: number | null;
  apiScopes?: string[] | null;
  capabilityScopes?: string[] | null;
}

/** The development key with which every client of an environment begins. */
export interface BaseKey {
  environmentId: string;
  kind: string;
  access: 'read' | 'write';
  /** In plain. */
  key: string;
  /** Absent when the key was issued elsewhere. */
  keyId?: string;
  label?: string;
}

/** Stands for a key for some minutes. */
export interface DataToken {
  token: string;
  tokenId: string;
  keyId: string;
  appId: string;
  envId: string;
  environmentId: string;
  kind: KeyKind;
  label: string;
  issuedAt: string;
  expiresAt: string;
  /** Seconds. */
  expiresIn: number;
}

/** What a key is good for. */
export interface KeyOwner {
  appId: string;
  keyId: string;
  environmentId: string;
  scopeText: string;
  /** Null opens all of them. */
  apiScopes: string[] | null;
  capabilityScopes: string[] | null;
  grantId: string | null;
  expiresAt: string | null;
}

/** An app's own grant. */
export interface OwnGrant extends Pick<DataGrant, 'grantId' | 'appId' | 'status' | 'dataScopes'> {
  environmentId: string;
  expiresAt: string | null;
  scopeText: string;
}

/** What an app is granted now, for the other services. */
export interface AppGrant {
  appId: string;
  found: boolean;
  grantId: string | null;
  envId: string | null;
  status: string | null;
  /** None when it was revoked. */
  dataScopes: DataScope[];
  source: string;
}

export interface DataServiceHealth {
  service: string;
  version: string;
  contractsVersion: string;
  environmentId: string;
  status: string;
  uptimeSec: number;
  /** How many there are. */
  capabilities: number;
  authzEnabled: boolean;
  /** The IoT engine's address. */
  engine: string;
  adminConfigured: boolean;
  ts: string;
}

type OpenCapability = Pick<CapabilityEntry, 'id' | 'title' | 'access' | 'sensitivity' | 'tool'> & { params: unknown };

interface AuditFilter extends Pick<AuditQuery, 'appId' | 'capabilityId' | 'deviceCode' | 'from' | 'to' | 'limit'> {
  outcome?: string;
}

interface Audited {
  count: number;
  /** Newest first. */
  records: AuditEntry[];
}

/** What administrators write of an entry. */
interface EntryFields extends Partial<Pick<CatalogEntry, 'system' | 'name' | 'description' | 'tags' | 'refs'>> {
  kind?: string;
  sensitivity?: string;
}

interface EntryList<Entry> {
  count: number;
  entries: Entry[];
}

export const dataServiceHealth = call<null, DataServiceHealth>('GET', '/data/v1/health');

/** The next ones are asked with an app's key, and tell of that app alone. */
export const keyOwner = call<null, KeyOwner>('GET', '/data/v1/me');
export const ownGrant = call<null, OwnGrant>('GET', '/data/v1/grants/me');
export const ownRequests = call<null, { count: number; requests: DataRequest[] }>('GET', '/data/v1/requests/me');
export const fileRequest = call<DataWish, DataRequest>('POST', '/data/v1/requests');
export const ownAudit = call<
  Omit<AuditFilter, 'appId'>,
  Audited & { appId: string; stats: Pick<AuditStats, 'total' | 'byOutcome'> }
>('GET', '/data/v1/audit/me');
export const openCapabilities = call<
  null,
  { appId: string; count: number; authzEnabled: boolean; capabilities: OpenCapability[] }
>('GET', '/data/v1/capabilities');
export const capabilityDetail = call<null, CapabilityEntry>('GET', '/data/v1/capabilities/:capId');
export const invokeCapability = call<{ params?: Record<string, unknown> }, CapabilityInvokeResult>(
  'POST',
  '/data/v1/capabilities/:capId/invoke',
);

/** What follows belongs to administrators; the market may ask for some of it. */
export const listKeys = call<
  { appId?: string; status?: string; kind?: string },
  { count: number; keys: PublicKeyView[] }
>('GET', '/data/v1/keys');
export const issueKey = call<KeyTerms, NewKey>('POST', '/data/v1/keys');

/** `dataScopes`: the data that the app wants to touch, as JSON. */
export const validateKey = call<{ appId?: string; envId?: string; dataScopes?: string }, KeyValidation>(
  'GET',
  '/data/v1/keys/:keyId',
);
export const revokeKey = call<{ reason?: string }, Pick<PublicKeyView, 'keyId' | 'status' | 'revokedAt'>>(
  'POST',
  '/data/v1/keys/:keyId/revoke',
);
export const baseKey = call<null, BaseKey>('GET', '/data/v1/keys/base');
export const exchangeKey = call<{ keyId: string; ttlSec?: number }, DataToken>('POST', '/data/v1/token');

export const listRequests = call<null, { count: number; requests: DataRequest[] }>('GET', '/data/v1/requests');
export const approveRequest = call<{ actor?: string }, { request: DataRequest }>(
  'POST',
  '/data/v1/requests/:id/approve',
);
export const rejectRequest = call<{ actor?: string; reason?: string }, { request: DataRequest }>(
  'POST',
  '/data/v1/requests/:id/reject',
);

/** Every line of the ledger; an app's last one is its grant. */
export const listGrants = call<{ appId?: string }, { count: number; grants: (DataGrant & { scopeText: string })[] }>(
  'GET',
  '/data/v1/grants',
);

/** For the other services alone. */
export const appGrant = call<null, AppGrant>('GET', '/data/v1/grants/by-app/:appId');

/** How people call what a write is about. */
export interface WriteNames {
  device: string;
  /** Empty when the device has no such property. */
  property: string;
  value: string;
}

export interface HeldWrite extends ApprovalTicket {
  /** Missing when the IoT engine doesn't know the device, or doesn't say in time. */
  names?: WriteNames;
}

export const listApprovals = call<{ status?: string }, { count: number; approvals: HeldWrite[]; stats: ApprovalStats }>(
  'GET',
  '/data/v1/approvals',
);
export const approvalStats = call<null, ApprovalStats>('GET', '/data/v1/approvals/stats');

/** Carries the write out, once. */
export const approveWrite = call<{ comment?: string }, { approvalId: string; status: 'executed'; result: unknown }>(
  'POST',
  '/data/v1/approvals/:id/approve',
);
export const rejectWrite = call<
  { comment?: string },
  { approvalId: string } & Pick<ApprovalTicket, 'status' | 'comment'>
>('POST', '/data/v1/approvals/:id/reject');

/** Oldest first; `path` is a part of it. */
export const readAccessLog = call<
  { limit?: number; appId?: string; status?: string; path?: string },
  EntryList<AccessLogEntry> & { limit: number }
>('GET', '/data/v1/access-log');
export const readAudit = call<AuditFilter, Audited & { stats: AuditStats }>('GET', '/data/v1/audit');
export const auditStats = call<null, AuditStats>('GET', '/data/v1/audit/stats');
export const verifyAudit = call<null, ChainVerification & { files: number }>('GET', '/data/v1/audit/verify');

/** An app's key shows the published entries alone. */
export const catalogEntries = call<
  { status?: string; system?: string; q?: string; includeArchived?: 1 },
  EntryList<CatalogEntry> & { stats: Record<string, number> }
>('GET', '/data/v1/catalog/entries');
export const createEntry = call<EntryFields, CatalogEntry>('POST', '/data/v1/catalog/entries');
export const updateEntry = call<EntryFields, CatalogEntry>('PUT', '/data/v1/catalog/entries/:id');
export const publishEntry = call<null, CatalogEntry>('POST', '/data/v1/catalog/entries/:id/publish');
export const unpublishEntry = call<null, CatalogEntry>('POST', '/data/v1/catalog/entries/:id/unpublish');
export const archiveEntry = call<null, Pick<CatalogEntry, 'id' | 'status'>>('DELETE', '/data/v1/catalog/entries/:id');

/** What everybody may read of the catalogue. */
export const publishedEntries = call<
  { system?: string; q?: string },
  EntryList<PublishedEntry> & { definition: string }
>('GET', '/catalog/v1/entries');

/** The client's gateway passes these on in the user's own name. */
export const myDataRequests = call<null, { count: number; requests: DataRequest[] }>('GET', '/data-requests/me');
export const requestData = call<DataWish, DataRequest>('POST', '/data-requests');

/** What the market hands out of the data service, to whoever is signed in there. Its replies are the records themselves. */
export const marketBaseKey = call<null, BaseKey>('GET', '/market/api/v1/data/base-key');

/** In place of the app's own key when none is named. */
export const appDataToken = call<{ keyId?: string; ttlSec?: number }, DataToken>(
  'POST',
  '/market/api/v1/apps/:appId/data-token',
);

/** Under which name somebody decides about data. */
export const dataApprover = call<null, { actor: { name: string; roleLabel: string; level: string; admin: boolean } }>(
  'GET',
  '/market/api/v1/data-approval/me',
);
