import type { DataScope, KeyKind, PublicKeyView } from './dataauth.ts';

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
