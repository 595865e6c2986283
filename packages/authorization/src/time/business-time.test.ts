/*
 * Pins down how business time is read and shown: clock texts, instants, local parts, dates and the
 * caller's clock. Most tests run tables of input and expected result through one function, with a
 * second table for refused input. Refusals are compared by their full message, so rewording an
 * error in the time code means changing it here too. The expected values rest on a fixed offset of
 * UTC+8.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  AuthorizationConfigError,
  addDays,
  type Clock,
  dateIsoDow,
  formatClock,
  localParts,
  parseClock,
  parseDate,
  parseInstant,
  resolveNowValue,
  startOfLocalDayMs,
} from '#authorization';
import { setEnv } from '#tests/support';

/**
 * Builds the check that `assert.throws` calls with the error; both the class and the exact text
 * must match.
 */
const fault = (message: string) => (error: unknown) =>
  error instanceof AuthorizationConfigError && error.message === message;

test('clock times are minutes of the day', () => {
  const read: [string, number][] = [
    ['00:00', 0],
    [' 04:00 ', 240],
    ['23:59', 1439],
  ];
  for (const [text, minutes] of read) assert.equal(parseClock(text), minutes, text);
  for (const text of ['24:00', '4:00', '04:60', '04:00:00']) {
    assert.throws(() => parseClock(text, '开始'), fault(`开始格式非法：'${text}'，必须是 00:00–23:59 的 'HH:MM'`));
  }
  assert.throws(() => parseClock(400), fault("时间必须是 'HH:MM' 字符串，收到 number"));
  // Minutes wrap around the day and fractions are cut: -1 becomes 1439, hence 23:59, 1440 becomes
  // 0, and 61.9 counts as 61.
  assert.deepEqual([-1, 0, 1440, 61.9].map(formatClock), ['23:59', '00:00', '00:00', '01:01']);
});

test('an instant text without offset is read in UTC+8', () => {
  // Fraction digits after the third are cut, not rounded: .98765 gives .987. The offset -0530
  // moves midnight to 05:30 UTC.
  const read: [unknown, string][] = [
    ['2026-12-01', '2026-11-30T16:00:00.000Z'],
    ['2026-12-01 00:00', '2026-11-30T16:00:00.000Z'],
    ['2026-12-01T00:00:00', '2026-11-30T16:00:00.000Z'],
    ['2026-12-01T00:00:00Z', '2026-12-01T00:00:00.000Z'],
    ['2026-12-01T00:00:00.98765-0530', '2026-12-01T05:30:00.987Z'],
    [new Date(5), '1970-01-01T00:00:00.005Z'],
    [5, '1970-01-01T00:00:00.005Z'],
  ];
  for (const [value, expected] of read) {
    assert.equal(new Date(parseInstant(value)).toISOString(), expected, String(value));
  }
});

test('an instant that cannot be read is refused, never guessed', () => {
  // Only the first space may stand for the 'T', so a second one before the offset fails. 1e17 is
  // finite but lies beyond the year 9999.
  const refused: [unknown, string][] = [
    [' ', '时间不能为空'],
    ['tomorrow', "时间无法解析：'tomorrow'"],
    ['2026-02-30', "时间无法解析：'2026-02-30'"],
    ['2026-12-01T24:00', "时间无法解析：'2026-12-01T24:00'"],
    ['2026-12-01 00:00 +08:00', "时间无法解析：'2026-12-01 00:00 +08:00'"],
    [1e17, "时间无法解析：'100000000000000000'"],
    [Number.NaN, '时间必须是有限数值，收到 NaN'],
    [new Date('x'), '时间是非法 Date'],
    [true, '时间类型非法：boolean'],
    [null, '时间类型非法：object'],
  ];
  for (const [value, message] of refused) assert.throws(() => parseInstant(value), fault(message));
});

test('local time is UTC+8 wherever the program runs', (t) => {
  setEnv(t, { TZ: 'America/New_York' });
  // 16:30:07 UTC plus eight hours is 00:30:07 on the next day, so the date, the weekday and the
  // minutes all show whether the offset was applied.
  const { ms, ...local } = localParts('2026-11-22T16:30:07Z');
  assert.equal(ms, Date.UTC(2026, 10, 22, 16, 30, 7));
  assert.deepEqual(local, {
    tz: 'Asia/Shanghai',
    dateStr: '2026-11-23',
    year: 2026,
    month: 11,
    day: 23,
    isoDow: 1,
    weekdayName: '周一',
    minutesOfDay: 30,
    clock: '00:30',
    second: 7,
  });
  // 16:00 UTC is exactly local midnight, the first instant that belongs to the 23rd.
  assert.equal(parseDate(new Date('2026-11-22T16:00:00Z')), '2026-11-23');
  assert.equal(startOfLocalDayMs('2026-11-23'), Date.parse('2026-11-22T16:00:00Z'));
});

test('dates are days that exist, and are counted across months and years', () => {
  assert.equal(addDays('2026-12-31', 1), '2027-01-01');
  assert.equal(addDays('2026-03-01', -1), '2026-02-28');
  assert.equal(addDays('2028-03-01', -1), '2028-02-29');
  assert.equal(dateIsoDow('2026-11-22'), 7);
  const refused: [unknown, string][] = [
    ['2026-02-30', "日期：'2026-02-30' 不是真实存在的日期"],
    ['2026-1-1', "日期：'2026-1-1' 格式非法，必须是 'YYYY-MM-DD'"],
    [20261123, "日期必须是 'YYYY-MM-DD' 字符串，收到 number"],
  ];
  for (const [value, message] of refused) assert.throws(() => parseDate(value), fault(message));
});

test('the clock of the caller tells the time, or nobody does', () => {
  // The counter shows that the callback is asked at each call and its answer is not kept.
  let asked = 0;
  const ticking = () => ++asked;
  assert.deepEqual([resolveNowValue(ticking), resolveNowValue(ticking)], [1, 2]);
  assert.equal(resolveNowValue('1970-01-01T00:00:01Z'), 1000);
  assert.ok(Math.abs(resolveNowValue() - Date.now()) < 1000);
  const broken: [Clock, string][] = [
    [() => undefined, 'clock 返回空值，无法确定当前时间（fail-closed）'],
    [() => 'soon', "clock无法解析：'soon'"],
  ];
  for (const [clock, message] of broken) assert.throws(() => resolveNowValue(clock), fault(message));
});
