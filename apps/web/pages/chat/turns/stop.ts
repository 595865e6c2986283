import type { JobSummary } from '#contracts/chat';
import type { Reply } from '#kit';
import { cancelJob, stopSession } from '../../data/chat/chat.ts';
import { S } from '../chat-state.ts';
import { addNotice } from '../messages/index.ts';
import { pauseQueue } from '../queue/queue.ts';

const NAMING_MS = 3000;

/** Why the user's stop closed a connection: the gateway has ended the turn, or it could not be told to. */
const STOPPED = 'stopped';
export const UNHEARD = 'unheard';

/** The stop button: what waits in the queue stays there until the user says so. */
export async function stopRun(): Promise<void> {
  pauseQueue();
  await cancelCurrent();
}

/** Cancels the current turn on the gateway, and only that one; then closes the page's own connection to it. */
export async function cancelCurrent(): Promise<void> {
  const connection = S.abortCtrl; // the next turn may begin before the gateway has answered
  const tooLate = new Promise<null>((resolve) => setTimeout(resolve, NAMING_MS, null));
  const jobId = S.activeJobId || (await Promise.race([S.jobNamed, tooLate]));
  if (jobId === '') connection?.abort(STOPPED); // no request is out, and none may go out while the gateway is asked
  const reply = await askToStop(jobId ?? '');
  const status = reply?.ok && reply.data?.job?.status;
  if (status === 'done' || status === 'error') return; // it had just ended by itself, which the connection will tell
  const stopped = reply?.ok || reply?.status === 404; // a gateway that holds no such job does not run it
  connection?.abort(stopped ? STOPPED : UNHEARD);
  if (!reply || stopped) return;
  const failure = reply.status ? `HTTP ${reply.status}` : reply.message;
  addNotice(`取消接口不可达（${failure}）：已断开本地连接，当前任务可能仍在后台结束，稍后刷新会话可看结果。`);
}

async function askToStop(jobId: string): Promise<Reply<{ job?: JobSummary; stopped: unknown }> | null> {
  if (jobId) return cancelJob(jobId);
  return S.sessionId ? stopSession(S.sessionId) : null;
}
