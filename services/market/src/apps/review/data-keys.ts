import type { KeyValidation } from '#contracts/data-service';
import type { GateCheck, VersionMeta } from '#contracts/market-apps';

/** What the data service says of an app's key. What it didn't get to say is missing. */
export type DataKeyCheck = {
  ok: boolean;
  reason: string | null;
  message: string | null;
} & Partial<{ [Part in 'key' | 'coverage' | 'checks' | 'grant']: KeyValidation[Part] | null }>;

/** What a version says of its key. */
export type KeyDeclaration = Pick<VersionMeta, 'appId' | 'dataKeyId' | 'manifest'>;

/** What a review wants to know about data keys; the data service has the answers. */
export interface DataKeyChecks {
  /** Whether a key is good for an app, and opens the data that is asked for. It never throws: no answer is no success. */
  validateDataKey(appId: string, keyId: string, requestedScopes?: unknown): Promise<DataKeyCheck>;
  validateMetaDataKey(meta: KeyDeclaration): Promise<DataKeyCheck>;
  /** Whether an app that asks for data must name a key. */
  requireDataKey(): boolean;
  dataKeyGateForMeta(meta: KeyDeclaration): Promise<GateCheck>;
}
