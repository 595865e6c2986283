/*
 * Checks how the next version is derived from the last, and which requests the data tab's badge
 * names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bumpPatch } from './adoption-form.ts';
import { badgeOf } from './chat-data.ts';

test('the next version is one step on, however many there were', () => {
  // Only the last number moves, without a carry. What isn't three plain numbers, null included,
  // starts at 0.0.1.
  const cases = [
    ['1.2.9', '1.2.10'],
    ['0.0.1', '0.0.2'],
    ['1.2', '0.0.1'],
    ['v1.2.3', '0.0.1'],
    [null, '0.0.1'],
  ] as const;
  for (const [version, next] of cases) assert.equal(bumpPatch(version), next, String(version));
});

test('of all requests the tab tells the one that matters most', () => {
  // Pending goes before approved, approved before rejected. The number counts the chosen state
  // alone.
  const cases: [states: string[], text: string][] = [
    [['approved', 'pending', 'pending'], '申请中 2'],
    [['rejected', 'approved'], '已通过 1'],
    [['rejected'], '已驳回 1'],
    [['expired'], '无申请'],
    [[], '无申请'],
  ];
  for (const [states, text] of cases) {
    const requests = states.map((status) => ({ status })) as Parameters<typeof badgeOf>[0];
    assert.equal(badgeOf(requests).text, text);
  }
});
