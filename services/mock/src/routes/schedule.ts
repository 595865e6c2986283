import { describeError, textOf } from '#common';
import type { DueList } from '#contracts/schedules';
import type { RouteContext, RouteSpec } from '#server';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import {
  consumeDue,
  notePresence,
  reportRun,
  resetRunnerState,
  runnerState,
  startScheduler,
  tickOnce,
} from '../schedules/schedule-runner.ts';
import { removeSchedule } from '../schedules/schedule-store.ts';
import {
  checkExpression,
  createTask,
  editTask,
  enableTask,
  listTasks,
  NOT_FOUND,
  runTask,
  scheduleSettings,
  type TaskOutcome,
  type TaskRefusal,
  taskView,
} from '../schedules/schedule-tasks.ts';

export const routes: RouteSpec[] = [
  answerRoute('GET', '/schedules', () => success(listTasks())),
  answerRoute('GET', '/schedules/validate', ({ query }) => success(checkExpression(query.expr ?? ''))),
  answerRoute('GET', '/schedules/due', ({ query }) => success(takeDue(query.sessionId ?? ''))),
  answerRoute('POST', '/client/presence', notePage),
  answerRoute('POST', '/schedules', ({ body }) => answerOf(createTask(body ?? {}))),
  answerRoute('PUT', '/schedules/:id', ({ params, body }) => answerOf(editTask(params.id!, body ?? {}))),
  answerRoute('DELETE', '/schedules/:id', ({ params }) =>
    removeSchedule(params.id!) ? success({ removed: true }) : answerOf(NOT_FOUND),
  ),
  answerRoute('POST', '/schedules/:id/run', ({ params }) =>
    answerOf(runTask(params.id!), { note: '已排入执行队列，回到对话页会立刻跑一轮' }),
  ),
  answerRoute('POST', '/schedules/:id/enable', ({ params, body }) =>
    answerOf(enableTask(params.id!, Boolean(body?.enabled))),
  ),
  answerRoute('POST', '/schedules/:id/report', ({ params, body }) => {
    const item = reportRun(params.id!, body ?? {});
    return answerOf(item ? { ok: true, item } : NOT_FOUND);
  }),
  answerRoute('POST', '/schedules/reset-runner', () => {
    resetRunnerState();
    return success(runnerState());
  }),
];

startScheduler();

function takeDue(sessionId: string): DueList {
  const { enabled, timezone } = scheduleSettings();
  if (!enabled) return { items: [], disabled: true };
  if (sessionId) notePresence(sessionId);
  return { items: consumeDue(), timezone, at: Date.now() };
}

/** The chat page says that it is open; what has come due need not wait for the next step of the timer. */
function notePage({ body }: RouteContext): Answer {
  notePresence(textOf(body?.sessionId));
  try {
    tickOnce({ present: true });
  } catch (error) {
    console.warn(`[davudov-schedule] 心跳触发的一拍失败：${describeError(error)}`);
  }
  return success(runnerState());
}

const STATUS: Partial<Record<TaskRefusal['reason'], number>> = {
  schedule_not_found: 404,
  disabled: 409,
  too_many_schedules: 409,
};

function answerOf(outcome: TaskOutcome, more: { note?: string } = {}): Answer {
  if (outcome.ok) return success({ item: taskView(outcome.item), ...more });
  const { ok: _, message, ...why } = outcome;
  return refuse(STATUS[why.reason] ?? 400, message, why);
}
