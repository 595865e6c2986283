import { GOAL_MAX_ROUNDS, type GoalLimits, type GoalReply, type GoalView } from '#contracts/goals';
import type { Reply } from '#kit';
import { sessionGoal } from '../../data/chat/goals.ts';
import { S } from '../chat-state.ts';
import { addNotice } from '../messages/index.ts';
import { currentQueue, takeQueueItem } from '../queue/queue.ts';
import type { QueueItem } from '../records.ts';
import { enqueueProgrammatic } from '../turns/composer.ts';
import { holdRounds, releaseRounds } from './goal-lock.ts';
import { buildContinuePrompt, goalContinueLabel, isWrittenFor } from './goal-texts.ts';

/** The goal of the page's session, as the gateway last told it. */
export const goalState = {
  goal: null as GoalView | null,
  limits: GOAL_MAX_ROUNDS as GoalLimits,
  /** The session that it belongs to. */
  sid: '',
  /** A round is being noted; only then does it show whether there is another. */
  noting: false,
};

let redraw = () => {};

export function onGoalChange(draw: () => void): void {
  redraw = draw;
}

export const renderGoalBar = () => redraw();

/** Shows a goal, unless the page knows a newer state of it: replies may overtake each other. */
export function applyGoal(sid: string, goal: GoalView | null): void {
  const known = goalState.sid === sid ? goalState.goal : null;
  if (goal && known && goal.updatedAt < known.updatedAt) return;
  Object.assign(goalState, { sid, goal });
  if (goal) withdrawRounds(goal);
  redraw();
}

/** Rounds wait for an active goal alone: whoever has paused or given it up wants none of them. */
function withdrawRounds({ id, status }: GoalView): void {
  for (const round of roundsHere()) if (round.goal?.goalId !== id || status !== 'active') takeQueueItem(round.id);
}

/** Another tab may have changed the goal of a round that waited here. */
export async function renewRound(round: QueueItem): Promise<void> {
  const goal = round.goal && (await refreshGoal());
  if (!goal || isWrittenFor(goal, round.prompt)) return;
  Object.assign(round, { text: goalContinueLabel(goal), prompt: buildContinuePrompt(goal, goal.round + 1) });
}

export async function refreshGoal(): Promise<GoalView | null> {
  const sid = S.sessionId;
  if (goalState.sid !== sid) applyGoal(sid, null); // what another session works towards must not be changed from here
  if (!sid) return null;
  const reply = await sessionGoal(sid);
  if (reply.ok && sid === S.sessionId) {
    goalState.limits = reply.data.limits;
    applyGoal(sid, reply.data.goal);
  }
  return goalState.goal;
}

/** Takes the goal of a reply. What went wrong is said in the gateway's own words. */
export function accepted(
  sid: string,
  reply: Reply<GoalReply>,
  failed: string,
): reply is Reply<GoalReply> & { ok: true } {
  if (reply.ok) applyGoal(sid, reply.data.goal);
  else addNotice(reply.message || `${failed}（HTTP ${reply.status}）`);
  return reply.ok;
}

/** The rounds that wait in this tab's queue. */
const roundsHere = () => currentQueue().items.filter(({ goal }) => goal);

/** Whether this tab is at work on the goal, or will be by itself. */
export function goesOnHere(): boolean {
  return S.busy || goalState.noting || roundsHere().length > 0;
}

const ELSEWHERE = '这个目标正在另一个标签页里续轮，这里不再排下一轮（两边一起跑会把轮数用完）。';

/** Puts the next round into the queue, unless one waits here or another tab does it. False when the queue takes none now. */
export async function queueRound(goal: GoalView, lastAnswer = ''): Promise<boolean> {
  if (roundsHere().some((item) => item.goal?.goalId === goal.id)) return true; // it counts for whatever ended before it
  if (!(await holdRounds(goalState.sid))) {
    addNotice(ELSEWHERE);
    return true;
  }
  const round = goal.round + 1;
  return enqueueProgrammatic({
    text: goalContinueLabel(goal),
    prompt: buildContinuePrompt(goal, round, lastAnswer),
    goal: { goalId: goal.id, round },
  });
}

/** A tab that is loaded again, or copied, finds its waiting rounds in the queue. Another one may have gone on meanwhile. */
export async function resumeRounds(): Promise<void> {
  const rounds = roundsHere();
  if (rounds.length === 0 || (await holdRounds(S.sessionId))) return;
  for (const { id } of rounds) takeQueueItem(id);
  addNotice(ELSEWHERE);
}

export function letOthersGoOn(): void {
  if (!goesOnHere()) releaseRounds();
}
