/*
 * Checks calendar definitions, tells what kind of day a date is in one, and finds calendars by id
 * in several sorts of table. Everything rests on normalizeCalendar, which yields a frozen calendar
 * and remembers it, so that later passes cost one lookup. A registry checks its entries when they
 * are registered, whereas resolveCalendar checks those of a map, record or list when they are
 * looked up. A calendar that is missing or malformed raises an AuthorizationConfigError instead of
 * falling back to a default.
 */
import { deepFreeze, isAbsent, isRecord } from '#common';
import type { Calendar, CalendarDay } from '#contracts/authorization';
import { AuthorizationConfigError } from '../fault.ts';
import { distinct, plainText, shown } from '../values.ts';
import { dateIsoDow, parseDate, TZ, WEEKDAY_NAMES } from './business-time.ts';

/** Where calendars are looked up by id. The entries of a map or list are checked at the lookup. */
export type CalendarTable =
  CalendarRegistry | ReadonlyMap<string, unknown> | Readonly<Record<string, unknown>> | readonly unknown[];

/**
 * The calendars built by normalizeCalendar, known by object identity. Membership can stand for a
 * finished check only because they are deeply frozen; a spread copy is not a member and is checked
 * again. Being weak, the set does not keep unused calendars in memory.
 */
const normalized = new WeakSet<object>();

/** Checks a calendar definition. A calendar that came from here passes through unchanged. */
export function normalizeCalendar(definition: unknown): Calendar {
  if (!isRecord(definition)) throw new AuthorizationConfigError('日历必须是对象');
  if (normalized.has(definition)) return definition as unknown as Calendar;
  const id = plainText(definition.id);
  if (!id) throw new AuthorizationConfigError('日历缺少 id');
  if (!isAbsent(definition.tz) && definition.tz !== TZ) {
    throw new AuthorizationConfigError(`日历 '${id}' 的时区必须是 '${TZ}'，收到 '${shown(definition.tz)}'`);
  }
  const workdays = normalizeWorkdays(definition.workdays, id);
  const holidays = normalizeDateList(definition.holidays, `日历 '${id}' 的 holidays`);
  const specialWorkdays = normalizeDateList(definition.specialWorkdays, `日历 '${id}' 的 specialWorkdays`);
  // A date in both lists would be asked to be a day off and a working day at once, so the
  // definition is refused. Both lists hold dates in the same text form by now, which makes
  // `includes` reliable.
  const both = holidays.find((date) => specialWorkdays.includes(date));
  if (both) {
    throw new AuthorizationConfigError(
      `日历 '${id}' 的 ${both} 同时出现在 holidays 与 specialWorkdays，调休语义冲突，请修正`,
    );
  }
  const restdaysUseHolidayRule = definition.restdaysUseHolidayRule === true;
  const calendar = deepFreeze({ id, tz: TZ, workdays, holidays, specialWorkdays, restdaysUseHolidayRule } as const);
  normalized.add(calendar);
  return calendar;
}

function normalizeWorkdays(value: unknown, id: string): Calendar['workdays'] {
  if (isAbsent(value) || value === 'mon-fri') return 'mon-fri';
  if (!Array.isArray(value)) {
    throw new AuthorizationConfigError(`日历 '${id}' 的 workdays 必须是 'mon-fri' 或 1–7 的整数数组`);
  }
  if (value.length === 0) {
    // An empty list is an error and does not mean the default; only an absent value or 'mon-fri'
    // gives Monday to Friday.
    throw new AuthorizationConfigError(`日历 '${id}' 的 workdays 不能为空数组（否则任何一天都不是工作日）`);
  }
  for (const day of value) {
    if (Number.isInteger(day) && day >= 1 && day <= 7) continue;
    throw new AuthorizationConfigError(`日历 '${id}' 的 workdays 元素必须是 1–7 的整数，收到 '${shown(day)}'`);
  }
  // The default sort compares as text, which equals numeric order here because the values are
  // single digits: [5, 1, 1] gives [1, 5].
  return distinct<number>(value).sort();
}

/** The distinct dates of a list in their order; an absent list is empty. */
export function normalizeDateList(value: unknown, label: string): string[] {
  if (isAbsent(value)) return [];
  if (!Array.isArray(value)) throw new AuthorizationConfigError(`${label} 必须是日期字符串数组`);
  // Dates are parsed before repeats are removed, so ' 2026-12-01 ' and '2026-12-01' count as one.
  // Sorting such texts puts them in order of time.
  return distinct(value.map((date) => parseDate(date, label))).sort();
}

/** What a day is in a calendar. Special working days outrank holidays, and both outrank the week. */
export function classifyDay(calendar: unknown, date: unknown): CalendarDay {
  const known = normalizeCalendar(calendar);
  const day = parseDate(date);
  const isoDow = dateIsoDow(day);
  const [kind, reason] = kindOfDay(known, day, isoDow);
  // A 'restday' has both `isWorkday` and `isHoliday` false, so neither flag is the opposite of the
  // other.
  return {
    date: day,
    isoDow,
    weekdayName: WEEKDAY_NAMES[isoDow]!,
    kind,
    isWorkday: kind === 'workday',
    isHoliday: kind === 'holiday',
    reason,
    calendarId: known.id,
  };
}

/**
 * The first match decides. With 'mon-fri', a Saturday (6) is a rest day, but becomes a workday
 * when it is listed in `specialWorkdays`; a listed holiday on a Monday is a holiday although 1 <=
 * 5.
 */
function kindOfDay(calendar: Calendar, date: string, isoDow: number): [CalendarDay['kind'], CalendarDay['reason']] {
  if (calendar.specialWorkdays.includes(date)) return ['workday', 'special_workday'];
  if (calendar.holidays.includes(date)) return ['holiday', 'listed_holiday'];
  const worked = calendar.workdays === 'mon-fri' ? isoDow <= 5 : calendar.workdays.includes(isoDow);
  return worked ? ['workday', 'weekly_workday'] : ['restday', 'weekly_rest'];
}

export class CalendarRegistry {
  readonly #calendars = new Map<string, Calendar>();

  constructor(calendars: readonly unknown[] = []) {
    for (const calendar of calendars) this.register(calendar);
  }

  /** Adds a calendar or replaces the one of the same id. */
  register(definition: unknown): Calendar {
    const calendar = normalizeCalendar(definition);
    // Stored under the normalized id, the same form that the lookups bring their argument to.
    this.#calendars.set(calendar.id, calendar);
    return calendar;
  }

  get(id: unknown): Calendar | undefined {
    return this.#calendars.get(plainText(id));
  }

  has(id: unknown): boolean {
    return this.#calendars.has(plainText(id));
  }

  require(id: unknown): Calendar {
    return this.get(id) ?? notFound(id);
  }

  remove(id: unknown): boolean {
    return this.#calendars.delete(plainText(id));
  }

  list(): Calendar[] {
    // A new array, so callers may sort or change it without touching the registry; the calendars
    // in it are the frozen ones.
    return [...this.#calendars.values()];
  }

  get size(): number {
    return this.#calendars.size;
  }
}

export function resolveCalendar(table: CalendarTable | null | undefined, calendarId: unknown): Calendar {
  const id = plainText(calendarId);
  if (!id) throw new AuthorizationConfigError('缺少 calendarId');
  if (!table) throw new AuthorizationConfigError(`未提供日历表，无法解析日历 '${id}'（fail-closed）`);
  if (table instanceof CalendarRegistry) return table.require(id);
  const entry = findEntry(table, id);
  // Entries of these tables may be raw definitions, so a faulty one throws here, at its first use.
  return entry ? normalizeCalendar(entry) : notFound(id);
}

function findEntry(table: Exclude<CalendarTable, CalendarRegistry>, id: string): unknown {
  if (table instanceof Map) return table.get(id);
  // The first entry with the id wins, and entries that are not records are passed over.
  if (Array.isArray(table)) return table.find((entry) => isRecord(entry) && shown(entry.id) === id);
  // Own keys only, so that an id such as 'constructor' does not find something inherited from the
  // prototype.
  return Object.hasOwn(table, id) ? (table as Record<string, unknown>)[id] : undefined;
}

/**
 * Returns `never`, which lets callers use it as the right side of `??` or a conditional.
 */
function notFound(id: unknown): never {
  throw new AuthorizationConfigError(`未找到日历 '${shown(id)}'（fail-closed）`);
}

/** The ids that a table holds now; null without a table. */
export function listCalendarIds(table: CalendarTable | null | undefined): Set<string> | null {
  // Each branch builds a new set, so calendars registered later do not show up in it; GrantStore
  // takes it once, in its constructor. An empty table gives an empty set, not null, and
  // normalizeGrant then refuses every calendar id.
  if (table instanceof CalendarRegistry) return new Set(table.list().map((calendar) => calendar.id));
  if (table instanceof Map) return new Set(table.keys());
  if (Array.isArray(table)) return new Set(table.filter(isRecord).map((entry) => shown(entry.id)));
  return isRecord(table) ? new Set(Object.keys(table)) : null;
}
