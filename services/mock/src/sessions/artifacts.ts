/*
 * Lists the files that a session's answers have made, and clears those records. For a listing the
 * messages are loaded and passed through restoreArtifacts, the questions that lie before them are
 * counted, and artifactRows walks them in order to give each file its turn. Clearing works on the
 * stored messages and leaves a marker under the session's id, so that old records are not brought
 * back.
 */
import { describeError } from '#common';
import type { ClearedArtifacts, MessageRow, SessionArtifactRow, SessionArtifacts } from '#contracts/sessions';
import { sourceLabel } from '../chat-artifacts.ts';
import { BACKFILL_TOMBSTONE_PREFIX } from '../chat-artifacts-backfill.ts';
import { type ChatStore, knownSessionMessages, requireChatStore, sessionMessages } from '../store/index.ts';
import { restoreArtifacts } from './restore.ts';

/** Every file that a session has produced, newest first. */
export async function sessionArtifacts(id: string): Promise<SessionArtifacts> {
  const store = await requireChatStore('/sessions/:id/artifacts');
  const messages = await restoreArtifacts(store, id, await sessionMessages(store, id));
  const artifacts = artifactRows(messages, await questionsBefore(store, id, messages));
  return { id, count: artifacts.length, artifacts };
}

/** Forgets the files of a session for good. The files themselves stay in the workspace. */
export async function clearArtifacts(id: string): Promise<ClearedArtifacts> {
  const store = await requireChatStore('DELETE /sessions/:id/artifacts');
  let cleared = 0;
  let messages = 0;
  for (const message of await knownSessionMessages(store, id, 20_000)) {
    if (message.role !== 'assistant' || !message.artifacts.length) continue;
    // An answer whose write fails or reports false is passed over: it is left out of both counts,
    // while the loop goes on.
    if (!(await store.setMessageArtifacts(message.id, []).catch(() => false))) continue;
    cleared += message.artifacts.length;
    messages++;
  }
  await store.setMeta(BACKFILL_TOMBSTONE_PREFIX + id, Date.now()).catch((error) => {
    console.warn(`[davudov] 会话成果清理：墓碑写入失败（回填可能把旧卡补回来）：${describeError(error)}`);
  });
  console.log(`[davudov] 已清理会话成果记录：${cleared} 条 / ${messages} 条消息（未删除任何工作区文件）`);
  return { id, cleared, messages, filesDeleted: 0 };
}

/** Questions of a long session that lie before the messages at hand. */
async function questionsBefore(store: ChatStore, id: string, messages: MessageRow[]): Promise<number> {
  if (!messages.length || messages[0]!.seq === 1) return 0;
  const session = await store.getSession(id).catch(() => null);
  const here = messages.filter((message) => message.role === 'user').length;
  // With 50 questions on record and 20 among the messages at hand, 30 lie before, so the first one
  // here opens turn 31. Without a session row the result is 0 and the turns start from 1.
  return Math.max((session?.userCount ?? 0) - here, 0);
}

function artifactRows(messages: MessageRow[], questionsBefore: number): SessionArtifactRow[] {
  let turn = questionsBefore;
  const rows = messages.flatMap((message): SessionArtifactRow[] => {
    if (message.role === 'user') turn++;
    if (message.role !== 'assistant') return [];
    return message.artifacts.flatMap((artifact, i) => {
      if (!artifact?.id) return [];
      const { id, name, kind, size, source, relPath } = artifact;
      return {
        id,
        name: name || '成果',
        kind: kind || 'text',
        size: size || 0,
        source: source || 'write',
        sourceLabel: sourceLabel(source),
        relPath: relPath || '',
        turn: Math.max(turn, 1),
        at: message.at,
        messageId: message.id,
        index: i + 1,
      };
    });
  });
  // Files of one message share its time and id, so the index decides and the later file comes
  // first.
  return rows.sort((a, b) => b.at - a.at || b.messageId - a.messageId || b.index - a.index);
}
