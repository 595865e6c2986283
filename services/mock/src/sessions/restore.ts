import type { MessageRow } from '#contracts/sessions';
import { readWorkspaceDir } from '#profile';
import { applyBackfill, backfillSessionArtifacts } from '../chat-artifacts-backfill.ts';
import type { ChatStore } from '../store/index.ts';

/** Full answers that were saved without a record get one now, so that their cards appear under the right message. */
export async function restoreArtifacts(
  store: ChatStore,
  sessionId: string,
  messages: MessageRow[],
): Promise<MessageRow[]> {
  if (!messages.length) return messages;
  const found = await backfillSessionArtifacts({ store, sessionId, messages, workspace: readWorkspaceDir() });
  if (found.error) console.warn(`[davudov] 旧详版回填失败（只影响成果卡，不影响历史）：${found.error}`);
  if (found.bound) {
    const unsure = found.ambiguous.length ? `，${found.ambiguous.length} 个因歧义跳过` : '';
    console.log(`[davudov] 旧详版回填：本会话补回 ${found.bound} 个成果记录${unsure}`);
  }
  return applyBackfill(messages, found.patched);
}
