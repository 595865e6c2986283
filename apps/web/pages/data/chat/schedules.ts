import type {
  DueList,
  RunnerState,
  ScheduleCheck,
  ScheduleList,
  ScheduleReport,
  ScheduleView,
} from '#contracts/schedules';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** What the user says of a scheduled task. */
export type TaskText = Pick<ScheduleView, 'name' | 'expression' | 'prompt'>;

export function scheduleList(): Promise<Reply<ScheduleList>> {
  return askGateway('/schedules');
}

/** Whether a rule can be read, and when it would run next. */
export function checkRule(rule: string, signal?: AbortSignal): Promise<Reply<ScheduleCheck>> {
  return askGateway(path`/schedules/validate?expr=${rule}`, { signal });
}

/** Changes the task with the id, or creates one when there is none. */
export function saveTask(id: string, task: TaskText): Promise<Reply<{ item: ScheduleView }>> {
  return id
    ? askGateway(path`/schedules/${id}`, { method: 'PUT', body: task })
    : askGateway('/schedules', { body: task });
}

/** Lets it run as soon as the chat page asks for work. */
export function runTaskNow(id: string): Promise<Reply<unknown>> {
  return askGateway(path`/schedules/${id}/run`, { method: 'POST' });
}

export function enableTask(id: string, enabled: boolean): Promise<Reply<unknown>> {
  return askGateway(path`/schedules/${id}/enable`, { body: { enabled } });
}

export function deleteTask(id: string): Promise<Reply<unknown>> {
  return askGateway(path`/schedules/${id}`, { method: 'DELETE' });
}

/** A run is handed out once: an answer that comes late must not be thrown away. */
const DUE_MS = 60_000;

/** Tells that a chat page is open, which is where due tasks run. */
export function notePresence(sessionId: string): Promise<Reply<RunnerState>> {
  return askGateway('/client/presence', { body: { sessionId } });
}

/** Takes the runs that wait for the chat page. */
export function dueRuns(sessionId: string): Promise<Reply<DueList>> {
  return askGateway(path`/schedules/due?sessionId=${sessionId}`, { timeoutMs: DUE_MS });
}

export function reportRun(id: string, report: ScheduleReport): Promise<Reply<unknown>> {
  return askGateway(path`/schedules/${id}/report`, { body: report });
}
