import { describeError, textOf } from '#common';
import type { DueList, RunnerState, ScheduleItem, ScheduleView } from '#contracts/schedules';
import { type RouteContext, route, routeGroup } from '#server';
import { reasonForm } from '../http.ts';
import {
  consumeDue,
  notePresence,
  reportRun,
  resetRunnerState,
  runnerState,
  startScheduler,
  tickOnce,
} from '../schedule-runner.ts';
import {
  checkExpression,
  createTask,
  editTask,
  enableTask,
  listTasks,
  removeTask,
  runTask,
  scheduleSettings,
  taskView,
  unknownTask,
} from '../schedules/tasks.ts';

export const routes = routeGroup({ envelope: reasonForm }, [
  route('GET', '/schedules', {}, listTasks),
  route('GET', '/schedules/validate', {}, ({ query }) => checkExpression(query.expr ?? '')),
  route('GET', '/schedules/due', {}, ({ query }) => takeDue(query.sessionId ?? '')),
  route('POST', '/client/presence', {}, notePage),
  route('POST', '/schedules', {}, ({ body }) => shown(createTask(body ?? {}))),
  route('PUT', '/schedules/:id', {}, ({ params, body }) => shown(editTask(params.id!, body ?? {}))),
  route('DELETE', '/schedules/:id', {}, ({ params }) => removeTask(params.id!)),
  route('POST', '/schedules/:id/run', {}, ({ params }) => ({
    ...shown(runTask(params.id!)),
    note: '已排入执行队列，回到对话页会立刻跑一轮',
  })),
  route('POST', '/schedules/:id/enable', {}, ({ params, body }) =>
    shown(enableTask(params.id!, Boolean(body?.enabled))),
  ),
  route('POST', '/schedules/:id/report', {}, ({ params, body }) => {
    const item = reportRun(params.id!, body ?? {});
    if (item) return shown(item);
    throw unknownTask();
  }),
  route('POST', '/schedules/reset-runner', {}, () => {
    resetRunnerState();
    return runnerState();
  }),
]);

startScheduler();

function shown(item: ScheduleItem): { item: ScheduleView } {
  return { item: taskView(item) };
}

function takeDue(sessionId: string): DueList {
  const { enabled, timezone } = scheduleSettings();
  if (!enabled) return { items: [], disabled: true };
  if (sessionId) notePresence(sessionId);
  return { items: consumeDue(), timezone, at: Date.now() };
}

/** The chat page says that it is open; what has come due need not wait for the next step of the timer. */
function notePage({ body }: RouteContext): RunnerState {
  notePresence(textOf(body?.sessionId));
  try {
    tickOnce({ present: true });
  } catch (error) {
    console.warn(`[davudov-schedule] 心跳触发的一拍失败：${describeError(error)}`);
  }
  return runnerState();
}
