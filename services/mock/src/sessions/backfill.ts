import { describeError } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import { readWorkspaceDir } from '#runtime';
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

export type Backfill = (request: BackfillRequest) => Promise<BackfillResult>;

const findNothing: Backfill = async () => ({ bound: 0, ambiguous: [], patched: [] });

/** Once a session has a value under this key and its id, records of old answers are never brought back into it. */
export const BACKFILL_TOMBSTONE_PREFIX = 'artifacts_backfill_off:';

/** Full answers that were saved without a record get one now, so that their cards appear under the right message. */
export async function restoreArtifacts(
  store: ChatStore,
  sessionId: string,
  messages: MessageRow[],
  backfill: Backfill = findNothing,
): Promise<MessageRow[]> {
  if (!messages.length) return messages;
  try {
    const found = await backfill({ store, sessionId, messages, workspace: readWorkspaceDir() });
    if (!found.bound) return messages;
    const unsure = found.ambiguous.length ? `，${found.ambiguous.length} 个因歧义跳过` : '';
    console.log(`[davudov] 旧详版回填：本会话补回 ${found.bound} 个成果记录${unsure}`);
    const records = new Map(found.patched.map(({ messageId, artifacts }) => [messageId, artifacts]));
    return messages.map((message) => ({ ...message, artifacts: records.get(message.id) ?? message.artifacts }));
  } catch (error) {
    console.warn(`[davudov] 旧详版回填失败（只影响成果卡，不影响历史）：${describeError(error)}`);
    return messages;
  }
}
