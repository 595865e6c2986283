import { cutUnits, isRecord, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { TurnRequest } from '#contracts/chat';

/**
 * Who sent a stored user message when the user did not type it: a goal's round, a scheduled task. The mark stands
 * before the text, where old databases and readers take it for part of the text; the replay turns it into fields.
 */
export interface SourceMarks {
  goal?: { goalId: string; round: number; objective: string };
  schedule?: { id: string; name: string; at: number; missed: boolean };
}

const SCHEDULE_MARK = '<!--davudov-schedule-->';
const GOAL_MARK_RE = /^<!--davudov-goal:([^:]+):(\d+)-->/;

/** The marks that a turn request asks for. */
export function marksOf(request: Unchecked<TurnRequest>): SourceMarks {
  const marks: SourceMarks = {};
  const { goal, schedule } = request;
  if (isRecord(goal) && textOf(goal.goalId)) {
    const round = goalRound(goal.round);
    marks.goal = { goalId: cleanGoalId(textOf(goal.goalId)), round, objective: textOf(goal.objective) };
  }
  if (request.source === 'schedule' && isRecord(schedule) && textOf(schedule.id)) {
    const { id, name, at, missed } = schedule;
    marks.schedule = { id: textOf(id), name: textOf(name), at: Number(at) || 0, missed: missed === true };
  }
  return marks;
}

/** Rounds count from 1; any other number would make a mark that nobody can read back. */
function goalRound(value: unknown): number {
  const round = Math.trunc(Number(value));
  return Number.isSafeInteger(round) && round >= 1 ? round : 1;
}

function cleanGoalId(id: string): string {
  return id.replace(/[^A-Za-z0-9_-]/g, '');
}

export function markUserText(text: string, { goal, schedule }: SourceMarks): string {
  const goalMark = goal?.goalId ? `<!--davudov-goal:${goal.goalId}:${goal.round}-->` : '';
  return goalMark + (schedule ? SCHEDULE_MARK : '') + text;
}

export function splitUserText(text: string): {
  text: string;
  goal: { goalId: string; round: number } | null;
  schedule: boolean;
} {
  const mark = GOAL_MARK_RE.exec(text);
  const rest = mark ? text.slice(mark[0].length) : text;
  const schedule = rest.startsWith(SCHEDULE_MARK);
  return {
    text: schedule ? rest.slice(SCHEDULE_MARK.length) : rest,
    goal: mark && { goalId: mark[1]!, round: Number(mark[2]) || 1 },
    schedule,
  };
}

/** The words shown for a turn that no user typed, when its sender gave none; empty for an ordinary turn. */
export function labelOf({ goal, schedule }: SourceMarks): string {
  if (schedule) return scheduleUserLabel(schedule.name);
  return goal ? goalContinueLabel(goal) : '';
}

export function scheduleUserLabel(name: string): string {
  return name.trim() ? `定时任务：${name.trim()}` : '定时任务';
}

export function goalContinueLabel({ objective }: { objective: string }): string {
  return objective.trim() ? `继续目标：${cutUnits(objective.trim(), 40)}` : '继续目标';
}
