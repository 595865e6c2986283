import { call } from './call.ts';
import type { Damaged } from './settings.ts';

/** All times are whole milliseconds since 1970; 0 means none. */

/** When a task runs: by a five-field cron expression, or every so many minutes. */
export type ScheduleTiming = { kind: 'cron'; expression: string } | { kind: 'every'; everyMinutes: number };

/** One scheduled task as it is stored. */
export type ScheduleItem = ScheduleTiming & {
  id: string;
  name: string;
  /** What the model is asked at each run. */
  prompt: string;
  /** IANA name of the zone in which the expression is read. */
  timezone: string;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
  nextAt: number;
  lastRunAt: number;
  lastStatus: ScheduleStatus;
  lastResult: string;
  /** From where the intervals are counted. */
  anchorAt: number;
  /** A run that waits for the chat page. */
  pending: { at: number } | null;
  /** The latest run that came due while no chat page was open. */
  missed: { at: number } | null;
};

/** Empty before the first run. */
export type ScheduleStatus = '' | 'pending' | 'missed' | 'ok' | 'failed';

/** One scheduled task as pages see it. */
export interface ScheduleView {
  id: string;
  name: string;
  prompt: string;
  kind: ScheduleTiming['kind'];
  /** The cron expression, or the interval in words. */
  expression: string;
  /** The rule in words. */
  label: string;
  /** 0 for a cron task. */
  everyMinutes: number;
  /** Empty for an interval. */
  cron: string;
  timezone: string;
  enabled: boolean;
  nextAt: number;
  nextText: string;
  lastRunAt: number;
  lastRunText: string;
  lastStatus: ScheduleStatus;
  lastResult: string;
  pendingAt: number;
  missedAt: number;
}

/** What the user says of a task. */
export type TaskText = Pick<ScheduleView, 'name' | 'expression' | 'prompt'>;

export interface TaskRequest extends TaskText {
  /** Comes before the expression. */
  everyMinutes?: number;
  /** True when left out of a new task. */
  enabled?: boolean;
}

export interface ScheduleList extends Damaged {
  /** Scheduled tasks are switched on in the settings. */
  enabled: boolean;
  timezone: string;
  items: ScheduleView[];
  runner: RunnerState;
  storePath: string;
}

/** What a rule would do, told while the user still types it. */
export type ScheduleCheck =
  | { ok: false; message: string; examples: string[] }
  | {
      ok: true;
      kind: ScheduleTiming['kind'];
      expression: string;
      label: string;
      nextAt: number;
      nextText: string;
    };

/** A run that the chat page is to send as a turn. It is handed out once. */
export interface DueItem {
  id: string;
  name: string;
  prompt: string;
  at: number;
  /** It came due while no chat page was open. */
  missed: boolean;
  /** The task is switched on. One that is off runs only when somebody tells it to. */
  enabled: boolean;
  timezone: string;
  atText: string;
}

export type DueList = { items: DueItem[]; timezone: string; at: number } | { items: []; disabled: true };

export interface RunnerState {
  /** A chat page has been heard of lately. */
  presenceOnline: boolean;
  lastPresenceAt: number;
  lastPresenceSession: string;
  lastTickAt: number;
  /** Empty when the last step went well. */
  lastTickError: string;
  tickMs: number;
  running: boolean;
}

/** How a run went, as the chat page tells it. */
export interface ScheduleReport {
  ok: boolean;
  message: string;
  at?: number;
}

export const listTasks = call<null, ScheduleList>('GET', '/schedules');

/** Whether a rule can be read, and when it would run next. */
export const checkRule = call<{ expr: string }, ScheduleCheck>('GET', '/schedules/validate');

export const createTask = call<TaskRequest, { item: ScheduleView }>('POST', '/schedules');

/** What is left out stays as it is. */
export const editTask = call<Partial<TaskRequest>, { item: ScheduleView }>('PUT', '/schedules/:id');
export const deleteTask = call<null, { removed: true }>('DELETE', '/schedules/:id');

/** Lets it run as soon as the chat page asks for work. */
export const runTask = call<null, { item: ScheduleView; note: string }>('POST', '/schedules/:id/run');
export const enableTask = call<{ enabled: boolean }, { item: ScheduleView }>('POST', '/schedules/:id/enable');

/** Tells that a chat page is open, which is where due tasks run. */
export const notePresence = call<{ sessionId: string }, RunnerState>('POST', '/client/presence');

/** Takes the runs that wait for the chat page. */
export const takeDue = call<{ sessionId: string }, DueList>('GET', '/schedules/due');
export const reportRun = call<ScheduleReport, { item: ScheduleView }>('POST', '/schedules/:id/report');
