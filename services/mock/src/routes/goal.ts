import { describeError, textOf } from '#common';
import { parseGoalVerdict } from '#contracts/goal-verdict';
import { GOAL_MAX_ROUNDS, type GoalReply, type GoalRoundReply, type SessionGoal } from '#contracts/goals';
import type { RouteContext, RouteSpec } from '#server';
import { auditGoal } from '../goals/goal-audit.ts';
import { goalView } from '../goals/goal-record.ts';
import {
  createGoal,
  GoalRefusal,
  type GoalRefusalCode,
  readGoal,
  recordRound,
  updateGoal,
} from '../goals/goal-store.ts';
import { type Answer, answerRoute, success } from '../plane/answer.ts';

export const routes: RouteSpec[] = [
  answerRoute('GET', '/goal/verdict', ({ query }) => success(parseGoalVerdict(query.text ?? ''))),
  answerRoute('GET', '/sessions/:id/goal', async ({ params }) => success(replyOf(await readGoal(params.id!)))),
  answerRoute('POST', '/sessions/:id/goal', (ctx) => answerOf('目标保存失败', create(ctx), CREATE_REFUSALS)),
  answerRoute('PATCH', '/sessions/:id/goal', (ctx) => answerOf('目标更新失败', change(ctx))),
  answerRoute('POST', '/sessions/:id/goal/round', (ctx) => answerOf('轮次记录失败', addRound(ctx))),
];

async function create({ req, params, body }: RouteContext): Promise<GoalReply> {
  const goal = await createGoal(params.id!, body ?? {});
  auditGoal(req, params.id!, 'create', goal);
  return replyOf(goal);
}

async function change({ req, params, body }: RouteContext): Promise<GoalReply> {
  const action = textOf(body?.action);
  const goal = await updateGoal(params.id!, action, body ?? {});
  auditGoal(req, params.id!, action, goal);
  return replyOf(goal);
}

async function addRound({ req, params, body }: RouteContext): Promise<GoalRoundReply> {
  const { goal, round, limitReached } = await recordRound(params.id!, body ?? {});
  auditGoal(req, params.id!, 'round', goal, {
    round: round.n,
    done: round.done,
    limitReached,
    goalRoundId: `${goal.id}#${round.n}`,
    prevGoalId: goal.id,
  });
  return { ...replyOf(goal), limitReached, round };
}

function replyOf(goal: SessionGoal | null): GoalReply {
  return { goal: goalView(goal), limits: GOAL_MAX_ROUNDS };
}

type Refusals = Record<GoalRefusalCode, { status: number; message: string }>;

const REFUSALS: Refusals = {
  objective_required: { status: 400, message: '目标不能为空' },
  bad_action: { status: 400, message: '不认识的动作' },
  bad_max_rounds: { status: 400, message: `最大轮数要在 ${GOAL_MAX_ROUNDS.min}–${GOAL_MAX_ROUNDS.max} 之间` },
  goal_not_found: { status: 404, message: '这个会话还没有目标' },
  goal_exists: { status: 409, message: '这个会话已经有一个没结束的目标，先「放弃」或「改目标」' },
  goal_not_active: { status: 409, message: '目标当前不在进行中（暂停/已完成/已放弃）' },
  goal_not_pausable: { status: 409, message: '只有暂停中或已到轮数上限的目标才能「继续」' },
};
const CREATE_REFUSALS: Refusals = {
  ...REFUSALS,
  objective_required: { status: 400, message: '先写一句"要达成什么"' },
};

async function answerOf(failed: string, reply: Promise<GoalReply>, refusals = REFUSALS): Promise<Answer> {
  try {
    return success(await reply);
  } catch (error) {
    if (!(error instanceof GoalRefusal)) {
      const code = 'goal_write_failed';
      return { status: 500, body: { code, reason: code, message: `${failed}：${describeError(error)}` } };
    }
    const { code, goal } = error;
    const { status, message } = refusals[code];
    return { status, body: { code, reason: code, message, ...(goal ? { goal: goalView(goal) } : {}) } };
  }
}
