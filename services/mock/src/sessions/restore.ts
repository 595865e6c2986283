import { describeError } from '#common';
import type { MessageRow } from '#contracts/sessions';
import { readWorkspaceDir } from '#profile';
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
    const { restored, ambiguous } = await backfillSessionArtifacts(store, sessionId, messages, readWorkspaceDir());
    if (!restored.size) return messages;
    const unsure = ambiguous ? `，${ambiguous} 个因歧义跳过` : '';
    console.log(`[davudov] 旧详版回填：本会话补回 ${restored.size} 个成果记录${unsure}`);
    return messages.map((message) => ({ ...message, artifacts: restored.get(message.id) ?? message.artifacts }));
  } catch (error) {
    console.warn(`[davudov] 旧详版回填失败（只影响成果卡，不影响历史）：${describeError(error)}`);
    return messages;
  }
}
