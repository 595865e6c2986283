/*
 * Pins the limits at which a finished turn earns a notification, and the wording of its text,
 * using fixed values instead of page state and clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notifyBody, shouldNotify } from './chat-notify.ts';

test('only a long turn that nobody watched is told of, and not twice within a minute', () => {
  // Rows without lastAt fall back to 0, so this must be at least 60_000 for the gap to have
  // passed.
  const now = 1_000_000;
  const away = { hidden: true, focused: false, now, elapsedMs: 30_000 };
  const cases: [Parameters<typeof shouldNotify>[0], boolean][] = [
    [away, true],
    [{ ...away, elapsedMs: 29_999 }, false],
    [{ ...away, enabled: false }, false],
    [{ ...away, hidden: false, focused: true }, false],
    [{ ...away, hidden: false }, true], // another window is in front of it
    [{ ...away, lastAt: now - 59_999 }, false],
    [{ ...away, lastAt: now - 60_000 }, true],
  ];
  for (const [given, told] of cases) assert.equal(shouldNotify(given), told, JSON.stringify(given));
  // A turn that is both ok and stopped counts as completed.
  assert.equal(notifyBody(' 巡检 ', true, true), '任务已完成：巡检');
  assert.equal(notifyBody('', false, true), '任务已停止：本轮任务');
  assert.equal(notifyBody('巡检', false, false), '任务失败：巡检');
});
