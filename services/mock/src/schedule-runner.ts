import { cutUnits, describeError, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { DueItem, RunnerState, ScheduleItem, ScheduleReport, ScheduleTiming } from '#contracts/schedules';
import {
  type ExpressionError,
  everyRule,
  formatAt,
  isTimeZone,
  nextRun,
  parseSchedule,
  type ScheduleRule,
} from './schedule-cron.ts';
import { findSchedule, instantOf, loadSchedules, persistSchedules, upsertSchedule } from './schedule-store.ts';
import * as variables from './variables.ts';

/**
 * Turns the times of tasks into runs that wait for the chat page. It never starts a turn: without a page nobody would
 * see one, so what comes due meanwhile is noted as missed and caught up once.
 */

/** How long a chat page counts as open after its last sign of life. */
const PRESENCE_FRESH_MS = 45_000;
const RESULT_MAX = 400;
/** A clock that was put back by more than this makes tasks run by the new time; by less, none runs twice for it. */
const CLOCK_SLACK_MS = 5 * 60_000;
/** So many past times of a task are gone through at once; the next tick goes on. */
const RUNS_A_TICK = 20;

const NOTHING_SEEN = { lastPresenceAt: 0, lastPresenceSession: '', lastTickAt: 0, lastTickError: '' };
let seen = { ...NOTHING_SEEN };
let timer: NodeJS.Timeout | null = null;

export function notePresence(sessionId = '', now = Date.now()): { at: number; sessionId: string } {
  seen.lastPresenceAt = now;
  if (sessionId) seen.lastPresenceSession = sessionId;
  return { at: now, sessionId: seen.lastPresenceSession };
}

export function presenceFresh(now = Date.now()): boolean {
  return seen.lastPresenceAt > 0 && Math.abs(now - seen.lastPresenceAt) <= PRESENCE_FRESH_MS;
}

/** Forgets the chat page; the timer keeps running. */
export function resetRunnerState(): void {
  seen = { ...NOTHING_SEEN };
}

export function runnerState(now = Date.now()): RunnerState {
  return { presenceOnline: presenceFresh(now), ...seen, tickMs: variables.scheduleTickMs(), running: timer !== null };
}

export function ruleOf(timing: ScheduleTiming): ScheduleRule | ExpressionError {
  return timing.kind === 'every' ? everyRule(timing.everyMinutes) : parseSchedule(timing.expression);
}

/** The task's first run after a moment; 0 when there is none. */
export function computeNextAt(item: ScheduleItem, after: number): number {
  if (!isTimeZone(item.timezone)) return 0;
  return nextRun(ruleOf(item), after, item.timezone, { everyAnchorMs: item.anchorAt });
}

/** One time of a task that has come. */
type Run = Pick<ScheduleItem, 'id' | 'name'> & { at: number };

/** Looks at every task once, and tells the runs that have come due. */
export function tickOnce({ now = Date.now(), present = presenceFresh(now) } = {}): {
  due: Run[];
  missed: Run[];
  items: ScheduleItem[];
} {
  const before = loadSchedules().items;
  const runs: Run[] = [];
  const items = before.map((item) => (item.enabled ? advance(item, now, present, runs) : item));
  if (items.some((item, i) => item !== before[i])) persistSchedules({ items });
  seen.lastTickAt = now;
  return { due: present ? runs : [], missed: present ? [] : runs, items };
}

/** Of several runs that have come due, only the latest waits: each of them is a turn that somebody pays for. */
function advance(item: ScheduleItem, now: number, present: boolean, runs: Run[]): ScheduleItem {
  if (!item.nextAt || isFromOtherClock(item, now)) {
    const nextAt = computeNextAt(item, now);
    return nextAt ? { ...item, nextAt } : item;
  }
  const status = present ? 'pending' : 'missed';
  let next = item;
  for (let n = 0; n < RUNS_A_TICK && isBehind(next, now); n++) {
    const at = next.nextAt;
    next = { ...next, [status]: { at }, lastStatus: status, lastRunAt: at, nextAt: computeNextAt(item, at) };
    runs.push({ id: item.id, name: item.name, at });
  }
  return next;
}

/** Whether the next run was reckoned while the clock was ahead. */
function isFromOtherClock(item: ScheduleItem, now: number): boolean {
  const next = computeNextAt(item, now + CLOCK_SLACK_MS);
  return next > 0 && item.nextAt > next;
}

/** Whether runs of the task have come due that no tick has looked at. */
function isBehind({ enabled, nextAt }: ScheduleItem, now: number): boolean {
  return enabled && nextAt > 0 && nextAt <= now;
}

/**
 * Hands out every waiting run, each exactly once. A task that is still behind has to wait, or each tick that brings it
 * nearer would start one more turn.
 */
export function consumeDue(): DueItem[] {
  const now = seen.lastTickAt || Date.now();
  const due: DueItem[] = [];
  const items = loadSchedules().items.map((item) => {
    const { pending, missed } = item;
    if (isBehind(item, now) || !(pending || missed)) return item;
    if (pending) due.push(dueItem(item, pending.at, false));
    if (missed) due.push(dueItem(item, missed.at, true));
    return { ...item, pending: null, missed: null };
  });
  if (due.length) persistSchedules({ items });
  return due;
}

function dueItem({ id, name, prompt, enabled, timezone }: ScheduleItem, at: number, missed: boolean): DueItem {
  return { id, name, prompt, at, missed, enabled, timezone, atText: formatAt(at, timezone) };
}

/** Notes how a run went; null for an unknown task. */
export function reportRun(id: string, report: Unchecked<ScheduleReport>, now = Date.now()): ScheduleItem | null {
  const item = findSchedule(id);
  if (!item) return null;
  const reported: ScheduleItem = {
    ...item,
    lastStatus: report.ok === false ? 'failed' : 'ok',
    lastResult: cutUnits(textOf(report.message), RESULT_MAX),
    lastRunAt: instantOf(report.at) || item.lastRunAt || now,
    updatedAt: now,
  };
  upsertSchedule(reported);
  return reported;
}

/** Looks at the tasks again and again, beginning one period from now, unless it already does. */
export function startScheduler(): { started: boolean; tickMs: number } {
  const started = timer === null;
  timer ??= setInterval(timedTick, variables.scheduleTickMs()).unref();
  return { started, tickMs: variables.scheduleTickMs() };
}

export function stopScheduler(): void {
  if (timer) clearInterval(timer);
  timer = null;
}

function timedTick(): void {
  try {
    tickOnce();
    seen.lastTickError = '';
  } catch (error) {
    seen.lastTickError = describeError(error);
    console.warn(`[davudov-schedule] 定时器这一拍失败（不影响网关）：${seen.lastTickError}`);
  }
}
