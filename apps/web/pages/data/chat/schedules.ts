import * as calls from '#contracts/schedules';
import { askGateway } from '../gateway.ts';

export const scheduleList = () => askGateway(calls.listTasks);
export const checkRule = (expr: string, signal?: AbortSignal) => askGateway(calls.checkRule, {}, { expr }, { signal });

/** Changes the task with the id, or creates one when there is none. */
export const saveTask = (id: string, task: calls.TaskText) =>
  id ? askGateway(calls.editTask, { id }, task) : askGateway(calls.createTask, {}, task);

export const runTaskNow = (id: string) => askGateway(calls.runTask, { id });
export const enableTask = (id: string, enabled: boolean) => askGateway(calls.enableTask, { id }, { enabled });
export const deleteTask = (id: string) => askGateway(calls.deleteTask, { id });

/** A run is handed out once: an answer that comes late must not be thrown away. */
const DUE_MS = 60_000;

export const notePresence = (sessionId: string) => askGateway(calls.notePresence, {}, { sessionId });
export const dueRuns = (sessionId: string) => askGateway(calls.takeDue, {}, { sessionId }, { timeoutMs: DUE_MS });
export const reportRun = (id: string, report: calls.ScheduleReport) => askGateway(calls.reportRun, { id }, report);
