import { call } from './call.ts';

/** All times are whole milliseconds since 1970. */

export const GOAL_STATUS = ['active', 'paused', 'completed', 'abandoned'] as const;
export type GoalStatus = (typeof GOAL_STATUS)[number];

/** How many rounds a goal may take. */
export const GOAL_MAX_ROUNDS = { min: 1, max: 20, default: 8 } as const;
export type GoalLimits = typeof GOAL_MAX_ROUNDS;

/** What a chat session works towards, round by round. The chat page sends the rounds; the gateway only keeps count. */
export interface SessionGoal {
  /** `g1` for the session's first goal, then `g2` … */
  id: string;
  objective: string;
  /** When it counts as reached; may be empty. */
  acceptance: string;
  maxRounds: number;
  status: GoalStatus;
  rounds: GoalRound[];
  createdAt: number;
  updatedAt: number;
  /** 0 before the first round. */
  lastRoundAt: number;
}

export interface GoalRound {
  /** From 1. */
  n: number;
  at: number;
  /** The model said that the goal is reached. */
  done: boolean;
  reason: string;
  summary: string;
}

export interface GoalView extends SessionGoal {
  /** Recorded rounds. */
  round: number;
  /** Still active, but out of rounds. */
  limitReached: boolean;
  /** One more round may be sent. */
  canContinue: boolean;
}

export type GoalAction = 'pause' | 'resume' | 'abandon' | 'complete' | 'edit';

export type GoalText = Pick<SessionGoal, 'objective' | 'acceptance' | 'maxRounds'>;

/** What the page says of a round that has ended. */
export type GoalRoundReport = Pick<GoalRound, 'done' | 'reason' | 'summary'>;

/** What is told of a session's goal. */
export interface GoalReply {
  /** Null when the session has none. */
  goal: GoalView | null;
  limits: GoalLimits;
}

export interface GoalRoundReply extends GoalReply {
  limitReached: boolean;
  round: GoalRound;
}

/** What the model said at the end of a round's answer. */
export interface GoalVerdict {
  done: boolean;
  reason: string;
  /** The answer holds a verdict at all. */
  parsed: boolean;
  /** How it was written; empty when there is none. */
  source: 'prefix' | 'mark' | 'fence' | '';
}

export const sessionGoal = call<null, GoalReply>('GET', '/sessions/:id/goal');
export const setGoal = call<GoalText, GoalReply>('POST', '/sessions/:id/goal');

/** The texts count for `edit` alone. */
export const changeGoal = call<{ action: GoalAction } & Partial<GoalText>, GoalReply>('PATCH', '/sessions/:id/goal');

export const recordRound = call<GoalRoundReport, GoalRoundReply>('POST', '/sessions/:id/goal/round');
