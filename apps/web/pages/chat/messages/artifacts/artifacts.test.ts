/*
 * Checks two pure functions: the merging of artifact records into cards, and the CSV reader.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dedupeArts } from './artifact-records.ts';
import { parseCsv } from './csv.ts';

test('one file has one card, where it first came up, as its best source tells it', () => {
  // 'Out/A.md' and 'out/a.md' share a key. 'present' outranks 'write' and takes over the first
  // place, and the later 'write' cannot win it back. Records without a path are told apart by id,
  // and one without an id is dropped.
  const cards = dedupeArts([
    { id: 'a_1_1', relPath: 'Out/A.md', source: 'write' },
    { id: 'a_1_2' },
    { id: 'a_1_3' },
    { relPath: 'no-id.md' },
    { id: 'a_1_4', relPath: 'out/a.md', source: 'present', description: '报告' },
    { id: 'a_1_5', relPath: 'out/a.md', source: 'write' },
  ]);
  assert.deepEqual(
    cards.map(({ id, name, source, description }) => [id, name, source, description]),
    [
      ['a_1_4', '成果', 'present', '报告'],
      ['a_1_2', '成果', 'write', ''],
      ['a_1_3', '成果', 'write', ''],
    ],
  );
});

test('cells of a CSV file stay as they are', () => {
  // Covers leading zeros, CRLF, a final newline that adds no row, and quoted commas, quotes and
  // newlines.
  const cases: [text: string, rows: string[][]][] = [
    ['', []],
    [
      'a,b\r\n007,1-2\n',
      [
        ['a', 'b'],
        ['007', '1-2'],
      ],
    ],
    [
      '"x, ""y""\nz",\n,',
      [
        ['x, "y"\nz', ''],
        ['', ''],
      ],
    ],
  ];
  for (const [text, rows] of cases) assert.deepEqual(parseCsv(text), rows);
});
