/*
 * Carries out what users ask of scheduled tasks: list, check, create, edit, switch, run and
 * remove. Requests to create or edit are first turned into checked values by `normalizeSubmit`,
 * and a failed check throws a `Refusal` before anything is written. Creating, editing and
 * switching then go through `plan`, which clears what was waiting and sets the next run, while
 * running by hand goes straight to `store`. The tasks themselves are held by the schedule store,
 * and the switch and time zone come from the settings of the built-in abilities.
 */
import { installRoot, numberOf, Refusal, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type {
  ScheduleCheck,
  ScheduleItem,
  ScheduleList,
  ScheduleTiming,
  ScheduleView,
  TaskRequest,
} from '#contracts/schedules';
import { readBuiltinConfig } from '#runtime';
import { everyRule, formatAt, isTimeZone, nextRun, parseSchedule } from '../schedule-cron.ts';
import { computeNextAt, ruleOf, runnerState } from '../schedule-runner.ts';
import {
  findSchedule,
  loadSchedules,
  MAX_ITEMS,
  NAME_MAX,
  newScheduleId,
  removeSchedule,
  scheduleDamage,
  upsertSchedule,
} from '../schedule-store.ts';
import * as variables from '../variables.ts';

const PROMPT_MAX = 4000;

/** What a request says of a task. */
export type TaskInput = Unchecked<TaskRequest>;

/** The switch and the time zone of scheduled tasks, as set with the built-in abilities. */
export function scheduleSettings(): { enabled: boolean; timezone: string } {
  return readBuiltinConfig(installRoot()).schedule;
}

export function listTasks(): ScheduleList {
  const { enabled, timezone } = scheduleSettings();
  const items = loadSchedules().items.map(taskView);
  const storePath = variables.schedulesFile() || 'var/schedules.json';
  return { enabled, timezone, items, runner: runnerState(), storePath, ...scheduleDamage() };
}

export function taskView(item: ScheduleItem): ScheduleView {
  const rule = ruleOf(item);
  const cron = item.kind === 'cron' ? item.expression : '';
  // A stored cron text that cannot be read is shown as it is, so that the user can see what to
  // correct.
  const label = rule.ok ? rule.label : cron;
  return {
    id: item.id,
    name: item.name,
    prompt: item.prompt,
    kind: item.kind,
    expression: cron || label,
    label,
    everyMinutes: item.kind === 'every' ? item.everyMinutes : 0,
    cron,
    timezone: item.timezone,
    enabled: item.enabled,
    nextAt: item.nextAt,
    nextText: isTimeZone(item.timezone) ? formatAt(item.nextAt, item.timezone) : unknownZone(item),
    lastRunAt: item.lastRunAt,
    lastRunText: formatAt(item.lastRunAt, item.timezone),
    lastStatus: item.lastStatus,
    lastResult: item.lastResult,
    pendingAt: item.pending?.at ?? 0,
    missedAt: item.missed?.at ?? 0,
  };
}

/**
 * The advice holds because `normalizeSubmit` takes the zone from the settings on every save,
 * whatever zone the task had.
 */
function unknownZone({ timezone }: ScheduleItem): string {
  return `无法计算：时区「${timezone}」不存在，重新保存这个任务即可改用设置里的时区`;
}

/** What a rule would do, for somebody who is still typing it. */
export function checkExpression(text: string, now = Date.now()): ScheduleCheck {
  const rule = parseSchedule(text);
  if (!rule.ok) return { ok: false, message: rule.message, examples: rule.examples };
  const { kind, expression, label } = rule;
  const { timezone } = scheduleSettings();
  // No anchor is passed, so an interval is counted from now: "每 15 分钟" checked at 10:00 shows
  // 10:15.
  const nextAt = nextRun(rule, now, timezone);
  return { ok: true, kind, expression, label, nextAt, nextText: formatAt(nextAt, timezone) };
}

export function createTask(input: TaskInput, now = Date.now()): ScheduleItem {
  if (!scheduleSettings().enabled) {
    throw new Refusal('disabled', '定时任务已在「设置 → 内置能力」里关闭，先打开再来新建');
  }
  if (loadSchedules().items.length >= MAX_ITEMS) {
    throw new Refusal('too_many_schedules', `定时任务最多 ${MAX_ITEMS} 个，先删掉不用的再来新建`);
  }
  const task = normalizeSubmit(input);
  // `as const` keeps the empty status from widening to any string, which the type of the task
  // would not accept.
  const history = { createdAt: now, anchorAt: now, lastRunAt: 0, lastStatus: '', lastResult: '' } as const;
  // Nothing is awaited between choosing the id and storing the task, so two requests cannot be
  // given the same id.
  return plan({ id: newScheduleId(), ...task, ...history }, now);
}

/** What the request leaves out stays as it is. The times are read in the zone that is set now. */
export function editTask(id: string, input: TaskInput, now = Date.now()): ScheduleItem {
  const item = taskOf(id);
  const { name, prompt, enabled, createdAt, anchorAt, lastRunAt, lastStatus, lastResult } = item;
  // Only undefined means left out. A null is a rule that was given, and it is checked like one.
  const keepsRule = input.everyMinutes === undefined && input.expression === undefined;
  const rule = item.kind === 'every' ? { everyMinutes: item.everyMinutes } : { expression: item.expression };
  // Later members win, so the request overrides the stored values. The stored rule is added only
  // when the request has none: a kept `everyMinutes` of 15 would otherwise beat a new expression,
  // since `submittedTiming` looks at the interval first.
  const task = normalizeSubmit({ name, prompt, enabled, ...(keepsRule ? rule : {}), ...input });
  const history = { createdAt, anchorAt: anchorAt || now, lastRunAt, lastStatus, lastResult };
  return plan({ id, ...task, ...history }, now);
}

/**
 * Goes through `plan` even when the switch does not change, so a waiting run is dropped and the
 * next one is computed again. Unlike an edit, it keeps the task's own time zone.
 */
export function enableTask(id: string, enabled: boolean, now = Date.now()): ScheduleItem {
  return plan({ ...taskOf(id), enabled }, now);
}

/** Lets a task run as soon as the chat page asks, whether or not it is switched on. */
export function runTask(id: string, now = Date.now()): ScheduleItem {
  // Bypasses `plan`, which would clear `pending` again. The next planned run stays as it was.
  return store({ ...taskOf(id), pending: { at: now }, lastStatus: 'pending', lastRunAt: now, updatedAt: now });
}

export function removeTask(id: string): { removed: true } {
  if (removeSchedule(id).removed) return { removed: true };
  throw unknownTask();
}

function taskOf(id: string): ScheduleItem {
  const item = findSchedule(id);
  if (item) return item;
  throw unknownTask();
}

export function unknownTask(): Refusal {
  return new Refusal('schedule_not_found');
}

type Planned = 'updatedAt' | 'nextAt' | 'pending' | 'missed';
/**
 * The condition applies `Omit` to each kind of task separately. Used on the union directly, it
 * would keep only the members that both kinds share and lose `everyMinutes` and `expression`.
 */
type Unplanned<T> = T extends ScheduleItem ? Omit<T, Planned> : never;

/** Stores a task that begins anew: what waited is dropped, and only the times after now count. */
function plan(task: Unplanned<ScheduleItem>, now: number): ScheduleItem {
  const item: ScheduleItem = { ...task, updatedAt: now, nextAt: 0, pending: null, missed: null };
  // The next run is computed from the completed task. One that is switched off keeps 0, which
  // stands for no run.
  return store(item.enabled ? { ...item, nextAt: computeNextAt(item, now) } : item);
}

function store(item: ScheduleItem): ScheduleItem {
  upsertSchedule(item);
  return item;
}

type Submitted = ScheduleTiming & Pick<ScheduleItem, 'name' | 'prompt' | 'timezone' | 'enabled'>;

function normalizeSubmit(input: TaskInput): Submitted {
  const [name, prompt] = [textOf(input.name), textOf(input.prompt)];
  if (!name) throw new Refusal('name_required', '给这个定时任务起个名字');
  if (name.length > NAME_MAX) throw new Refusal('name_too_long', `名字最多 ${NAME_MAX} 个字`);
  if (!prompt) throw new Refusal('prompt_required', '要写清楚到点让模型做什么');
  if (prompt.length > PROMPT_MAX) throw new Refusal('prompt_too_long', `提示词最多 ${PROMPT_MAX} 字`);
  const timing = submittedTiming(input);
  // A new task is switched on unless the request says otherwise. An edit never gets this default
  // for a task that is off, because `editTask` passes the stored value along.
  const enabled = input.enabled === undefined || Boolean(input.enabled);
  return { name, prompt, ...timing, timezone: scheduleSettings().timezone, enabled };
}

function submittedTiming({ everyMinutes, expression }: TaskInput): ScheduleTiming {
  // A given interval decides alone, and the expression is then not even read. `everyRule` refuses
  // fractions such as 2.5 and whatever lies outside 1 to 1440.
  if (everyMinutes !== undefined) {
    const rule = everyRule(numberOf(everyMinutes));
    if (rule.ok) return { kind: 'every', everyMinutes: rule.everyMinutes };
    throw new Refusal(rule.error, rule.message, { examples: ['每 30 分钟'] });
  }
  const rule = parseSchedule(textOf(expression));
  if (!rule.ok) {
    const { error, message, detail, examples } = rule;
    throw new Refusal(error, message, { detail, examples });
  }
  // An interval typed in words is stored as a number, just like one sent as `everyMinutes`. Other
  // phrases are stored as cron, so "每天 9:00" is kept as `0 9 * * *`.
  if (rule.kind === 'every') return { kind: 'every', everyMinutes: rule.everyMinutes };
  return { kind: 'cron', expression: rule.expression };
}
