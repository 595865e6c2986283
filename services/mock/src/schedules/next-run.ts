import type { CronFields, ExpressionError, ScheduleRule } from './expressions.ts';

const MINUTE = 60_000;
/** Long enough for any 29 February but one around 2100; a rule that never matches is given up after it. */
const SEARCH_DAYS = 1600;
const USUAL_ZONE = 'Asia/Shanghai';

/**
 * The first run strictly after `from`; 0 when there is none. Intervals are counted from `everyAnchorMs`, or from `from`
 * itself. Cron times are those of the zone's clock.
 */
export function nextRun(
  rule: ScheduleRule | CronFields | ExpressionError,
  from: number,
  zone = USUAL_ZONE,
  { everyAnchorMs = 0 }: { everyAnchorMs?: number } = {},
): number {
  if (!rule.ok) return 0;
  if (rule.kind === 'cron') return nextCronRun('parsed' in rule ? rule.parsed : rule, from, zone);
  const step = rule.everyMinutes * MINUTE;
  const anchor = everyAnchorMs || from;
  return anchor + (Math.floor((from - anchor) / step) + 1) * step;
}

function nextCronRun(fields: CronFields, from: number, zone: string): number {
  const start = (Math.floor(from / MINUTE) + 1) * MINUTE;
  let date = Temporal.PlainDate.from(zonedParts(start, zone));
  const last = date.add({ days: SEARCH_DAYS });
  while (Temporal.PlainDate.compare(date, last) <= 0) {
    const inMonth = fields.months.includes(date.month);
    const run = inMonth && dayMatches(fields, date) ? firstRunOn(date, fields, zone, start) : 0;
    if (run) return run;
    date = inMonth ? date.add({ days: 1 }) : date.with({ day: 1 }).add({ months: 1 });
  }
  return 0;
}

/** When both kinds of day are restricted, either is enough. */
function dayMatches({ doms, dows, domAny, dowAny }: CronFields, date: Temporal.PlainDate): boolean {
  const ofMonth = doms.includes(date.day);
  const ofWeek = dows.includes(date.dayOfWeek % 7);
  if (domAny || dowAny) return (domAny || ofMonth) && (dowAny || ofWeek);
  return ofMonth || ofWeek;
}

function firstRunOn(date: Temporal.PlainDate, fields: CronFields, zone: string, start: number): number {
  const midnight = date.toZonedDateTime(zone);
  if (midnight.hoursInDay !== 24) return runsOfChange(date, fields, zone).find((at) => at >= start) ?? 0;
  for (const hour of fields.hours) {
    for (const minute of fields.minutes) {
      const at = midnight.epochMilliseconds + (hour * 60 + minute) * MINUTE;
      if (at >= start) return at;
    }
  }
  return 0;
}

/**
 * All runs of a day on which the clock is changed. Each time of the clock counts once: one that it skips runs as much
 * later, one that it shows twice runs the first time. Only a rule for every hour goes on through the repeated hour.
 */
function runsOfChange(date: Temporal.PlainDate, { hours, minutes }: CronFields, zone: string): number[] {
  const readings = hours.length === 24 ? (['earlier', 'later'] as const) : (['compatible'] as const);
  const { year, month, day } = date;
  const times = hours.flatMap((hour) => minutes.map((minute) => ({ year, month, day, hour, minute })));
  return times.flatMap((time) => readings.map((reading) => zonedToUtc(time, zone, reading))).sort((a, b) => a - b);
}

export function isTimeZone(zone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: zone }));
  } catch {
    return false;
  }
}

/** Such as "2026-12-10 09:00" on the zone's clock, or on the usual one if there is no such zone; empty for 0. */
export function formatAt(at: number, zone = USUAL_ZONE): string {
  if (!at) return '';
  const { year, month, day, hour, minute } = zonedParts(at, isTimeZone(zone) ? zone : USUAL_ZONE);
  const [mm, dd, hh, min] = [month, day, hour, minute].map((part) => String(part).padStart(2, '0'));
  return `${year}-${mm}-${dd} ${hh}:${min}`;
}

/** What the calendar and the clock of a zone show. */
export interface ZonedParts {
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
  second: number;
}

export function zonedParts(at: number, zone: string): ZonedParts {
  const { year, month, day, hour, minute, second } =
    Temporal.Instant.fromEpochMilliseconds(at).toZonedDateTimeISO(zone);
  return { year, month, day, hour, minute, second };
}

/** The moment at which a zone's clock shows a time; `reading` decides about times that it skips or shows twice. */
export function zonedToUtc(
  { year, month, day, hour = 0, minute = 0 }: Pick<ZonedParts, 'year' | 'month' | 'day'> & Partial<ZonedParts>,
  zone: string,
  reading: 'compatible' | 'earlier' | 'later' = 'compatible',
): number {
  const time = new Temporal.PlainDateTime(year, month, day, hour, minute);
  return time.toZonedDateTime(zone, { disambiguation: reading }).epochMilliseconds;
}
