/*
 * Runs the diff parser on a text with two hunks and compares every line's kind, its two numbers
 * and its text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseUnified } from './chat-diff.ts';

test('every line of a diff keeps its side and its number', () => {
  const unified = [
    '--- a/x',
    '+++ b/x',
    '@@ -7,3 +7,4 @@ title',
    ' kept',
    '--- a list', // a deleted line that begins with dashes
    'without its blank',
    '\\ No newline at end of file',
    '+new',
    '@@ -0,0 +1,2 @@',
    '+first',
    '+',
    '',
  ].join('\n');
  const hunks = parseUnified(unified).map(({ header, lines }) => [
    header,
    ...lines.map(({ t, noA, noB, text }) => `${t} ${noA} ${noB} ${text}`),
  ]);
  // The line that begins with a backslash uses no number, so after `9 8` the added line is 9. The
  // empty string at the end of the split gives no line.
  assert.deepEqual(hunks, [
    ['@@ -7,3 +7,4 @@ title', 'ctx 7 7 kept', 'del 8 null -- a list', 'ctx 9 8 without its blank', 'add null 9 new'],
    ['@@ -0,0 +1,2 @@', 'add null 1 first', 'add null 2 '],
  ]);
  assert.deepEqual(parseUnified(''), []);
});
