import type { ServerResponse } from 'node:http';
import { describeError, type RouteContext, type RouteSpec, textOf } from '#common';
import type { DueList } from '#contracts/schedules';
import { rawRoute, sendJson, sendOk } from '../http.ts';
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
  rawRoute('GET', '/schedules', ({ res }) => sendOk(res, listTasks())),
  rawRoute('GET', '/schedules/validate', ({ res, query }) => sendOk(res, checkExpression(query.expr ?? ''))),
  rawRoute('GET', '/schedules/due', ({ res, query }) => sendOk(res, takeDue(query.sessionId ?? ''))),
  rawRoute('POST', '/client/presence', notePage),
  rawRoute('POST', '/schedules', ({ res, body }) => answer(res, createTask(body ?? {}))),
  rawRoute('PUT', '/schedules/:id', ({ res, params, body }) => answer(res, editTask(params.id!, body ?? {}))),
  rawRoute('DELETE', '/schedules/:id', ({ res, params }) =>
    removeSchedule(params.id!) ? sendOk(res, { removed: true }) : refuse(res, NOT_FOUND),
  ),
  rawRoute('POST', '/schedules/:id/run', ({ res, params }) =>
    answer(res, runTask(params.id!), { note: '已排入执行队列，回到对话页会立刻跑一轮' }),
  ),
  rawRoute('POST', '/schedules/:id/enable', ({ res, params, body }) =>
    answer(res, enableTask(params.id!, Boolean(body?.enabled))),
  ),
  rawRoute('POST', '/schedules/:id/report', ({ res, params, body }) => {
    const item = reportRun(params.id!, body ?? {});
    answer(res, item ? { ok: true, item } : NOT_FOUND);
  }),
  rawRoute('POST', '/schedules/reset-runner', ({ res }) => {
    resetRunnerState();
    sendOk(res, runnerState());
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
function notePage({ res, body }: RouteContext): void {
  notePresence(textOf(body?.sessionId));
  try {
    tickOnce({ present: true });
  } catch (error) {
    console.warn(`[davudov-schedule] 心跳触发的一拍失败：${describeError(error)}`);
  }
  sendOk(res, runnerState());
}

function answer(res: ServerResponse, outcome: TaskOutcome, more: { note?: string } = {}): void {
  if (outcome.ok) sendOk(res, { item: taskView(outcome.item), ...more });
  else refuse(res, outcome);
}

const STATUS: Partial<Record<TaskRefusal['reason'], number>> = {
  schedule_not_found: 404,
  disabled: 409,
  too_many_schedules: 409,
};

function refuse(res: ServerResponse, { ok: _, ...refusal }: TaskRefusal): void {
  const status = STATUS[refusal.reason] ?? 400;
  sendJson(res, status, { code: 4000 + status, ...refusal });
}
