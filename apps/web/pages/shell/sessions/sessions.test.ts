/*
 * Checks the two short time formats of a session row, then the marks for sessions that ended
 * unseen. The second test replays successive answers through `takeList`, which keeps its findings
 * in the shared `list`, so each step builds on the one before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SessionList, SessionListRow } from '#contracts/sessions';
import { list, takeList } from './list-state.ts';
import { relTime, shortElapsed } from './times.ts';

test('times of a row', () => {
  // Negative spans stop at zero, and minutes never turn into hours: 3,725 s is 62 × 60 + 5.
  const elapsed: [number, string][] = [
    [-5000, '0s'],
    [59_999, '59s'],
    [65_000, '1m05s'],
    [3_725_000, '62m05s'],
  ];
  for (const [ms, text] of elapsed) assert.equal(shortElapsed(1e12, 1e12 + ms), text);
  const minute = 60_000;
  const ages: [number, string][] = [
    [minute - 1, '刚刚'],
    [59 * minute, '59分'],
    [23.9 * 60 * minute, '23小时'],
    [6.9 * 24 * 60 * minute, '6天'],
  ];
  for (const [ms, text] of ages) assert.equal(relTime(1e12, 1e12 + ms), text);
  assert.equal(relTime(undefined), '');
  // Months count from zero, so this is 5 March, 88 days back; the pattern allows either separator.
  assert.match(relTime(new Date(2024, 2, 5).getTime(), new Date(2024, 5, 1).getTime()), /^3[/月]5日?$/);
});

test('a session that ended unseen is marked until it is opened or runs again', () => {
  const row = (id: string, runs = false) =>
    ({ id, title: '', running: runs ? { jobId: 'j' } : null }) as SessionListRow;
  const answer = (...sessions: SessionListRow[]) => ({ sessions, folders: [] }) as Partial<SessionList>;
  const marks = () => [...list.done.keys()].join();

  takeList(answer(row('a', true), row('b', true), row('c', true)), '', 'b');
  // Rows a and b are absent here: a gets marked, b doesn't because the third argument names it.
  takeList(answer(row('c', true)), 'only c', 'b');
  assert.deepEqual([marks(), list.running.size], ['a', 1], 'the open session needs no mark');
  takeList(answer(row('a'), row('b'), row('c', true)), '', 'b');
  assert.equal(marks(), 'a');
  takeList(answer(row('a', true), row('b'), row('c')), '', 'b');
  assert.equal(marks(), 'c');
  takeList(answer(row('a'), row('c')), '', 'c');
  assert.equal(marks(), 'a');
  takeList(answer(row('a'), row('c')), '', 'a');
  assert.equal(marks(), '');
});
