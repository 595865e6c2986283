/*
 * Tests the runner together with the real store, each test on a file in its own temporary folder.
 * A typical test stores tasks, notes presence, ticks at a chosen moment and then looks at the
 * stored tasks or at what consumeDue hands out. Moments are passed in as arguments, so nothing
 * waits for real time; only the timer test replaces the clock. Cache and runner state live in
 * modules and are shared, which is why begin resets both.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ScheduleItem } from '#contracts/schedules';
import { setEnv, tempDir } from '#tests/support';
import {
  consumeDue,
  notePresence,
  presenceFresh,
  reportRun,
  resetRunnerState,
  runnerState,
  startScheduler,
  stopScheduler,
  tickOnce,
} from './schedule-runner.ts';
import { findSchedule, loadSchedules, newScheduleId, persistSchedules, resetScheduleCache } from './schedule-store.ts';
import { taskView } from './schedules/tasks.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** 09:00 in Shanghai. */
const NINE = Date.UTC(2026, 11, 10, 1);

/**
 * A complete task that runs daily and is next due at NINE. Tests change only the members they are
 * about and use the same function to build the expected result.
 */
function task(changes: Partial<ScheduleItem> = {}): ScheduleItem {
  return {
    id: 's1',
    name: '巡检',
    prompt: '看看水泵',
    kind: 'cron',
    expression: '0 9 * * *',
    timezone: 'Asia/Shanghai',
    enabled: true,
    createdAt: 1,
    updatedAt: 1,
    nextAt: NINE,
    lastRunAt: 0,
    lastStatus: '',
    lastResult: '',
    anchorAt: 1,
    pending: null,
    missed: null,
    ...changes,
  } as ScheduleItem;
}

/** A store and a runner of the test's own; gives the file. */
function begin(t: TestContext, ...items: ScheduleItem[]): string {
  const file = path.join(tempDir(t), 'var', 'schedules.json');
  // The path has to be set before the cache is dropped and anything is stored, so that the store
  // works on this test's file.
  setEnv(t, { DAVUDOV_SCHEDULES_FILE: file });
  resetScheduleCache();
  resetRunnerState();
  // Without items nothing is written and not even the folder exists; the tests of damaged files
  // create both themselves.
  if (items.length) persistSchedules({ items });
  return file;
}

test('a run that comes due waits for the page, which gets it once', (t) => {
  begin(t, task(), task({ id: 's2', enabled: false }));
  // At the tick the page was last heard 35 seconds ago, within the 45 allowed, so the run becomes
  // pending and not missed.
  notePresence('session-1', NINE - 30_000);
  const { due: found, missed } = tickOnce({ now: NINE + 5000 });
  assert.deepEqual([found, missed], [[{ id: 's1', name: '巡检', at: NINE }], []]);
  assert.deepEqual(loadSchedules().items, [
    task({ pending: { at: NINE }, lastStatus: 'pending', lastRunAt: NINE, nextAt: NINE + DAY }),
    task({ id: 's2', enabled: false }),
  ]);
  const { id, name, prompt, timezone } = task();
  const due = { id, name, prompt, timezone, at: NINE, missed: false, enabled: true, atText: '2026-12-10 09:00' };
  assert.deepEqual(consumeDue(), [due]);
  assert.deepEqual(consumeDue(), []);
  // Handing a run out clears pending but not the status, which stays until the page reports.
  assert.equal(findSchedule('s1')?.lastStatus, 'pending');
});

test('runs that come due while no page is open are caught up once', (t) => {
  // Three daily runs lie behind, and a run from an earlier tick is still pending at 5.
  begin(t, task({ nextAt: NINE - 3 * DAY, pending: { at: 5 } }));
  // An empty session still counts as presence, but by the tick it is 60 seconds old, so the page
  // is taken as closed.
  notePresence('', NINE - 2 * MINUTE);
  tickOnce({ now: NINE - MINUTE });
  assert.equal(findSchedule('s1')?.nextAt, NINE);
  // consumeDue measures by the time of the last tick, not the real clock. Of the three missed runs
  // only the latest, NINE - DAY, is left, and the older pending run goes out beside it.
  const due = consumeDue().map(({ at, missed }) => [at, missed]);
  assert.deepEqual(due, [
    [5, false],
    [NINE - DAY, true],
  ]);
});

test('a page counts as open for 45 seconds', (t) => {
  begin(t);
  // The moment 10 is within 45 seconds of the initial 0, yet 0 means never seen and must not count
  // as presence.
  assert.equal(presenceFresh(10), false);
  notePresence('session-1', NINE);
  // A sign of life without a session renews the time but keeps the last known session name.
  notePresence('', NINE);
  assert.deepEqual([presenceFresh(NINE + 45_000), presenceFresh(NINE + 45_001)], [true, false]);
  assert.equal(runnerState(NINE).lastPresenceSession, 'session-1');
});

test('a task that is far behind is brought up to date over some ticks, and then runs once', (t) => {
  // From 44 minutes before NINE up to NINE there are 45 runs. A tick goes through 20 of them at
  // most, hence 20, 20 and 5.
  begin(t, task({ expression: '* * * * *', nextAt: NINE - 44 * MINUTE, missed: { at: 5 } }));
  const steps = [20, 20, 5].map((runs, i) => {
    const { due } = tickOnce({ now: NINE + i, present: true });
    assert.equal(due.length, runs);
    // Nothing is handed out while the task is still behind, or each of the three ticks would start
    // a turn. Once it has caught up, the latest run goes out with the missed one that was there
    // before.
    return consumeDue().map(({ at, missed }) => [at, missed]);
  });
  const once = [
    [NINE, false],
    [5, true],
  ];
  assert.deepEqual(steps, [[], [], once]);
  assert.equal(findSchedule('s1')?.nextAt, NINE + MINUTE);
});

test('after the clock was put back, tasks run by the new time, and none twice for a small correction', (t) => {
  // Both next times, and the anchor of the interval, were set while the clock was two days ahead.
  // The steps of an interval also reach back before its anchor, so an hourly task can still land
  // on NINE.
  const hourly = { id: 's2', kind: 'every', everyMinutes: 60, anchorAt: NINE + 2 * DAY } as const;
  begin(t, task({ nextAt: NINE + 2 * DAY }), task({ ...hourly, nextAt: NINE + 2 * DAY + 60 * MINUTE }));
  tickOnce({ now: NINE - MINUTE });
  assert.deepEqual([findSchedule('s1')?.nextAt, findSchedule('s2')?.nextAt], [NINE, NINE]);
  tickOnce({ now: NINE });
  // One minute back is within the slack of five: the next times reckoned at NINE are kept, and so
  // NINE does not come due a second time.
  assert.deepEqual(tickOnce({ now: NINE - MINUTE }).missed, []);
  assert.equal(tickOnce({ now: NINE }).missed.length, 0);
  assert.deepEqual([findSchedule('s1')?.nextAt, findSchedule('s2')?.nextAt], [NINE + DAY, NINE + 60 * MINUTE]);
});

test('a task in an unknown time zone has no next run, says why, and stops no other', (t) => {
  const places = [{ timezone: 'Asia/Shangai' }, { id: 's2' }];
  begin(t, ...places.map((place) => task({ ...place, nextAt: NINE })));
  resetScheduleCache(); // as after a start
  // The tick must find s1 without a next time. With NINE still set it would count as behind and
  // run, whatever its zone.
  assert.deepEqual(
    tickOnce({ now: NINE, present: true }).due.map(({ id }) => id),
    ['s2'],
  );
  const { nextAt, nextText, timezone } = taskView(findSchedule('s1')!);
  assert.deepEqual([nextAt, timezone], [0, 'Asia/Shangai']);
  assert.match(nextText, /时区「Asia\/Shangai」不存在/);
});

test('a task without a next run catches nothing up', (t) => {
  // A next time of 0 is reckoned from now, strictly later, so a tick at NINE gives tomorrow and no
  // run for today. The 31st of February stays at 0.
  begin(t, task({ nextAt: 0 }), task({ id: 's2', nextAt: 0, expression: '0 0 31 2 *' }));
  tickOnce({ now: NINE, present: true });
  assert.deepEqual(
    loadSchedules().items.map(({ nextAt, pending }) => [nextAt, pending]),
    [
      [NINE + DAY, null],
      [0, null],
    ],
  );
});

test('the page reports how a run went', (t) => {
  begin(t, task());
  const ok = reportRun('s1', { message: '好'.repeat(500) }, 7);
  // The text is cut from 500 to 400 characters. With neither a reported time nor an earlier run,
  // the moment of the report, 7, is taken.
  assert.deepEqual(ok, task({ lastStatus: 'ok', lastResult: '好'.repeat(400), lastRunAt: 7, updatedAt: 7 }));
  // 1e300 is no usable time, so the earlier 7 stays; a missing message empties the last result.
  const failed = reportRun('s1', { ok: false, at: 1e300 });
  assert.deepEqual([failed?.lastStatus, failed?.lastResult, failed?.lastRunAt], ['failed', '', 7]);
  assert.equal(reportRun('s9', { ok: true }), null);
});

test('the timer goes on after a step that failed', (t) => {
  const file = begin(t, task({ nextAt: 0 }));
  setEnv(t, { DAVUDOV_SCHEDULE_TICK_MS: '300' });
  // The fakes have to be in place before startScheduler, or it would create a real interval that
  // tick cannot move.
  t.mock.timers.enable({ apis: ['setInterval', 'Date'], now: NINE });
  const warned = t.mock.method(console, 'warn', () => {});
  t.after(stopScheduler);
  // The second start finds the timer running and leaves it alone.
  assert.deepEqual([startScheduler().started, startScheduler().started], [true, false]);
  fs.rmSync(path.dirname(file), { recursive: true });
  // A plain file where the folder should be makes storing fail. The task has no next time yet, so
  // the tick has a change to store and runs into it.
  fs.writeFileSync(path.dirname(file), 'no folder');
  t.mock.timers.tick(1000);
  assert.notEqual(runnerState().lastTickError, '');
  assert.equal(warned.mock.callCount(), 1);
  fs.rmSync(path.dirname(file));
  t.mock.timers.tick(1000);
  const { lastTickError, lastTickAt, tickMs, running } = runnerState();
  // The 300 asked for is raised to 1000, so two ticks end at NINE + 2000. The good tick has also
  // cleared the error.
  assert.deepEqual([lastTickError, lastTickAt, tickMs, running], ['', NINE + 2000, 1000, true]);
  assert.equal(findSchedule('s1')?.nextAt, NINE + DAY);
});

test('damaged members of a stored task take their defaults', (t) => {
  const file = begin(t);
  assert.deepEqual(loadSchedules(), { version: 1, updatedAt: '', items: [] });
  // Loading a store that does not exist gives an empty one and writes nothing.
  assert.equal(fs.existsSync(file), false);
  const some = { name: ' x ', prompt: 'p' };
  const items = [
    { ...some, id: 's1', kind: 'every', expression: '* * * * *' },
    { ...some, id: 's3', kind: 'weekly', pending: { at: '5' }, missed: { at: 0 }, nextAt: 1e300, enabled: 0 },
    { ...some, id: 's4', kind: 'every', everyMinutes: 5000 },
    { ...some, id: 's5', prompt: ' ' },
    { ...some, id: 's4' },
    7,
  ];
  fs.mkdirSync(path.dirname(file));
  fs.writeFileSync(file, JSON.stringify({ items }));
  resetScheduleCache();
  // Of six entries four survive: the one with a blank prompt and the bare 7 are dropped.
  const [first, second, third, ...rest] = loadSchedules().items;
  // An interval task has no expression, so that member is taken out of the expected value.
  const { expression: _, ...every } = task() as ScheduleItem & { kind: 'cron' };
  const none = { createdAt: 0, updatedAt: 0, nextAt: 0, anchorAt: 0 };
  assert.deepEqual(first, { ...every, ...none, name: 'x', prompt: 'p', kind: 'every', everyMinutes: 30 });
  // An unknown kind becomes cron, the text "5" is read as a time, and 0 or 1e300 count as no time.
  assert.deepEqual([second?.kind, second?.pending, second?.missed, second?.nextAt], ['cron', { at: 5 }, null, 0]);
  assert.equal(third?.kind === 'every' && third.everyMinutes, 1440);
  assert.deepEqual(
    rest.map(({ id }) => id),
    ['s5'],
    'a copied task gets an id of its own',
  );
  persistSchedules({ items: loadSchedules().items.slice(0, 2) });
  // With s1 and s3 stored the new id is s4; the gap at s2 is not filled.
  assert.equal(newScheduleId(), 's4');
});

test('a damaged file is kept beside the new one', (t) => {
  const file = begin(t);
  fs.mkdirSync(path.dirname(file));
  const warned = t.mock.method(console, 'warn', () => {});
  // Each text fails in its own way: no JSON, no object, and an object without items.
  for (const text of ['{', '[]', '{}']) {
    fs.writeFileSync(file, text);
    // Dropping the cache forces a read of the file just written; otherwise the tasks stored in the
    // round before would be returned.
    resetScheduleCache();
    assert.deepEqual(loadSchedules().items, []);
    persistSchedules({ items: [task()] });
  }
  assert.equal(warned.mock.callCount(), 3);
  const kept = fs.readdirSync(path.dirname(file)).filter((name) => name.includes('damaged'));
  // All three texts survive, so a later damaged copy does not overwrite an earlier one. They are
  // sorted because the order of the file names is not under test.
  assert.deepEqual(kept.map((name) => fs.readFileSync(path.join(path.dirname(file), name), 'utf8')).sort(), [
    '[]',
    '{',
    '{}',
  ]);
  resetScheduleCache();
  assert.deepEqual(loadSchedules().items, [task()]);
});
