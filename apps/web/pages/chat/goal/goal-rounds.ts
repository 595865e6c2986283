/*
 * Leads from a finished turn to the next: `noteRound` records it with the verdict found in the
 * answer, then `goOn` says how the goal stands or queues another round. Both work on `goalState`,
 * which `applyGoal` updates in between.
 */
import { cutPoints } from '#common/text';
import { parseGoalVerdict } from '#contracts/goal-verdict';
import { failureText } from '#kit';
import { recordRound } from '../../data/chat/goals.ts';
import { S } from '../chat-state.ts';
import { addNotice } from '../messages/index.ts';
import type { RoundDoneInfo } from '../turns/send.ts';
import { applyGoal, goalState, letOthersGoOn, queueRound, renderGoalBar } from './goal-state.ts';

const SUMMARY_MAX = 1000;

/** After a turn that went well: notes it as a round of the goal, and lets the next one follow until the goal is reached. */
export async function onRoundDone({ ok, sessionId, answer }: RoundDoneInfo): Promise<void> {
  const sid = sessionId || S.sessionId;
  if (ok && sid && goalState.goal?.status === 'active') {
    // Makes `goesOnHere` true, so this tab keeps its hold on the rounds until the next one is
    // queued.
    goalState.noting = true;
    await noteRound(sid, answer);
    goalState.noting = false;
  }
  renderGoalBar();
  letOthersGoOn();
}

async function noteRound(sid: string, answer: string): Promise<void> {
  const { done, reason, parsed } = parseGoalVerdict(answer);
  const reply = await recordRound(sid, { done, reason, summary: cutPoints(answer, SUMMARY_MAX) });
  // Returning here skips `goOn`, so no round follows one that wasn't recorded.
  if (!reply.ok) return void addNotice(`这一轮的目标状态没记上（${failureText(reply)}），续轮先停在这里。`);
  applyGoal(sid, reply.data.goal);
  if (!parsed) addNotice('这一轮没给出「目标状态」结论，按"未完成"处理。');
  await goOn(reply.data.limitReached, answer);
}

async function goOn(limitReached: boolean, answer: string): Promise<void> {
  const { goal } = goalState; // the user may have paused it meanwhile
  // Completion is tested before the limit: a goal reached in round 5 of 5 is reported as
  // completed.
  if (goal?.status === 'completed') addNotice(`目标已完成（第 ${goal.round} 轮）。`);
  else if (goal && limitReached) sayLimit(goal.maxRounds);
  else if (goal?.status === 'active' && !(await queueRound(goal, answer))) {
    addNotice('目标还要继续，但待发送队列已暂停/已满：点「继续队列」或目标条上的「继续」再接着跑。');
  }
}

export function sayLimit(maxRounds: number): void {
  addNotice(`未判定完成，已到轮数上限（${maxRounds} 轮）。可以点目标条上的「继续」再给几轮，或「改」把目标写小一点。`);
}
