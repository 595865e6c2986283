import type { ArtifactRecord } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import type { ChatStore } from '../store/index.ts';

export interface BackfillRequest {
  store: ChatStore;
  sessionId: string;
  messages: MessageRow[];
  workspace: string;
}

export interface BackfillResult {
  /** Records written. */
  bound: number;
  /** Files that could belong to more than one answer. */
  ambiguous: { name: string; reason: string }[];
  patched: { messageId: number; artifacts: ArtifactRecord[] }[];
}

/** Once a session has a value under this key and its id, records of old answers are never brought back into it. */
export const BACKFILL_TOMBSTONE_PREFIX = 'artifacts_backfill_off:';
