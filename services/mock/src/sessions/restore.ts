import { describeError } from '#common';
import type { MessageRow } from '#contracts/sessions';
import { readWorkspaceDir } from '#runtime';
import { backfillSessionArtifacts } from '../outcomes/detail-backfill.ts';
import type { ChatStore } from '../store/index.ts';

/** Full answers that were saved without a record get one now, so that their cards appear under the right message. */
export async function restoreArtifacts(
  store: ChatStore,
  sessionId: string,
  messages: MessageRow[],
): Promise<MessageRow[]> {
  if (!messages.length) return messages;
  try {
    const found = await backfillSessionArtifacts({ store, sessionId, messages, workspace: readWorkspaceDir() });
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
