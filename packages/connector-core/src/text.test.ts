/*
 * Pins down the text helpers by exact output: column widths, table layout, and the short forms of
 * times, durations and authorization headers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { displayWidth, formatDuration, formatTime, maskAuthorization, renderTable } from './text.ts';

test('widths are those of a terminal', () => {
  // 𠀀 and 😀 are two UTF-16 units each but one code point, so widths must be counted by code point.
  // 😀 lies in none of the wide ranges and counts 1.
  const widths = { 能力: 4, abc: 3, '１': 2, '\u3000': 2, '─': 1, '…': 1, 𠀀: 2, '😀': 1 };
  for (const [text, width] of Object.entries(widths)) assert.equal(displayWidth(text), width, text);
});

test('a table stays aligned, and its last column is not padded', () => {
  assert.equal(
    renderTable(
      ['能力', '访问'],
      [
        ['pump.a', '读'],
        ['b', null],
      ],
    ),
    '能力    访问\n──────  ────\npump.a  读\nb',
  );
  // `wide` overruns its width of 2 and pushes the next cell along instead of being cut.
  assert.equal(renderTable(['a', 'b'], [['wide', 1]], { gap: 0, widths: [2, 3] }), 'a b\n─────\nwide1');
});

test('times, durations and headers have one short form', () => {
  // Built from local parts, with month 2 meaning March, so the expected text holds in any time
  // zone.
  const time = new Date(2024, 2, 5, 7, 8, 9).getTime();
  assert.deepEqual([formatTime(time), formatTime('soon'), formatTime(null)], ['03-05 07:08:09', 'soon', '']);
  // 1250 ms is 12.5 tenths, which rounds to 13 and shows as 1.3s.
  const durations = { 999: '999ms', 1000: '1.0s', 1250: '1.3s', 61500: '61.5s', none: '0ms' };
  for (const [ms, text] of Object.entries(durations)) assert.equal(formatDuration(ms), text);
  const headers = {
    'AppToken abcdefgh': 'AppToken abcd…gh',
    'AppToken abcde': 'AppToken abcd…de',
    'Bearer abcd': 'Bearer …',
    abcdefgh: '（无）',
    '': '（无）',
  };
  for (const [header, shown] of Object.entries(headers)) assert.equal(maskAuthorization(header), shown);
});
