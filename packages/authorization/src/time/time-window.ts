/*
 * Judges whether an instant falls within the allowed hours of an allowed day. Each window is
 * validated, then the day on which it began is found, and only then is the calendar asked what
 * kind of day that was. That day, not the current date, decides about rules and exclusions. Faults
 * in a window or its calendar become results with reason 'config_error' and `matched` false, so
 * callers must read the result and not wait for an exception.
 */
import { asRecord, deepFreeze, describeError, isAbsent, isRecord } from '#common';
import {
  type Calendar,
  type CalendarDay,
  type TimeWindow,
  WINDOW_RULES,
  type WindowCheck,
  type WindowEvaluation,
} from '#contracts/authorization';
import { AuthorizationConfigError } from '../fault.ts';
import { oneOf, plainText, shown } from '../values.ts';
import { addDays, formatClock, type LocalParts, localParts, parseClock } from './business-time.ts';
import { type CalendarTable, classifyDay, normalizeCalendar, normalizeDateList, resolveCalendar } from './calendar.ts';

/** A window that was checked, with the minutes of the day that are compared. */
export interface CompiledWindow extends Required<TimeWindow> {
  readonly fromMin: number;
  readonly toMin: number;
  readonly crossMidnight: boolean;
}

export interface WindowContext {
  /** The system's time when absent. */
  nowMs?: unknown;
  calendars?: CalendarTable | null;
}

export function validateTimeWindow(window: unknown): CompiledWindow {
  if (!isRecord(window)) throw new AuthorizationConfigError('时间窗必须是对象');
  const fromMin = parseClock(window.from, '时间窗 from');
  const toMin = parseClock(window.to, '时间窗 to');
  // Equal ends could mean an empty window or a full day, so neither is assumed.
  if (fromMin === toMin) {
    throw new AuthorizationConfigError(
      `时间窗 from 与 to 相同（'${window.from}'），语义歧义；跨零点请写 '22:00'→'04:00'，全天请写 '00:00'→'23:59'`,
    );
  }
  const rule = oneOf(window.rule ?? 'every_day', WINDOW_RULES, '时间窗 rule');
  const calendarId = plainText(window.calendarId);
  if (!calendarId) throw new AuthorizationConfigError('时间窗缺少 calendarId（不允许隐式使用默认日历）');
  const customDates = normalizeDateList(window.customDates, '时间窗 customDates');
  const excludeDates = normalizeDateList(window.excludeDates, '时间窗 excludeDates');
  if (rule === 'custom_dates') requireDates(customDates);
  // Times are written out again from the minutes, so a second validation gives the same outcome.
  // For 22:00→00:00 the minutes are 1320 and 0, which makes crossMidnight true.
  return deepFreeze({
    from: formatClock(fromMin),
    to: formatClock(toMin),
    rule,
    calendarId,
    customDates,
    excludeDates,
    fromMin,
    toMin,
    crossMidnight: fromMin > toMin,
  });
}

export const normalizeTimeWindow = validateTimeWindow;

/**
 * Called at validation and again in matchesRule, which also accepts windows that were never
 * validated.
 */
function requireDates(dates: unknown): readonly unknown[] {
  if (Array.isArray(dates) && dates.length > 0) return dates;
  throw new AuthorizationConfigError("rule='custom_dates' 时必须提供非空 customDates");
}

/** Whether a day is one of those that the window's rule admits; excluded dates are not looked at. */
export function matchesRule(
  calendar: unknown,
  window: { rule: unknown; customDates?: readonly string[] },
  day: string | CalendarDay,
): boolean {
  const known = normalizeCalendar(calendar);
  const { date, kind } = typeof day === 'string' ? classifyDay(known, day) : day;
  switch (window.rule) {
    case 'every_day':
      return true;
    case 'workday':
      return kind === 'workday';
    case 'holiday':
      // A day of rest that is not a listed holiday counts only if the calendar's flag says so.
      return kind === 'holiday' || (kind === 'restday' && known.restdaysUseHolidayRule);
    case 'custom_dates':
      return requireDates(window.customDates).includes(date);
    default:
      throw new AuthorizationConfigError(`未知的时间窗规则 '${shown(window.rule)}'`);
  }
}

/** The day on which the window began that holds the instant: for 02:00 in 22:00→04:00 it is the day before. */
export function attributeWindowDay(window: CompiledWindow, local: LocalParts): string | null {
  const { minutesOfDay: minute, dateStr: today } = local;
  // The start is included and the end is not: 00:00→04:00 admits minute 239 and refuses minute
  // 240.
  if (!window.crossMidnight) return minute >= window.fromMin && minute < window.toMin ? today : null;
  if (minute >= window.fromMin) return today;
  // Before today's start but also before the end means that the window opened yesterday. For
  // 22:00→04:00, 02:00 is minute 120, below 240; 12:00 is minute 720, which is below 1320 but not
  // below 240, so it gives null.
  return minute < window.toMin ? addDays(today, -1) : null;
}

/** Judges one window. A malformed window or an unknown calendar never matches, and never raises. */
export function evaluateTimeWindow(window: unknown, context: WindowContext = {}): WindowEvaluation {
  const instant = context.nowMs ?? Date.now();
  let compiled: CompiledWindow;
  try {
    compiled = validateTimeWindow(window);
  } catch (error) {
    return malformed(window, error);
  }
  const local = localParts(instant);
  const now = `${local.dateStr} ${local.clock}`;
  const { calendarId, rule, from, to, crossMidnight } = compiled;
  const attributionDay = attributeWindowDay(compiled, local);
  // Outside the hours the calendar is not consulted, so an unknown calendarId shows up only while
  // the window is open.
  const { reason, message, calendarDay, error }: Verdict = attributionDay
    ? judgeDay(compiled, attributionDay, context.calendars)
    : { reason: 'outside', message: `当前上海时间 ${now}（${local.weekdayName}）不在窗口 ${from}→${to} 内` };
  return {
    matched: reason === 'ok',
    reason,
    message,
    attributionDay,
    calendarId,
    rule,
    from,
    to,
    crossMidnight,
    calendarDay: calendarDay ?? null,
    now,
    error: error ?? null,
  };
}

type Verdict = Pick<WindowEvaluation, 'reason' | 'message'> & { calendarDay?: CalendarDay; error?: unknown };

function judgeDay(window: CompiledWindow, day: string, calendars: WindowContext['calendars']): Verdict {
  let calendar: Calendar;
  try {
    calendar = resolveCalendar(calendars, window.calendarId);
  } catch (error) {
    return { reason: 'config_error', message: `日历解析失败：${describeError(error)}`, error };
  }
  const calendarDay = classifyDay(calendar, day);
  const { weekdayName, kind } = calendarDay;
  // Exclusions come before the rule, so a date in both customDates and excludeDates is refused.
  if (window.excludeDates.includes(day)) {
    return { reason: 'outside', message: `归属日 ${day} 在 excludeDates 中，按排除处理`, calendarDay };
  }
  if (!matchesRule(calendar, window, calendarDay)) {
    const message = `归属日 ${day}（${weekdayName}/${kind}）不满足 rule='${window.rule}'`;
    return { reason: 'outside', message, calendarDay };
  }
  const message = `命中窗口 ${window.from}→${window.to}（rule='${window.rule}'），归属日 ${day}`;
  return { reason: 'ok', message, calendarDay };
}

/**
 * Works from the raw input, so it echoes only calendarId and rule, as text. Each is null when
 * absent or empty, and `shown` keeps a value that cannot become text from raising a second error.
 */
function malformed(window: unknown, error: unknown): WindowEvaluation {
  const given = asRecord(window);
  const named = (value: unknown) => (isAbsent(value) ? null : shown(value) || null);
  return {
    matched: false,
    reason: 'config_error',
    message: `时间窗配置非法：${describeError(error)}`,
    attributionDay: null,
    calendarId: named(given.calendarId),
    rule: named(given.rule),
    calendarDay: null,
    error,
  };
}

/** Judges the windows of one grant: any one may admit the instant, and no window at all restricts nothing. */
export function evaluateTimeWindows(windows: unknown, context: WindowContext = {}): WindowCheck {
  // A single window is treated as a list of one. Absent and '' entries are dropped first, so
  // `index` and `matchedIndex` are positions in this filtered list: after a leading null, the next
  // window has index 0.
  const list = (Array.isArray(windows) ? windows : [windows]).filter((window) => !isAbsent(window) && window !== '');
  // Read once, so that every window is judged at the same instant.
  const nowMs = context.nowMs ?? Date.now();
  if (list.length === 0) {
    return {
      matched: true,
      attributionDay: localParts(nowMs).dateStr,
      matchedIndex: -1,
      results: [],
      message: '未配置时间窗，不限制调用时段',
      error: null,
    };
  }
  const results = list.map((window, index) => ({ index, ...evaluateTimeWindow(window, { ...context, nowMs }) }));
  const admitting = results.find((result) => result.matched);
  // The first that admits wins, and faults in other windows stay in `results` without becoming an
  // error of the whole.
  if (admitting) {
    const { attributionDay, index: matchedIndex, calendarId, message } = admitting;
    return { matched: true, attributionDay, matchedIndex, calendarId: calendarId!, results, message, error: null };
  }
  // When nothing admits, configuration faults push aside the messages of windows that were merely
  // outside, and the first fault supplies `error`.
  const broken = results.filter((result) => result.reason === 'config_error');
  return {
    matched: false,
    attributionDay: results[0]!.attributionDay,
    matchedIndex: -1,
    results,
    message: (broken.length ? broken : results).map((result) => result.message).join('；'),
    error: broken[0]?.error ?? null,
  };
}
