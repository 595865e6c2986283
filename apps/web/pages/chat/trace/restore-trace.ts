import type { JobStatus } from '#contracts/chat';
import { fetchJobSummary, latestJob } from '../../data/chat/chat.ts';
import { S } from '../chat-state.ts';
import {
  approvalsFromSteps,
  type Bubble,
  bubbles,
  changeRun,
  elapsedText,
  followSoon,
  mergeApprovals,
  stepsFromSnapshot,
  type TimelineStep,
} from '../messages/index.ts';

/** Shows in a message of the history what its turn did, and gives the number of steps. What is known of it stays. */
export function paintTrace(
  bubble: Bubble | undefined,
  steps: TimelineStep[],
  { elapsedMs = 0, status = 'done' as JobStatus } = {},
): number {
  if (!bubble || steps.length === 0 || bubble.run) return 0;
  const stopped = status === 'cancelled';
  const failed = status === 'error' || (!stopped && steps.some((step) => step.status === 'error'));
  const word = stopped ? '已停止' : status === 'error' ? '执行失败' : failed ? '已完成（有步骤失败）' : '已完成';
  changeRun(bubble, {
    text: `${word} · 过程可展开（${steps.length} 步）`,
    time: elapsedText(elapsedMs),
    mark: stopped ? 'stopped' : failed ? 'failed' : 'done',
    steps,
    restored: true,
  });
  mergeApprovals(bubble, approvalsFromSteps(steps));
  followSoon();
  return steps.length;
}

/** After a page was loaded again: shows how the last answer came about, as long as the gateway remembers its job. */
export async function restoreTraceForSession(sessionId: string): Promise<number> {
  if (!sessionId || S.busy || S.activeJobId) return 0;
  const bubble = bubbles.findLast(({ role }) => role === 'bot');
  if (!bubble || bubble.run) return 0;
  const latest = (await latestJob(sessionId)).data?.job;
  if (!latest) return 0;
  const job = (await fetchJobSummary(latest.id, { snapshot: true })).data?.job;
  if (S.sessionId !== sessionId || !job?.snapshot) return 0;
  const { elapsedMs, status } = latest;
  return paintTrace(bubble, stepsFromSnapshot(job.snapshot.tools, 0, { nowT: elapsedMs }), { elapsedMs, status });
}
