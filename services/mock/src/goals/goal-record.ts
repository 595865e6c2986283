import { cutUnits, isRecord, numberOf, recordsIn, textOf } from '#common';
import { GOAL_MAX_ROUNDS, GOAL_STATUS, type GoalRound, type GoalView, type SessionGoal } from '#contracts/goals';

const TEXT_MAX = 500;
const SUMMARY_MAX = 1000;

/** Reads whatever was stored: a damaged member takes its default, so that a goal is only lost with its objective. */
export function normalizeGoal(raw: unknown): SessionGoal | null {
  if (!isRecord(raw)) return null;
  const objective = goalText(raw.objective);
  if (!objective) return null;
  return {
    id: textOf(raw.id) || 'g1',
    objective,
    acceptance: goalText(raw.acceptance),
    maxRounds: clampRounds(raw.maxRounds),
    status: GOAL_STATUS.find((status) => status === raw.status) ?? 'active',
    rounds: recordsIn(raw.rounds).map((round, i) =>
      goalRound(round, numberOf(round.n) || i + 1, numberOf(round.at) || 0),
    ),
    createdAt: numberOf(raw.createdAt) || 0,
    updatedAt: numberOf(raw.updatedAt) || 0,
    lastRoundAt: numberOf(raw.lastRoundAt) || 0,
  };
}

/** One round as its reporter describes it. */
export function goalRound(report: Record<string, unknown>, n: number, at: number): GoalRound {
  return {
    n,
    at,
    done: report.done === true,
    reason: goalText(report.reason),
    summary: cutUnits(textOf(report.summary), SUMMARY_MAX),
  };
}

export function goalText(value: unknown): string {
  return cutUnits(textOf(value), TEXT_MAX);
}

/** A round limit within the allowed range; the usual one when none is given. */
export function clampRounds(value: unknown): number {
  const { min, max, default: usual } = GOAL_MAX_ROUNDS;
  return Math.min(Math.max(numberOf(value) || usual, min), max);
}

export function outOfRounds(goal: SessionGoal): boolean {
  return goal.rounds.length >= goal.maxRounds;
}

export function goalView(goal: SessionGoal | null): GoalView | null {
  if (!goal) return null;
  const active = goal.status === 'active';
  const out = outOfRounds(goal);
  return { ...goal, round: goal.rounds.length, limitReached: active && out, canContinue: active && !out };
}
