import { breather, Refusal, textOf } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { CleanupReport } from '#contracts/outcomes';
import { isWorkspaceThere } from '#profile';
import { checkArtifactFile, type RejectionCode } from '../chat-artifacts.ts';
import {
  type ChatStore,
  knownSessionMessages,
  requireChatStore,
  sessionMessages,
  unknownSession,
} from '../store/index.ts';

const SESSIONS_MAX = 500;

/**
 * Removes records whose files are gone or can't be read, from the session that is named or, when none is, from the
 * newest ones. No file is touched.
 */
export async function cleanUpArtifacts(named: unknown): Promise<CleanupReport> {
  if (typeof (named ?? '') !== 'string') throw unknownSession(); // it must not pass for no name at all
  const sessionId = textOf(named);
  if (!isWorkspaceThere()) {
    throw new Refusal('workspace_missing', '工作区文件夹现在不在（所在的磁盘可能没有连上），没有清理任何记录');
  }
  const store = await requireChatStore('POST /artifacts/cleanup');
  const sessions = sessionId ? [sessionId] : await listedSessions(store);
  const report: CleanupReport = {
    sessionId,
    allSessions: !sessionId,
    sessions: sessions.length,
    checked: 0,
    removed: 0,
    kept: 0,
    messages: 0,
    codes: {},
    removedIds: [],
  };
  const rest = breather();
  for (const id of sessions) {
    await rest(); // never between a reading and its writing: a turn may add a file meanwhile
    // Of all sessions, one that can't be read is only passed over.
    const messages = sessionId
      ? await knownSessionMessages(store, id)
      : await sessionMessages(store, id).catch(() => []);
    for (const { id, role, artifacts } of messages) {
      if (role === 'assistant' && artifacts.length) await cleanUpMessage(store, id, artifacts, report);
    }
  }
  if (report.removed) {
    const counts = `检查 ${report.checked} 条，清掉 ${report.removed} 条失效记录`;
    console.log(`[davudov] 成果记录清理：${counts}（未删除任何工作区文件）`);
  }
  return report;
}

async function listedSessions(store: ChatStore): Promise<string[]> {
  const sessions = await store.listSessions({ limit: SESSIONS_MAX }).catch(() => []);
  return sessions.map((session) => session.id);
}

async function cleanUpMessage(
  store: ChatStore,
  messageId: number,
  artifacts: ArtifactRecord[],
  report: CleanupReport,
): Promise<void> {
  const faults = artifacts.map((artifact) => faultOf(artifact));
  const kept = artifacts.filter((_, i) => !faults[i]);
  report.checked += artifacts.length;
  const rewritten =
    kept.length < artifacts.length && (await store.setMessageArtifacts(messageId, kept).catch(() => false));
  if (!rewritten) {
    report.kept += artifacts.length;
    return;
  }
  report.messages++;
  report.kept += kept.length;
  for (const [i, code] of faults.entries()) {
    if (!code) continue;
    report.removed++;
    report.codes[code] = (report.codes[code] ?? 0) + 1;
    if (artifacts[i]?.id) report.removedIds.push(artifacts[i].id);
  }
}

/** A file that has grown too large to be shown can still be opened, so its record stays. */
function faultOf(artifact: ArtifactRecord | null): RejectionCode | null {
  const check = checkArtifactFile({ candidate: artifact?.relPath ?? '', checkSize: false });
  return check.ok ? null : check.code;
}
