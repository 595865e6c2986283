/*
 * Serves the scheduled tasks to the chat page: managing them, handing out the runs that wait, and
 * noting that the page is open and how runs went. Loading this module also starts the timer that
 * finds due runs. The timer and the page's heartbeat only mark runs as waiting in the store;
 * takeDue is what empties them out.
 */
import { describeError, textOf } from '#common';
import * as calls from '#contracts/schedules';
import { route, routeGroup, serve } from '#server';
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
  serve(calls.listTasks, {}, listTasks),
  serve(calls.checkRule, {}, ({ query }) => checkExpression(query.expr ?? '')),
  serve(calls.takeDue, {}, ({ query }) => takeDue(query.sessionId ?? '')),
  serve(calls.notePresence, {}, ({ body }) => notePage(textOf(body?.sessionId))),
  serve(calls.createTask, {}, ({ body }) => shown(createTask(body ?? {}))),
  serve(calls.editTask, {}, ({ params, body }) => shown(editTask(params.id, body ?? {}))),
  serve(calls.deleteTask, {}, ({ params }) => removeTask(params.id)),
  serve(calls.runTask, {}, ({ params }) => ({
    ...shown(runTask(params.id)),
    note: '已排入执行队列，回到对话页会立刻跑一轮',
  })),
  serve(calls.enableTask, {}, ({ params, body }) => shown(enableTask(params.id, Boolean(body?.enabled)))),
  serve(calls.reportRun, {}, ({ params, body }) => {
    const item = reportRun(params.id, body ?? {});
    // An id that no task has comes back as null and turns into the same error that other task
    // calls use.
    if (item) return shown(item);
    throw unknownTask();
  }),
  route('POST', '/schedules/reset-runner', {}, () => {
    // This forgets presence and the last tick, not the timer, so the state returned can still say
    // running.
    resetRunnerState();
    return runnerState();
  }),
]);

startScheduler();

function shown(item: calls.ScheduleItem): { item: calls.ScheduleView } {
  return { item: taskView(item) };
}

function takeDue(sessionId: string): calls.DueList {
  const { enabled, timezone } = scheduleSettings();
  // This leaves before consumeDue, so waiting runs stay stored while schedules are off.
  if (!enabled) return { items: [], disabled: true };
  // A poll without a session id still collects runs but does not count as an open page.
  if (sessionId) notePresence(sessionId);
  return { items: consumeDue(), timezone, at: Date.now() };
}

/** The chat page says that it is open; what has come due need not wait for the next step of the timer. */
function notePage(sessionId: string): calls.RunnerState {
  notePresence(sessionId);
  try {
    // A failed step must not fail the heartbeat, which still answers with the state.
    tickOnce({ present: true });
  } catch (error) {
    console.warn(`[davudov-schedule] 心跳触发的一拍失败：${describeError(error)}`);
  }
  return runnerState();
}
