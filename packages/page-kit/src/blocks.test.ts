/*
 * Checks the plain functions behind the page blocks, without drawing a page: arranging table rows,
 * reading an address and writing numbers, times and sizes. Inputs stand beside their expected
 * results, mostly the edges where a value is missing, damaged or about to change its unit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Column, dayAndTime, fileSize, readAddress, shortNumber } from '#kit';
import { arrange } from './table/rows.ts';

interface Pump {
  name: string;
  level?: number;
}

const NAME: Column<Pump> = { title: '名称', value: ({ name }) => name };
/**
 * Undefined for the pump without a level, which therefore comes last whether the order rises or
 * falls.
 */
const LEVEL: Column<Pump> = { title: '水位', value: ({ level }) => level };
const PUMPS: Pump[] = [
  { name: '10 号泵', level: 9 },
  { name: '2 号泵' },
  { name: 'Fan A', level: 80 },
  { name: '阀门', level: 9 },
];

test('rows are searched by every word and sorted by number, without moving equal ones or those that say nothing', () => {
  // Digits in names compare as numbers, so 2 comes before 10. Words may match in different
  // columns, as `FAN` and `80` do, but one row must hold them all.
  const cases: [search: string, column: Column<Pump> | null, falling: boolean, names: string[]][] = [
    ['', null, false, ['10 号泵', '2 号泵', 'Fan A', '阀门']],
    ['', NAME, false, ['2 号泵', '10 号泵', '阀门', 'Fan A']],
    ['', LEVEL, false, ['10 号泵', '阀门', 'Fan A', '2 号泵']],
    ['', LEVEL, true, ['Fan A', '10 号泵', '阀门', '2 号泵']],
    [' FAN  80 ', null, false, ['Fan A']],
    ['泵 80', null, false, []],
  ];
  const arranged = arrange([NAME, LEVEL]);
  for (const [search, column, falling, names] of cases) {
    // Without a column this passes null, and the rows keep their given order.
    const found = arranged(PUMPS, search, column && { column, falling });
    assert.deepEqual(
      found.map(({ name }) => name),
      names,
      `${search} ${column?.title} ${falling}`,
    );
  }
});

test('an address has a path and a query, however damaged', () => {
  // A lone `%` can't be decoded and stays as it is; the second `?` belongs to the value of `tab`.
  const cases: [hash: string, path: string[], query: Record<string, string>][] = [
    ['', [], {}],
    ['#/', [], {}],
    ['#/apps/%E6%B3%B5?open=pump%401.0.0&tab=a?b', ['apps', '泵'], { open: 'pump@1.0.0', tab: 'a?b' }],
    ['#/100%', ['100%'], {}],
  ];
  for (const [hash, path, query] of cases) {
    const address = readAddress(hash);
    assert.deepEqual([address.path, Object.fromEntries(address.query)], [path, query], hash);
  }
});

test('counts are shown in a few characters', () => {
  const counts = [0, 999, 1000, 1500, 2_500_000, 3e9, 'x', null].map(shortNumber);
  assert.deepEqual(counts, ['0', '999', '1.0k', '1.5k', '2.50M', '3.00B', '0', '0']);
});

test('times and sizes that are none show as a dash', () => {
  // Built from local parts, so the expected text holds in any time zone, also for the UTC text of
  // the same moment.
  const local = new Date(2026, 0, 5, 9, 7);
  assert.deepEqual([local.getTime(), local.toISOString(), 0, '', null, 'soon'].map(dayAndTime), [
    '2026-01-05 09:07',
    '2026-01-05 09:07',
    '—',
    '—',
    '—',
    '—',
  ]);
  // The unit changes at exactly 1024; a size given as text counts as none.
  assert.deepEqual([0, 1023, 1024, 1024 ** 2, '12'].map(fileSize), ['0 B', '1023 B', '1.0 KB', '1.0 MB', '—']);
});
