import { isAbsent } from '#common';
import { AuthorizationConfigError } from '../fault.ts';
import { shown } from '../values.ts';

/** Business time is UTC+8 all year. Neither the host's time zone nor a time-zone database has a say in it. */
export const TZ = 'Asia/Shanghai';
export const TZ_OFFSET_MINUTES = 480;
const OFFSET = '+08:00';

/** By ISO weekday, 1 = Monday. */
export const WEEKDAY_NAMES: Readonly<Record<number, string>> = Object.freeze({
  1: '周一',
  2: '周二',
  3: '周三',
  4: '周四',
  5: '周五',
  6: '周六',
  7: '周日',
});

/** An instant as the clocks and calendars of the business show it. */
export interface LocalParts {
  ms: number;
  tz: typeof TZ;
  dateStr: string;
  year: number;
  month: number;
  day: number;
  isoDow: number;
  weekdayName: string;
  minutesOfDay: number;
  clock: string;
  second: number;
}

/** The current instant: absent for the system's, a callback that is asked anew each time, or a fixed instant. */
export type Clock = (() => unknown) | Date | number | string | null | undefined;

/** Minutes of the day of an "HH:MM" text. */
export function parseClock(text: unknown, label = '时间'): number {
  if (typeof text !== 'string') {
    throw new AuthorizationConfigError(`${label}必须是 'HH:MM' 字符串，收到 ${typeof text}`);
  }
  const found = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(text.trim());
  if (!found) throw new AuthorizationConfigError(`${label}格式非法：'${text}'，必须是 00:00–23:59 的 'HH:MM'`);
  return Number(found[1]) * 60 + Number(found[2]);
}

export function formatClock(minutes: number): string {
  const ofDay = ((Math.trunc(minutes) % 1440) + 1440) % 1440;
  const digits = (part: number) => String(part).padStart(2, '0');
  return `${digits(Math.floor(ofDay / 60))}:${digits(ofDay % 60)}`;
}

/** Milliseconds since 1970 UTC. A text without offset is local time, a date alone its midnight. */
export function parseInstant(value: unknown, label = '时间'): number {
  if (value instanceof Date) {
    if (Number.isNaN(value.getTime())) throw new AuthorizationConfigError(`${label}是非法 Date`);
    return withinCalendar(value.getTime(), value, label);
  }
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new AuthorizationConfigError(`${label}必须是有限数值，收到 ${value}`);
    return withinCalendar(value, value, label);
  }
  if (typeof value !== 'string') throw new AuthorizationConfigError(`${label}类型非法：${typeof value}`);
  if (!value.trim()) throw new AuthorizationConfigError(`${label}不能为空`);
  return withinCalendar(readInstant(value.trim()), value, label);
}

const INSTANT =
  /^(\d{4}-\d{2}-\d{2})(?:T((?:[01]\d|2[0-3]):[0-5]\d)(?::([0-5]\d)(?:\.(\d{1,3})\d*)?)?(Z|z|[+-](?:[01]\d|2[0-3]):?[0-5]\d)?)?$/;

function readInstant(text: string): number {
  const found = INSTANT.exec(text.replace(' ', 'T'));
  if (!found) return Number.NaN;
  const [, date, clock = '00:00', second = '00', fraction = '0', offset = OFFSET] = found;
  try {
    return Temporal.Instant.from(`${date}T${clock}:${second}.${fraction}${offset}`).epochMilliseconds;
  } catch {
    return Number.NaN; // a day that does not exist
  }
}

const EARLIEST = Date.parse('0000-01-01T00:00:00Z');
const END = Date.parse(`9999-12-31T23:59:59.999${OFFSET}`) + 1;

/** Outside the years of four digits an instant has no date that could be compared, so it is refused. */
function withinCalendar(ms: number, value: unknown, label: string): number {
  if (ms >= EARLIEST && ms < END) return ms;
  throw new AuthorizationConfigError(`${label}无法解析：'${shown(value)}'`);
}

export function localParts(instant: unknown): LocalParts {
  const ms = parseInstant(instant);
  const at = Temporal.Instant.fromEpochMilliseconds(Math.floor(ms)).toZonedDateTimeISO(OFFSET);
  const minutesOfDay = at.hour * 60 + at.minute;
  return {
    ms,
    tz: TZ,
    dateStr: at.toPlainDate().toString(),
    year: at.year,
    month: at.month,
    day: at.day,
    isoDow: at.dayOfWeek,
    weekdayName: WEEKDAY_NAMES[at.dayOfWeek]!,
    minutesOfDay,
    clock: formatClock(minutesOfDay),
    second: at.second,
  };
}

/** A date text that names an existing day, or the local date of a `Date`. */
export function parseDate(value: unknown, label = '日期'): string {
  if (value instanceof Date) return localParts(parseInstant(value, label)).dateStr;
  if (typeof value !== 'string') {
    throw new AuthorizationConfigError(`${label}必须是 'YYYY-MM-DD' 字符串，收到 ${typeof value}`);
  }
  const date = value.trim();
  if (!/^\d{4}-\d{2}-\d{2}$/.test(date)) {
    throw new AuthorizationConfigError(`${label}：'${value}' 格式非法，必须是 'YYYY-MM-DD'`);
  }
  try {
    return Temporal.PlainDate.from(date).toString();
  } catch {
    throw new AuthorizationConfigError(`${label}：'${value}' 不是真实存在的日期`);
  }
}

export function dateIsoDow(date: unknown): number {
  return Temporal.PlainDate.from(parseDate(date)).dayOfWeek;
}

export function addDays(date: unknown, delta: number): string {
  return parseDate(Temporal.PlainDate.from(parseDate(date)).add({ days: delta }).toString());
}

export function startOfLocalDayMs(date: unknown): number {
  return Temporal.Instant.from(`${parseDate(date)}T00:00${OFFSET}`).epochMilliseconds;
}

/** The current instant by a caller's clock. A clock that tells nothing is a fault: the time is never guessed. */
export function resolveNowValue(clock?: Clock): number {
  if (isAbsent(clock)) return Date.now();
  if (typeof clock !== 'function') return parseInstant(clock, 'clock');
  const told = clock();
  if (isAbsent(told) || told === '') {
    throw new AuthorizationConfigError('clock 返回空值，无法确定当前时间（fail-closed）');
  }
  return parseInstant(told, 'clock');
}
