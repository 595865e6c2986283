/** When a task runs, as read from what a person typed. */
export type ScheduleRule = CronRule | IntervalRule;

export interface CronRule {
  ok: true;
  kind: 'cron';
  /** As it is stored: five fields, also for a rule that was typed in words. */
  expression: string;
  parsed: CronFields;
  /** The rule in words. */
  label: string;
}

export interface IntervalRule {
  ok: true;
  kind: 'every';
  expression: string;
  everyMinutes: number;
  label: string;
}

/** The values that each field allows, ascending. */
export interface CronFields {
  ok: true;
  kind: 'cron';
  expression: string;
  minutes: number[];
  hours: number[];
  /** Days of the month. */
  doms: number[];
  months: number[];
  /** Days of the week, 0 being Sunday. */
  dows: number[];
  domAny: boolean;
  dowAny: boolean;
}

export interface ExpressionError {
  ok: false;
  error: 'bad_expression';
  /** For the user, as are `detail` and the examples. */
  message: string;
  detail: string;
  examples: string[];
}

export const EXAMPLES = [
  '0 9 * * *（每天 9:00）',
  '*/30 * * * *（每 30 分钟）',
  '0 18 * * 1-5（工作日 18:00）',
  '0 0 1 * *（每月 1 号 0:00）',
];

/**
 * Up to four digits match here, so that 9999 gets the answer about the range from `everyRule` and
 * not one about missing cron fields.
 */
const INTERVAL = /^每\s*(\d{1,4})\s*分钟$/;
export const INTERVAL_MAX = 1440;
const DAY_AND_TIME = /^(?:每天|每日|(工作日)|每?(?:周|星期)([日天一二三四五六]))\s*(\d{1,2})[:：点时](\d{1,2})?分?$/;
const DOW_ALIAS: Record<string, number> = { 日: 0, 天: 0, 一: 1, 二: 2, 三: 3, 四: 4, 五: 5, 六: 6 };
const WEEKDAY_CN = ['周日', '周一', '周二', '周三', '周四', '周五', '周六'];

/** Reads five cron fields, or a rule in Chinese words. What cannot be read is explained, never guessed at. */
export function parseSchedule(input: string): ScheduleRule | ExpressionError {
  // Words are tried first. An error from them is final, an interval becomes a rule of its own, and
  // text that is no phrase (null) is read as cron as it stands. So "周一 9点" is parsed as `0 9 * *
  // 1`.
  const text = input.trim();
  const natural = parseNatural(text);
  if (natural && !natural.ok) return natural;
  if (natural?.kind === 'every') return everyRule(natural.everyMinutes);
  const expression = natural?.expression ?? text;
  const parsed = parseCron(expression);
  return parsed.ok ? { ok: true, kind: 'cron', expression, parsed, label: describeCron(parsed) } : parsed;
}

export function everyRule(everyMinutes: number): IntervalRule | ExpressionError {
  // NaN is no integer, so a value that could not be read as a number is refused here together with
  // 0, 2.5 and 1441.
  if (!Number.isInteger(everyMinutes) || everyMinutes < 1 || everyMinutes > INTERVAL_MAX) {
    return fail(`「每 N 分钟」的 N 要在 1–${INTERVAL_MAX} 之间`);
  }
  const label = `每 ${everyMinutes} 分钟`;
  return { ok: true, kind: 'every', expression: `*/${everyMinutes} * * * *`, everyMinutes, label };
}

export type NaturalRule = { ok: true; expression: string; text: string } & (
  | { kind: 'cron' }
  | { kind: 'every'; everyMinutes: number }
);

/** A rule in Chinese words; null for any other text. */
export function parseNatural(input: string): NaturalRule | ExpressionError | null {
  const text = input.trim();
  const interval = INTERVAL.exec(text);
  if (interval) {
    const rule = everyRule(Number(interval[1]));
    if (!rule.ok) return rule;
    const { expression, everyMinutes } = rule;
    return { ok: true, kind: 'every', expression, everyMinutes, text };
  }
  const expression = cronOfWords(text);
  return typeof expression === 'string' ? { ok: true, kind: 'cron', expression, text } : expression;
}

function cronOfWords(text: string): string | ExpressionError | null {
  if (text === '每小时') return '0 * * * *';
  if (text === '每分钟') return '* * * * *';
  const found = DAY_AND_TIME.exec(text);
  if (!found) return null;
  const [, workdays, weekday] = found;
  // Without minutes, as in "每天 9点", the fourth group is undefined and the minute becomes 0. The
  // pattern lets two digits of any value through, hence the two checks that follow.
  const [hour, minute] = [Number(found[3]), Number(found[4] ?? 0)];
  if (hour > 23) return fail('小时要在 0–23 之间');
  if (minute > 59) return fail('分钟要在 0–59 之间');
  // The conditions look at the matched text and not at the day number, so Sunday, whose number is
  // 0, is not taken for "no day": "周日 8:30" gives `30 8 * * 0`.
  const days = workdays ? '1-5' : weekday ? DOW_ALIAS[weekday] : '*';
  return `${minute} ${hour} * * ${days}`;
}

const FIELDS = [
  { label: '分钟', min: 0, max: 59 },
  { label: '小时', min: 0, max: 23 },
  { label: '日期', min: 1, max: 31 },
  { label: '月份', min: 1, max: 12 },
  { label: '星期', min: 0, max: 7 },
];
type Field = (typeof FIELDS)[number];

export function parseCron(input: string): CronFields | ExpressionError {
  // Runs of blanks become one space, so that the split below yields one text for each field. The
  // empty input needs its own check, as splitting it would still yield one empty text.
  const expression = input.trim().replace(/\s+/g, ' ');
  if (!expression) return fail('定时表达式不能为空');
  const texts = expression.split(' ');
  if (texts.length !== FIELDS.length) {
    return fail(`定时表达式要 5 段（分 时 日 月 周），现在有 ${texts.length} 段`, '例如 0 9 * * * 表示每天 9:00');
  }
  const values: number[][] = [];
  for (const [i, field] of FIELDS.entries()) {
    const found = parseField(texts[i]!, field);
    if (typeof found === 'string') return fail(found);
    values.push(found);
  }
  const [minutes, hours, doms, months, days] = values as [number[], number[], number[], number[], number[]];
  // Taking the remainder only after the range is spread out is what lets `5-7` be written: it
  // passes as 5, 6, 7, becomes 5, 6, 0 and is sorted to 0, 5, 6.
  const dows = ascending(days.map((day) => day % 7)); // Sunday is 0 and 7
  const domAny = texts[2] === '*' || texts[2] === '*/1';
  return { ok: true, kind: 'cron', expression, minutes, hours, doms, months, dows, domAny, dowAny: texts[4] === '*' };
}

/** The values of a field, or what is wrong with it. */
function parseField(text: string, field: Field): number[] | string {
  const values: number[] = [];
  for (const item of text.split(',')) {
    const found = parseItem(item, field);
    if (typeof found === 'string') return found;
    values.push(...found);
  }
  return ascending(values);
}

function parseItem(text: string, { label, min, max }: Field): number[] | string {
  if (!text) return `${label}里有空项（逗号前后要填东西）`;
  const [, item, step = '1'] = /^([^/]*)(?:\/(.*))?$/.exec(text)!;
  if (!isDigits(step)) return `${label}的步长 "${step}" 不是正整数`;
  // A step of 0 would keep the loop below from ever ending.
  if (Number(step) === 0) return `${label}的步长必须 ≥ 1`;
  // A star stands for the whole span of the field. A single number gives one end, which `at(-1)`
  // below takes as the last value too, so `9` is the range 9 to 9.
  const ends = item === '*' ? [`${min}`, `${max}`] : item!.split('-').slice(0, 2);
  if (!ends.every(isDigits)) return `${label}${ends.length > 1 ? '的范围' : '里的'} "${item}" 不是数字`;
  const [first, last] = [Number(ends[0]), Number(ends.at(-1))];
  if (first === Infinity || last === Infinity) return `${label}里的数值不合法`;
  if (first > last) return `${label}的范围 "${item}" 起点比终点大`;
  if (first < min || last > max) return `${label}只能是 ${min}–${max}（收到 ${item}）`;
  const values: number[] = [];
  for (let value = first; value <= last; value += Number(step)) values.push(value);
  return values;
}

/**
 * Stricter than `Number`, which would take an empty text for 0 and also accept signs, fractions
 * and exponents.
 */
function isDigits(text: string): boolean {
  return /^\d+$/.test(text);
}

/**
 * `firstRunOn` returns the first hour and minute that fit, so it depends on this order. Without
 * the comparison, numbers would be sorted as text, with 10 before 9. Duplicates, as from `1-5,3`,
 * are dropped.
 */
function ascending(values: number[]): number[] {
  return [...new Set(values)].sort((a, b) => a - b);
}

/** A rule in words, as far as there are short ones for it. */
export function describeCron({ expression, minutes, hours, doms, dows, domAny, dowAny }: CronFields): string {
  if (minutes.length > 1 && hours.length === 24) return `每 ${minutes[1]! - minutes[0]!} 分钟`;
  if (minutes.length > 1 || hours.length > 1) return expression;
  // One hour and one minute are left at this point, so `5 9 * * *` reads "09:05".
  const time = [hours[0], minutes[0]].map((part) => String(part).padStart(2, '0')).join(':');
  if (!dowAny) {
    const workdays = dows.join() === '1,2,3,4,5';
    return `${workdays ? '工作日' : dows.map((day) => WEEKDAY_CN[day]).join('、')} ${time}`;
  }
  return domAny ? `每天 ${time}` : `每月 ${doms.join('、')} 日 ${time}`;
}

function fail(message: string, detail = ''): ExpressionError {
  return { ok: false, error: 'bad_expression', message, detail, examples: [...EXAMPLES] };
}
