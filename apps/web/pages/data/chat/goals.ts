import type { GoalAction, GoalRoundReport, GoalText } from '#contracts/goals';
import * as calls from '#contracts/goals';
import { askGateway } from '../gateway.ts';

export const sessionGoal = (id: string) => askGateway(calls.sessionGoal, { id });
export const setGoal = (id: string, goal: GoalText) => askGateway(calls.setGoal, { id }, goal);
export const changeGoal = (id: string, action: GoalAction, edit?: GoalText) =>
  askGateway(calls.changeGoal, { id }, { action, ...edit });
export const recordRound = (id: string, round: GoalRoundReport) => askGateway(calls.recordRound, { id }, round);
