import type { GoalAction, GoalReply, GoalRoundReply } from '#contracts/goals';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

export interface GoalText {
  objective: string;
  acceptance: string;
  maxRounds: number;
}

/** What the page says of a round that has ended. */
export interface GoalRoundReport {
  done: boolean;
  reason: string;
  summary: string;
}

export function sessionGoal(sessionId: string): Promise<Reply<GoalReply>> {
  return askGateway(path`/sessions/${sessionId}/goal`);
}

export function setGoal(sessionId: string, goal: GoalText): Promise<Reply<GoalReply>> {
  return askGateway(path`/sessions/${sessionId}/goal`, { body: goal });
}

export function changeGoal(sessionId: string, action: GoalAction, edit?: GoalText): Promise<Reply<GoalReply>> {
  return askGateway(path`/sessions/${sessionId}/goal`, { method: 'PATCH', body: { action, ...edit } });
}

export function recordRound(sessionId: string, round: GoalRoundReport): Promise<Reply<GoalRoundReply>> {
  return askGateway(path`/sessions/${sessionId}/goal/round`, { body: round });
}
