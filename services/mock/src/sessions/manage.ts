import { cutUnits, describeError, Refusal } from '#common';
import { stopAnswer, stopJob } from '#runtime';
import { cancelJobsForSession, runningJobs } from '../chat-jobs.ts';
import { withChatStore } from '../store/index.ts';
import { findAgentSession, removeAgentSession } from './agent-sessions.ts';
import { isAgentSessionId, recordDeletion, recordRename, SESSION_TITLE_MAX } from './title-index.ts';

/**
 * Gives a session another title. The title index comes first: by it alone the list shows what the user did, also while
 * the database is unavailable.
 */
export async function renameSession(
  id: string,
  name: string,
): Promise<{ id: string; title: string; dbRenamed: boolean }> {
  const title = cutUnits(name, SESSION_TITLE_MAX);
  if (!title) throw new Refusal('title_required');
  if (!isAgentSessionId(id)) throw new Refusal('bad_session_id');
  recordRename(id, title);
  const renamed = await withChatStore('/sessions/:id/rename', '会话库改名失败', (store) =>
    store.renameSession(id, title),
  );
  return { id, title, dbRenamed: renamed?.ok ?? false };
}

export interface DeletedSession {
  deleted: string;
  /** Whether the agent runtime's own folder of the session is gone, and else why not. */
  dshRemoved: boolean;
  reason: string;
  dbDeleted: boolean;
}

/** Removes a session from the list for good, and its messages and the agent runtime's files as far as they can go. */
export async function deleteSession(id: string): Promise<DeletedSession> {
  recordDeletion(id);
  const removed = await withChatStore('/sessions/:id DELETE', '会话库删除失败', (store) => store.deleteSession(id));
  const reason = await removeFiles(id);
  return { deleted: id, dshRemoved: reason === '', reason, dbDeleted: removed?.deleted ?? false };
}

async function removeFiles(id: string): Promise<string> {
  const session = await findAgentSession(id);
  if (!session) return 'session_dir_not_found';
  try {
    await removeAgentSession(session);
    return '';
  } catch (error) {
    return `remove_failed: ${describeError(error)}`; // the agent runtime may still hold the file open
  }
}

/** Stops the turns of a session, or of all sessions when no id is given; those that still wait never start. */
export function stopTurns(sessionId: string): { stopped: number; cancelled: number } {
  const jobs = runningJobs(sessionId);
  // Marked first, a turn does not take the end of its run for a failure.
  const cancelled = cancelJobsForSession(sessionId);
  const stopped = jobs.filter((job) => stopJob(job.id)).length;
  return { stopped: stopped + stopAnswer(sessionId), cancelled };
}
