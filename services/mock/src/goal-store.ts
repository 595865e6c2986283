import { numberOf, parseJson, Refusal, serial } from '#common';
import type { Unchecked } from '#contracts/call';
import {
  GOAL_MAX_ROUNDS,
  type GoalAction,
  type GoalRound,
  type GoalRoundReport,
  type GoalText,
  type SessionGoal,
} from '#contracts/goals';
import { clampRounds, goalRound, goalText, goalView, normalizeGoal, outOfRounds } from './goals/goal-record.ts';
import { tryChatStore } from './store/index.ts';

/**
 * The goal of each session, kept in the chat database. A change that the rules forbid is refused, by its reason alone,
 * and leaves the stored goal as it was; any other error means that storing failed.
 */

export { GOAL_MAX_ROUNDS, GOAL_STATUS } from '#contracts/goals';
export { goalView, normalizeGoal };

/** What a request says of a goal. */
export type GoalInput = Unchecked<GoalText>;

/** What a request says of a round that has ended. */
export type RoundInput = Unchecked<GoalRoundReport>;

export function goalKey(sessionId: string): string {
  return `goal:${sessionId}`;
}

/** The session's goal, or null. A history that cannot be read never keeps a chat from going on. */
export async function readGoal(sessionId: string): Promise<SessionGoal | null> {
  return sessionId ? storedGoal(sessionId).catch(() => null) : null;
}

async function storedGoal(sessionId: string): Promise<SessionGoal | null> {
  const store = await tryChatStore('读取目标');
  if (!store) throw new Error('store_unavailable');
  return normalizeGoal(parseJson(await store.getMeta(goalKey(sessionId))));
}

export async function writeGoal(sessionId: string, goal: SessionGoal): Promise<SessionGoal> {
  if (!sessionId) throw new Error('session_required');
  const store = await tryChatStore('保存目标');
  if (!store) throw new Error('store_unavailable');
  await store.setMeta(goalKey(sessionId), JSON.stringify(goal));
  return goal;
}

/** Forgets the session's goal; false when there is nowhere to forget it. */
export async function clearGoal(sessionId: string): Promise<boolean> {
  const store = sessionId ? await tryChatStore('清除目标') : null;
  await store?.setMeta(goalKey(sessionId), '');
  return store !== null;
}

/** The agent goes on with this goal in another session, because it lost the first. */
export function moveGoal(from: string, to: string): Promise<void> {
  return serial(goalKey(from), async () => {
    const goal = await readGoal(from);
    if (!goal || (await readGoal(to))) return;
    await writeGoal(to, goal);
    await clearGoal(from);
  });
}

export function createGoal(sessionId: string, input: GoalInput, now = Date.now()): Promise<SessionGoal> {
  return serial(goalKey(sessionId), async () => {
    const objective = goalText(input.objective);
    if (!objective) throw new Refusal('objective_required');
    // Not `readGoal`: a goal that only could not be read must not be replaced.
    const current = await storedGoal(sessionId);
    if (current?.status === 'active' || current?.status === 'paused')
      throw new Refusal('goal_exists', undefined, { goal: goalView(current) });
    return writeGoal(sessionId, {
      id: nextId(current),
      objective,
      acceptance: goalText(input.acceptance),
      maxRounds: clampRounds(input.maxRounds),
      status: 'active',
      rounds: [],
      createdAt: now,
      updatedAt: now,
      lastRoundAt: 0,
    });
  });
}

function nextId(replaced: SessionGoal | null): string {
  const number = Number(replaced?.id.replace(/^g/, '')) + 1;
  return `g${number > 0 && Number.isFinite(number) ? number : 1}`;
}

/** Applies what the user does with the goal. `patch` counts for an edit alone. */
export function updateGoal(
  sessionId: string,
  action: string,
  patch: GoalInput = {},
  now = Date.now(),
): Promise<SessionGoal> {
  return serial(goalKey(sessionId), async () => {
    const goal = await existingGoal(sessionId);
    if (!isAction(action)) throw new Refusal('bad_action');
    return writeGoal(sessionId, { ...goal, ...ACTIONS[action](goal, patch), updatedAt: now });
  });
}

/** Adds a finished round, whatever the goal's status: the page may have paused it while the round was running. */
export function recordRound(
  sessionId: string,
  report: RoundInput,
  now = Date.now(),
): Promise<{ goal: SessionGoal; round: GoalRound; limitReached: boolean }> {
  return serial(goalKey(sessionId), async () => {
    const before = await existingGoal(sessionId);
    const round = goalRound({ ...report }, before.rounds.length + 1, now);
    const goal = await writeGoal(sessionId, {
      ...before,
      rounds: [...before.rounds, round],
      status: round.done ? 'completed' : before.status,
      lastRoundAt: now,
      updatedAt: now,
    });
    return { goal, round, limitReached: goal.status === 'active' && outOfRounds(goal) };
  });
}

async function existingGoal(sessionId: string): Promise<SessionGoal> {
  const goal = await readGoal(sessionId);
  if (!goal) throw new Refusal('goal_not_found');
  return goal;
}

type Change = (goal: SessionGoal, patch: GoalInput) => Partial<SessionGoal>;

const ACTIONS: Record<GoalAction, Change> = {
  pause({ status }) {
    if (status !== 'active') throw new Refusal('goal_not_active');
    return { status: 'paused' };
  },
  /** A goal that is out of rounds gets one more. */
  resume(goal) {
    const out = outOfRounds(goal);
    if (goal.status !== 'paused' && !(goal.status === 'active' && out)) throw new Refusal('goal_not_pausable');
    return { status: 'active', ...(out ? { maxRounds: clampRounds(goal.rounds.length + 1) } : {}) };
  },
  abandon: () => ({ status: 'abandoned' }),
  complete: () => ({ status: 'completed' }),
  edit(goal, patch) {
    const changes: Partial<SessionGoal> = {};
    if (patch.objective !== undefined) {
      changes.objective = goalText(patch.objective);
      if (!changes.objective) throw new Refusal('objective_required');
    }
    if (patch.acceptance !== undefined) changes.acceptance = goalText(patch.acceptance);
    if (patch.maxRounds !== undefined) changes.maxRounds = wholeRounds(patch.maxRounds);
    if (goal.status === 'paused') changes.status = 'active';
    return changes;
  },
};

function isAction(action: string): action is GoalAction {
  return Object.hasOwn(ACTIONS, action);
}

function wholeRounds(value: unknown): number {
  const rounds = numberOf(value);
  const { min, max } = GOAL_MAX_ROUNDS;
  if (!Number.isInteger(rounds) || rounds < min || rounds > max) throw new Refusal('bad_max_rounds');
  return rounds;
}
