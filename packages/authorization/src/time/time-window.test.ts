/*
 * Checks time windows against calendars: how a day is classified, how calendars are normalized and
 * looked up, and which instants a window admits. Two calendars and one window helper are shared by
 * the tests, which mostly run tables of cases. Instants are given as text without an offset and
 * are expected to be read as Shanghai time. Messages are matched as well as outcomes, so new
 * wording in the sources shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  CalendarRegistry,
  classifyDay,
  evaluateTimeWindow,
  evaluateTimeWindows,
  listCalendarIds,
  normalizeCalendar,
  resolveCalendar,
  validateTimeWindow,
} from '#authorization';

const rail = {
  id: 'rail',
  workdays: 'mon-fri',
  holidays: ['2026-10-03', '2026-10-01', '2026-10-02'],
  specialWorkdays: ['2026-10-10'], // a Saturday
};
/**
 * Apart from its id, the second calendar differs only in the flag that makes a plain day of rest
 * count for rule 'holiday' too.
 */
const calendars = new CalendarRegistry([rail, { ...rail, id: 'weekends', restdaysUseHolidayRule: true }]);
/**
 * `more` is spread last, so a case can add a rule or dates and can also override calendarId.
 * Without a rule the window applies on every day.
 */
const window = (from: string, to: string, more: object = {}) => ({ from, to, calendarId: 'rail', ...more });

test('a day is classified by special days first, then by the week', () => {
  const days: [string, string, string][] = [
    ['2026-11-23', 'workday', 'weekly_workday'],
    ['2026-11-21', 'restday', 'weekly_rest'],
    ['2026-10-02', 'holiday', 'listed_holiday'],
    ['2026-10-03', 'holiday', 'listed_holiday'], // also a Saturday
    ['2026-10-10', 'workday', 'special_workday'],
  ];
  for (const [date, kind, reason] of days) {
    const day = classifyDay(rail, date);
    assert.deepEqual([day.kind, day.reason], [kind, reason], date);
  }
  assert.equal(classifyDay({ id: 'shift', workdays: [6, 7] }, '2026-11-23').kind, 'restday');
});

test('a calendar that cannot be meant is refused', () => {
  // Each change is spread over `rail`, which is valid by itself. The last row clashes with the
  // holiday 2026-10-02 that `rail` already lists.
  const refused: [object, RegExp][] = [
    [{ id: ' ' }, /^日历缺少 id$/],
    [{ tz: 'Asia/Tokyo' }, /^日历 'rail' 的时区必须是 'Asia\/Shanghai'，收到 'Asia\/Tokyo'$/],
    [{ workdays: [] }, /workdays 不能为空数组/],
    [{ workdays: [1, 0] }, /workdays 元素必须是 1–7 的整数，收到 '0'$/],
    [{ workdays: 'Mon-Fri' }, /workdays 必须是 'mon-fri' 或 1–7 的整数数组$/],
    [{ holidays: '2026-10-01' }, /^日历 'rail' 的 holidays 必须是日期字符串数组$/],
    [{ holidays: ['2026-13-01'] }, /^日历 'rail' 的 holidays：'2026-13-01' 不是真实存在的日期$/],
    [{ specialWorkdays: ['2026-10-02'] }, /2026-10-02 同时出现在 holidays 与 specialWorkdays/],
  ];
  for (const [change, message] of refused) {
    assert.throws(() => normalizeCalendar({ ...rail, ...change }), { name: 'AuthorizationConfigError', message });
  }
});

test('a registry holds one calendar for each id, in the order of their arrival', () => {
  const registry = new CalendarRegistry([{ id: 'a' }, { id: 'b' }]);
  // Taken before 'a' is replaced and 'c' arrives; the later comparison shows that the set is a
  // snapshot and not a live view.
  const ids = listCalendarIds(registry);
  // The id is trimmed, so this replaces 'a' and keeps its place at the front. Workdays lose their
  // duplicate and are sorted, the flag 'yes' is not the boolean true and becomes false, and `name`
  // is dropped.
  const replaced = registry.register({ id: ' a ', workdays: [5, 1, 1, 3], restdaysUseHolidayRule: 'yes', name: 'x' });
  registry.register({ id: 'c' });
  assert.deepEqual(replaced, {
    id: 'a',
    tz: 'Asia/Shanghai',
    workdays: [1, 3, 5],
    holidays: [],
    specialWorkdays: [],
    restdaysUseHolidayRule: false,
  });
  assert.throws(() => registry.register({ id: 'b', tz: 'UTC' }));
  assert.equal(registry.require('b').tz, 'Asia/Shanghai');
  assert.deepEqual(
    registry.list().map(({ id }) => id),
    ['a', 'b', 'c'],
  );
  assert.deepEqual(ids, new Set(['a', 'b']));
  assert.equal(registry.remove('a'), true);
  assert.throws(() => registry.require('a'), { message: "未找到日历 'a'（fail-closed）" });
});

test('calendars are found in each form of table, and nothing else is', () => {
  for (const table of [[rail], { rail }, new Map([['rail', rail]]), new CalendarRegistry([rail])]) {
    assert.equal(resolveCalendar(table, ' rail ').id, 'rail');
    assert.deepEqual(listCalendarIds(table), new Set(['rail']));
    // A plain object inherits a property called 'constructor', so a lookup that did not keep to
    // own keys would find something here.
    assert.throws(() => resolveCalendar(table, 'constructor'), { message: "未找到日历 'constructor'（fail-closed）" });
  }
});

test('a window admits its hours on the days of its rule, judged by the day on which it began', () => {
  const workday = window('00:00', '06:00', { rule: 'workday' });
  const holiday = window('00:00', '06:00', { rule: 'holiday' });
  // A night belongs to the day it began on: 02:00 on 2026-10-04 counts for 2026-10-03, a listed
  // holiday, while 02:00 on 2026-10-05 counts for 2026-10-04, a plain Sunday.
  const holidayNight = window('22:00', '04:00', { rule: 'holiday' });
  // 2027-01-01 stands in both lists, and the exclusion wins.
  const newYear = { rule: 'custom_dates', customDates: ['2026-12-31', '2027-01-01'], excludeDates: ['2027-01-01'] };
  // Closes the night that starts on the 23rd, up to 04:00 on the 24th, but not the night that
  // starts on the 24th.
  const notThatNight = window('22:00', '04:00', { excludeDates: ['2026-11-23'] });
  // The last column is the day on which the window began. Here it is null when the hours do not
  // fit; a day refused by its rule or by an exclusion is still reported.
  const cases: [object, string, boolean, string | null][] = [
    [window('00:00', '04:00'), '2026-11-23T00:00', true, '2026-11-23'],
    [window('00:00', '04:00'), '2026-11-23T03:59:59.999', true, '2026-11-23'],
    [window('00:00', '04:00'), '2026-11-23T04:00', false, null],
    [window('00:00', '23:59'), '2026-11-23T23:59', false, null],
    [window('22:00', '04:00'), '2026-11-23T21:59', false, null],
    [window('22:00', '04:00'), '2026-11-23T22:00', true, '2026-11-23'],
    [window('22:00', '04:00'), '2026-11-24T03:59', true, '2026-11-23'],
    [window('22:00', '04:00'), '2026-11-24T04:00', false, null],
    [window('22:00', '00:00'), '2026-11-23T23:59', true, '2026-11-23'],
    [window('22:00', '00:00'), '2026-11-24T00:00', false, null],
    [workday, '2026-11-23T02:00', true, '2026-11-23'],
    [workday, '2026-11-21T02:00', false, '2026-11-21'],
    [workday, '2026-10-02T02:00', false, '2026-10-02'],
    [workday, '2026-10-10T02:00', true, '2026-10-10'],
    [holiday, '2026-10-02T02:00', true, '2026-10-02'],
    [holiday, '2026-11-21T02:00', false, '2026-11-21'],
    [{ ...holiday, calendarId: 'weekends' }, '2026-11-21T02:00', true, '2026-11-21'],
    [{ ...holiday, calendarId: 'weekends' }, '2026-11-23T02:00', false, '2026-11-23'],
    [holidayNight, '2026-10-03T02:00', true, '2026-10-02'],
    [holidayNight, '2026-10-04T02:00', true, '2026-10-03'],
    [holidayNight, '2026-10-05T02:00', false, '2026-10-04'],
    [window('00:00', '06:00', newYear), '2026-12-31T02:00', true, '2026-12-31'],
    [window('00:00', '06:00', newYear), '2027-01-01T02:00', false, '2027-01-01'],
    [window('00:00', '06:00', newYear), '2026-12-30T02:00', false, '2026-12-30'],
    [notThatNight, '2026-11-24T02:00', false, '2026-11-23'],
    [notThatNight, '2026-11-24T23:00', true, '2026-11-24'],
  ];
  for (const [given, nowMs, matched, day] of cases) {
    const result = evaluateTimeWindow(given, { nowMs, calendars });
    assert.deepEqual([result.matched, result.attributionDay], [matched, day], `${JSON.stringify(given)} at ${nowMs}`);
  }
});

test('a malformed window is refused with the field that is wrong', () => {
  // In the row with ' 04:00' the ends are compared as minutes, so different spellings of one time
  // still count as equal.
  const refused: [unknown, RegExp][] = [
    [[], /^时间窗必须是对象$/],
    [window('9:00', '10:00'), /^时间窗 from格式非法：'9:00'/],
    [window('04:00', ' 04:00'), /^时间窗 from 与 to 相同（'04:00'），语义歧义/],
    [
      window('00:00', '04:00', { rule: 'daily' }),
      /非法：'daily'，可选 every_day \| workday \| holiday \| custom_dates$/,
    ],
    [window('00:00', '04:00', { calendarId: '' }), /^时间窗缺少 calendarId/],
    [window('00:00', '04:00', { excludeDates: ['1'] }), /^时间窗 excludeDates：'1' 格式非法/],
    [window('00:00', '04:00', { rule: 'custom_dates' }), /必须提供非空 customDates$/],
  ];
  for (const [given, message] of refused) {
    assert.throws(() => validateTimeWindow(given), { name: 'AuthorizationConfigError', message });
  }
  const valid = validateTimeWindow(window('22:00', '04:00'));
  assert.deepEqual(validateTimeWindow(valid), valid);
});

test('a broken window or calendar never admits anything', () => {
  const night = window('00:00', '04:00');
  // Turning this calendarId into text throws, since its toString is null. The bad `from` leads to
  // the path that reports the given calendarId, which must still give a result.
  const unprintable = { ...night, from: '1', calendarId: { toString: null } };
  // The two rows with 'gone' differ in the clock. At 02:00 the hours fit and the calendar lookup
  // fails; at 12:00 the hours already rule the window out, so no lookup happens.
  const cases: [unknown, object | undefined, string, string, RegExp][] = [
    [window('9:00', '10:00'), calendars, '09:30', 'config_error', /^时间窗配置非法：时间窗 from格式非法/],
    [unprintable, calendars, '02:00', 'config_error', /^时间窗配置非法/],
    [{ ...night, calendarId: 'gone' }, calendars, '02:00', 'config_error', /^日历解析失败：未找到日历 'gone'/],
    [{ ...night, calendarId: 'gone' }, calendars, '12:00', 'outside', /^当前上海时间 2026-11-23 12:00（周一）不在窗口/],
    [night, undefined, '02:00', 'config_error', /未提供日历表/],
    [night, { rail: { ...rail, tz: 'UTC' } }, '02:00', 'config_error', /时区必须是/],
  ];
  for (const [given, table, clock, reason, message] of cases) {
    const context = { nowMs: `2026-11-23T${clock}`, calendars: table as typeof calendars };
    const result = evaluateTimeWindow(given, context);
    assert.equal(result.matched, false);
    assert.equal(result.reason, reason);
    assert.match(result.message, message);
    assert.equal(result.error !== null, reason === 'config_error');
  }
});

test('any one of several windows admits, and no window at all restricts nothing', () => {
  const broken = window('9:00', '10:00');
  const either = [window('00:00', '04:00'), window('22:00', '23:00', { rule: 'holiday' })];
  // The index is -1 both when none admits and when there is no window, so it must be read together
  // with `matched`.
  const cases: [unknown, string, boolean, number][] = [
    [either, '2026-10-02T22:10', true, 1],
    [either, '2026-11-23T03:00', true, 0],
    [either, '2026-11-23T12:00', false, -1],
    [[broken, window('00:00', '04:00')], '2026-11-23T03:00', true, 1],
    [undefined, '2026-11-23T12:00', true, -1],
  ];
  for (const [windows, nowMs, matched, index] of cases) {
    const check = evaluateTimeWindows(windows, { nowMs, calendars });
    assert.deepEqual([check.matched, check.matchedIndex], [matched, index], nowMs);
    // Even where a broken window stands before the admitting one, the admission carries no error.
    assert.equal(check.error, null);
  }
  // At 12:00 the first window is merely outside and the second is broken. The message holds no
  // '；', the separator between joined messages, so only the broken one is quoted.
  const faulty = evaluateTimeWindows([either[0], broken], { nowMs: '2026-11-23T12:00', calendars });
  assert.match(faulty.message, /^时间窗配置非法：[^；]*$/);
  assert.equal(faulty.error, faulty.results[1]!.error);
});
