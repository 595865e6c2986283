/*
 * Reads and changes the goal of a chat session. The three writing calls take one path: the store
 * makes the change, `auditGoal` records it, and `replyOf` shapes the reply. The audit comes after
 * the store has accepted, so a refused change is not recorded here as if it had happened. `worded`
 * wraps the whole path and puts any failure into the words for the goal bar.
 */
import type { IncomingMessage } from 'node:http';
import { asRecord, describeError, Refusal, textOf } from '#common';
import * as calls from '#contracts/goals';
import { route, routeGroup, serve } from '#server';
import {
  createGoal,
  GOAL_MAX_ROUNDS,
  type GoalInput,
  goalView,
  type RoundInput,
  readGoal,
  recordRound,
  updateGoal,
} from '../goal-store.ts';
import { parseGoalVerdict } from '../goal-verdict.ts';
import { auditGoal } from '../goals/goal-audit.ts';
import { reasonCodeForm } from '../http.ts';

/** The goal bar shows these as they are. */
const WORDS: Record<string, string> = {
  objective_required: '目标不能为空',
  bad_action: '不认识的动作',
  bad_max_rounds: `最大轮数要在 ${GOAL_MAX_ROUNDS.min}–${GOAL_MAX_ROUNDS.max} 之间`,
  goal_not_found: '这个会话还没有目标',
  goal_exists: '这个会话已经有一个没结束的目标，先「放弃」或「改目标」',
  goal_not_active: '目标当前不在进行中（暂停/已完成/已放弃）',
  goal_not_pausable: '只有暂停中或已到轮数上限的目标才能「继续」',
};
/**
 * The later key wins, so only the message for an empty objective differs when a goal is first set.
 */
const CREATION_WORDS = { ...WORDS, objective_required: '先写一句"要达成什么"' };

export const routes = routeGroup({ envelope: reasonCodeForm }, [
  route('GET', '/goal/verdict', {}, ({ query }) => parseGoalVerdict(query.text ?? '')),
  serve(calls.sessionGoal, {}, async ({ params }) => replyOf(await readGoal(params.id))),
  serve(calls.setGoal, {}, ({ req, params, body }) =>
    worded(create(req, params.id, body ?? {}), '目标保存失败', CREATION_WORDS),
  ),
  serve(calls.changeGoal, {}, ({ req, params, body }) =>
    worded(change(req, params.id, textOf(body?.action), body ?? {}), '目标更新失败'),
  ),
  serve(calls.recordRound, {}, ({ req, params, body }) => worded(addRound(req, params.id, body ?? {}), '轮次记录失败')),
]);

async function create(req: IncomingMessage, id: string, input: GoalInput): Promise<calls.GoalReply> {
  const goal = await createGoal(id, input);
  auditGoal(req, id, 'create', goal);
  return replyOf(goal);
}

async function change(req: IncomingMessage, id: string, action: string, input: GoalInput): Promise<calls.GoalReply> {
  const goal = await updateGoal(id, action, input);
  auditGoal(req, id, action, goal);
  return replyOf(goal);
}

async function addRound(req: IncomingMessage, id: string, report: RoundInput): Promise<calls.GoalRoundReply> {
  const { goal, round, limitReached } = await recordRound(id, report);
  // The round id joins goal and number: round 3 of goal `g1` is `g1#3`. The details come from the
  // stored round and not from the report that was sent in.
  auditGoal(req, id, 'round', goal, {
    round: round.n,
    done: round.done,
    limitReached,
    goalRoundId: `${goal.id}#${round.n}`,
    prevGoalId: goal.id,
  });
  return { ...replyOf(goal), limitReached, round };
}

/**
 * A session without a goal passes null through to `goalView`; the limits are sent in either case.
 */
function replyOf(goal: calls.SessionGoal | null): calls.GoalReply {
  return { goal: goalView(goal), limits: GOAL_MAX_ROUNDS };
}

/** Refuses in the words of the goal bar; whatever else went wrong, the change was not stored. */
function worded<T>(reply: Promise<T>, failed: string, words = WORDS): Promise<T> {
  // The functions passed in are async, so whatever they throw arrives here as a rejection, a
  // failure in the audit step included.
  return reply.catch((error) => {
    const { reason, detail } = error instanceof Refusal ? error : { reason: 'goal_write_failed' };
    // `goal_exists` finds its own sentence. An ordinary error gets the reason `goal_write_failed`,
    // which has none, so the text becomes the `failed` phrase followed by the error's description.
    const message = words[reason] ?? `${failed}：${describeError(error)}`;
    throw new Refusal(reason, message, { reason, ...asRecord(detail) });
  });
}
