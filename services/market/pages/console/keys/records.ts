import type { DataScope, KeyKind } from '#contracts/dataauth';

/** A data key as the market shows it, whether it has issued it or only the data service knows it. Never the key itself. */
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

export interface KeyList {
  keys: AppKeyRecord[];
  /** The data service didn't tell which others there are. */
  incomplete?: true;
}
