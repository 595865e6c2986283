/*
 * Pins down how schedule rules are read and which times follow from them. The first tests feed
 * text to parseSchedule and compare the expression, label, field values or error; the later ones
 * put the parsed rule into nextRun. Times are compared as local text in a named zone, so the
 * results do not depend on the zone of the machine.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatAt, nextRun, parseSchedule } from './schedule-cron.ts';

test('rules are read from cron fields and from words, and told in words', () => {
  // Each case holds the typed text, the expression kept for it and the label shown. Outer blanks
  // are dropped but inner ones stay, and the label sorts weekdays (3,1 reads as Monday, Wednesday)
  // while the expression keeps their order.
  const cases: [string, string, string][] = [
    ['每天 9:00', '0 9 * * *', '每天 09:00'],
    ['每日9点', '0 9 * * *', '每天 09:00'],
    ['工作日 18：05', '5 18 * * 1-5', '工作日 18:05'],
    ['每周五 17点30分', '30 17 * * 5', '周五 17:30'],
    ['星期天 8时', '0 8 * * 0', '周日 08:00'],
    ['每小时', '0 * * * *', '0 * * * *'],
    ['每分钟', '* * * * *', '每 1 分钟'],
    ['每 45 分钟', '*/45 * * * *', '每 45 分钟'],
    ['  0   9 * * * ', '0   9 * * *', '每天 09:00'],
    ['0 0 1,15 * *', '0 0 1,15 * *', '每月 1、15 日 00:00'],
    ['0 9 * * 3,1', '0 9 * * 3,1', '周一、周三 09:00'],
    ['*/30 * * * 1-5', '*/30 * * * 1-5', '每 30 分钟'],
    ['0 9,18 * * *', '0 9,18 * * *', '0 9,18 * * *'],
  ];
  for (const [text, expression, label] of cases) {
    const rule = parseSchedule(text);
    assert.ok(rule.ok, text);
    assert.deepEqual([rule.expression, rule.label], [expression, label], text);
  }
});

test('fields hold the values that they list', () => {
  // Values come out sorted and without regard to the order typed: 20,1-10/3 gives 1, 4, 7, 10, 20.
  // Sunday may be written as 7 but is held as 0, so 5-7 becomes 0, 5, 6.
  const cases: [string, 'minutes' | 'doms' | 'dows', number[]][] = [
    ['*/15 * * * *', 'minutes', [0, 15, 30, 45]],
    ['5/15 * * * *', 'minutes', [5]],
    ['1-5-9 * * * *', 'minutes', [1, 2, 3, 4, 5]],
    ['0 0 20,1-10/3 * *', 'doms', [1, 4, 7, 10, 20]],
    ['0 0 * * 5-7', 'dows', [0, 5, 6]],
  ];
  for (const [text, field, values] of cases) {
    const rule = parseSchedule(text);
    assert.ok(rule.ok && rule.kind === 'cron', text);
    assert.deepEqual(rule.parsed[field], values, text);
  }
});

test('a rule that cannot be read is explained', () => {
  // 1441 is still understood as an interval and refused for its range, while the five digits of
  // 10000 no longer match the wording, so that text is counted as 3 cron fields. The 400 nines
  // overflow to Infinity as a number.
  const cases: [string, string][] = [
    [' ', '定时表达式不能为空'],
    ['0 9 * *', '定时表达式要 5 段（分 时 日 月 周），现在有 4 段'],
    ['每 0 分钟', '「每 N 分钟」的 N 要在 1–1440 之间'],
    ['每 1441 分钟', '「每 N 分钟」的 N 要在 1–1440 之间'],
    ['每 10000 分钟', '定时表达式要 5 段（分 时 日 月 周），现在有 3 段'],
    ['每天 24:00', '小时要在 0–23 之间'],
    ['每天 9:60', '分钟要在 0–59 之间'],
    ['1,,2 * * * *', '分钟里有空项（逗号前后要填东西）'],
    ['*/x * * * *', '分钟的步长 "x" 不是正整数'],
    ['*/0 * * * *', '分钟的步长必须 ≥ 1'],
    ['0 a-5 * * *', '小时的范围 "a-5" 不是数字'],
    ['0 9 * * MON', '星期里的 "MON" 不是数字'],
    [`${'9'.repeat(400)} * * * *`, '分钟里的数值不合法'],
    ['10-5 * * * *', '分钟的范围 "10-5" 起点比终点大'],
    ['0 0 0-3 * *', '日期只能是 1–31（收到 0-3）'],
  ];
  for (const [text, message] of cases) {
    const error = parseSchedule(text);
    assert.ok(!error.ok, text);
    assert.equal(error.message, message);
    assert.equal(error.examples.length, 4);
  }
});

/** The next runs after a moment, each counted from the one before. */
function runsAfter(rule: string, from: string, zone = 'Asia/Shanghai', count = 1): string[] {
  const runs: string[] = [];
  // The bracketed zone settles what a bare local time means. Where the text also has an offset, it
  // must be one that the zone really uses at that time.
  let at = Temporal.ZonedDateTime.from(`${from}[${zone}]`).epochMilliseconds;
  while (runs.length < count) {
    // The result becomes the next starting point, which moves on only because nextRun is strictly
    // later than what it is given.
    at = nextRun(parseSchedule(rule), at, zone);
    runs.push(formatAt(at, zone));
  }
  return runs;
}

test('the next run lies strictly ahead, on a day that both month and day fields allow', () => {
  const cases: [string, string, string][] = [
    ['0 9 * * *', '2026-12-10T09:00', '2026-12-11 09:00'],
    ['0 9 * * *', '2026-12-10T08:59:59.999', '2026-12-10 09:00'],
    ['0 0 1 * *', '2026-12-31T23:59', '2027-01-01 00:00'],
    ['30 8 31 * *', '2026-08-31T12:00', '2026-10-31 08:30'],
    ['0 0 29 2 *', '2026-03-01T00:00', '2028-02-29 00:00'],
    ['0 9 15 * 1', '2026-12-08T00:00', '2026-12-14 09:00'],
    ['0 9 15 * 1', '2026-12-14T10:00', '2026-12-15 09:00'],
    ['0 9 */1 * 1', '2026-12-08T00:00', '2026-12-14 09:00'],
    ['0 9 15 * */1', '2026-12-08T00:00', '2026-12-08 09:00'],
    ['0 0 31 2 *', '2026-12-10T00:00', ''],
    ['0 0 30 2 *', '2026-12-10T00:00', ''],
  ];
  for (const [rule, from, next] of cases) assert.deepEqual(runsAfter(rule, from), [next], `${rule} after ${from}`);
});

test('no run is lost or doubled when the clock changes', () => {
  const zone = 'America/New_York';
  const spring = '2026-03-08T01:20-05:00';
  const autumn = '2026-11-01T00:50-04:00';
  // Clocks jump from 02:00 to 03:00 on 8 March, so 02:30 does not exist that day and the run moves
  // to 03:30 instead of being dropped.
  assert.deepEqual(runsAfter('30 2 * * *', spring, zone, 2), ['2026-03-08 03:30', '2026-03-09 02:30']);
  assert.deepEqual(
    runsAfter('*/30 * * * *', spring, zone, 3).join(),
    '2026-03-08 01:30,2026-03-08 03:00,2026-03-08 03:30',
  );
  // 01:30 comes twice on 1 November; a daily task takes the first and then waits for the next day.
  assert.deepEqual(runsAfter('30 1 * * *', autumn, zone, 2), ['2026-11-01 01:30', '2026-11-02 01:30']);
  const hours = runsAfter('0 * * * *', autumn, zone, 3).map((run) => run.slice(-5));
  // An hourly task does run in both hours called 01:00, since they are separate hours.
  assert.deepEqual(hours, ['01:00', '01:00', '02:00']);
});

test('intervals are counted from their anchor, to the millisecond', () => {
  // Month 11 is December. The odd seconds and milliseconds would expose any rounding to whole
  // minutes.
  const anchor = Date.UTC(2026, 11, 10, 10, 7, 12, 500);
  const next = (from: number) => nextRun(parseSchedule('每 30 分钟'), from, 'UTC', { everyAnchorMs: anchor }) - anchor;
  const minute = 60_000;
  assert.equal(next(anchor + 33 * minute), 60 * minute);
  // A moment exactly on a step gives the following step, 90 and not 60.
  assert.equal(next(anchor + 60 * minute), 90 * minute);
  assert.equal(next(anchor - minute), 0);
});
