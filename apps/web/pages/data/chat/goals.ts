/*
 * Reads and changes goals through the gateway, with the id among the address values.
 */
import * as calls from '#contracts/goals';
import { askGateway } from '../gateway.ts';

export const sessionGoal = (id: string) => askGateway(calls.sessionGoal, { id });
export const setGoal = (id: string, goal: calls.GoalText) => askGateway(calls.setGoal, { id }, goal);
/**
 * The fields of `edit` are spread beside `action`; without an edit `action` goes alone.
 */
export const changeGoal = (id: string, action: calls.GoalAction, edit?: calls.GoalText) =>
  askGateway(calls.changeGoal, { id }, { action, ...edit });
export const recordRound = (id: string, round: calls.GoalRoundReport) => askGateway(calls.recordRound, { id }, round);
