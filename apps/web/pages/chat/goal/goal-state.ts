import { GOAL_MAX_ROUNDS, type GoalLimits, type GoalReply, type GoalView } from '#contracts/goals';
import type { Reply } from '#kit';
import { sessionGoal } from '../../data/chat/goals.ts';
import { S } from '../chat-state.ts';
import { addNotice } from '../messages/index.ts';
import { currentQueue } from '../queue/queue.ts';
import { enqueueProgrammatic } from '../turns/composer.ts';
import { buildContinuePrompt, goalContinueLabel } from './goal-texts.ts';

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
  redraw();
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

/** Whether a round of the goal waits in the queue. It counts for whatever ended before it. */
export function roundWaits({ id }: GoalView): boolean {
  return currentQueue().items.some(({ goal }) => goal?.goalId === id);
}

/** Puts the next round into the queue, unless one waits there. False when the queue takes none now. */
export function queueRound(goal: GoalView, lastAnswer = ''): boolean {
  if (roundWaits(goal)) return true;
  const round = goal.round + 1;
  return enqueueProgrammatic({
    text: goalContinueLabel(goal),
    prompt: buildContinuePrompt(goal, round, lastAnswer),
    goal: { goalId: goal.id, round },
  });
}
