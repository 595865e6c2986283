/** One entry of a data grant. An absent or empty system or device type, and `*`, mean any. */
export interface DataScope {
  system?: string;
  deviceType?: string;
  dataDomains?: string[];
  /** `write` and `*` cover reading too; absent means `read`. */
  access?: string;
}

/** One line of the grant ledger. The last line of an app and environment is its grant. */
export interface DataGrant {
  grantId: string | null;
  appId: string;
  envId: string;
  dataScopes: DataScope[];
  /** Absent or null: it has no end. */
  expiresAt?: string | null;
  status: string;
  createdAt: string;
  createdBy: string;
  /** Writers may keep more with a grant, such as who revoked it. */
  [more: string]: unknown;
}

/** `dev`: development key of an environment; `app`: key of one application; `system`: key of a system application. */
export const KEY_KINDS = ['dev', 'app', 'system'] as const;
export type KeyKind = (typeof KEY_KINDS)[number];

/** One line of the key ledger. The last line of a key is its state; the key itself is stored nowhere. */
export interface DataKeyRecord {
  keyId: string;
  keyHash: string;
  appId: string;
  envId: string;
  kind?: KeyKind;
  label?: string;
  status: 'active' | 'rotating' | 'revoked';
  createdAt: string;
  createdBy: string;
  expiresAt: string | null;
  revokedAt: string | null;
  rotateGraceUntil: string | null;
  replacesKeyId: string | null;
  apiScopes?: string[];
  capabilityScopes?: string[];
  replacedByKeyId?: string;
  rotatedAt?: string;
  revokedBy?: string;
  revokeReason?: string | null;
}

/** What may be shown of a key. */
export interface PublicKeyView {
  keyId: string;
  appId: string;
  envId: string;
  kind: KeyKind;
  label: string;
  status: DataKeyRecord['status'];
  createdAt: string;
  createdBy: string;
  expiresAt: string | null;
  revokedAt: string | null;
  rotateGraceUntil: string | null;
  replacesKeyId: string | null;
  apiScopes: string[] | null;
  capabilityScopes: string[] | null;
}

/** The one moment at which a new key is known in plain. */
export interface IssuedKey {
  key: string;
  keyId: string;
  record: PublicKeyView;
  grant: DataGrant;
}

export interface RotatedKey {
  key: string;
  keyId: string;
  /** Until when the old key goes on working. */
  graceUntil: string;
  record: PublicKeyView;
}

/** A verified key. Without a grant it may do nothing. */
export interface ResolvedKey {
  keyId: string;
  appId: string;
  envId: string;
  /** The app's grant, while it is in force. */
  grant: DataGrant | null;
  /** Whether it had one that was revoked or has expired. */
  grantEnded: boolean;
  record: DataKeyRecord;
}

export type DataKeyReason =
  'unauthorized_app' | 'invalid_key' | 'key_revoked' | 'key_grace_expired' | 'key_expired' | 'env_mismatch';

/** Why a key that was good once is refused now: another one may have taken its place. */
export function isKeyEnded(reason: unknown): boolean {
  return reason === 'key_revoked' || reason === 'key_grace_expired' || reason === 'key_expired';
}

export interface ResolvedDevice {
  deviceCode: string;
  system: string;
  deviceType: string;
  station?: string;
}

export type ScopeCheck =
  | { ok: true; matched: DataScope; device: ResolvedDevice | null }
  | { ok: false; reason: 'capability_unknown_scope' | 'out_of_scope'; detail: Record<string, unknown> };
