/*
 * Runs boundToolInput and boundedToolResult on sample values and compares what comes out. The
 * input side is checked first for the shape it gives a value and then for the length of its JSON
 * text under several budgets; the result side is checked for its text and its truncated flag.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { boundedToolResult, boundToolInput } from './bounds.ts';

test('a tool input becomes a short record', () => {
  const cyclic: Record<string, unknown> = {};
  cyclic.self = cyclic;
  const cases: [string, unknown, unknown][] = [
    ['nothing', null, {}],
    ['a plain text', 'ls', { value: 'ls' }],
    ['small values', { n: 1, on: true, none: null, list: [1, 'a'] }, { n: 1, on: true, none: null, list: [1, 'a'] }],
    [
      'a written file',
      { file_path: 'a.txt', content: 'x'.repeat(5000) },
      { file_path: 'a.txt', content: 'x'.repeat(300), _truncated: true },
    ],
    ['deep nesting', { a: { b: { c: [1] } } }, { a: { b: { c: '[1]' } }, _truncated: true }],
    ['no data form', { f: () => 1 }, { f: '', _truncated: true }],
  ];
  for (const [what, input, bounded] of cases) assert.deepEqual(boundToolInput(input), bounded, what);
  // The copy stops at the depth limit, where the cycle has no JSON text and becomes an empty
  // string.
  assert.doesNotThrow(() => boundToolInput(cyclic));
  // Of 60 members 50 are kept, and `_truncated` makes 51.
  const many = boundToolInput(Object.fromEntries(Array.from({ length: 60 }, (_, i) => [`k${i}`, i])));
  assert.equal(Object.keys(many).length, 51);
});

test('whatever a tool input holds, its JSON text keeps to the budget', () => {
  const inputs = [
    { list: Array.from({ length: 50 }, () => 'x'.repeat(300)) },
    Object.fromEntries(Array.from({ length: 50 }, (_, i) => [`${'k'.repeat(79)}${i}`, 'x'.repeat(300)])),
    { ['"'.repeat(80)]: '"'.repeat(300) },
    { text: '\n'.repeat(300), deep: { list: [['\\'.repeat(400)]] } },
  ];
  for (const input of inputs) {
    // A budget of 50 is raised to 200, and undefined means the default of 2048.
    for (const budget of [50, 1024, undefined]) {
      const bounded = boundToolInput(input, budget);
      assert.ok(JSON.stringify(bounded).length <= Math.max(200, budget ?? 2048));
    }
  }
});

test('a tool result becomes a text within its budget', () => {
  // The mark takes 12 of the 4096 characters, which leaves 4084.
  assert.deepEqual(boundedToolResult('x'.repeat(5000)), {
    result: `${'x'.repeat(4084)}…[truncated]`,
    truncated: true,
  });
  assert.deepEqual(boundedToolResult({ a: 1 }), { result: '{"a":1}', truncated: false });
  assert.deepEqual(boundedToolResult(undefined), { result: '', truncated: false });
  assert.deepEqual(boundedToolResult(null), { result: 'null', truncated: false });
  // A budget of 10 is raised to 32: 20 characters of text and the mark.
  assert.equal(boundedToolResult('x'.repeat(50), 10).result.length, 32);
});
