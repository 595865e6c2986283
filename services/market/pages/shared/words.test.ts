/*
 * Checks the wording helpers shared by the pages: waiting times, version order, data scopes, key
 * states, request expiry and key fingerprints. Most tests walk a table of inputs and expected
 * texts, with the edge cases among them. Expiry is tested against the real clock through `inDays`,
 * so those cases are built relative to now.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { daysUntil, expiringSoon, keyFingerprint, keyStateOf, requestExpiry, scopeText } from './data-access.ts';
import { actionLabel, roleLabel } from './labels.ts';
import { cmpVersion, hoursText } from './texts.ts';

const DAY_MS = 86_400_000;
/**
 * Negative days give a moment in the past.
 */
const inDays = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString();

test('waiting times read as people say them', () => {
  // The rows sit at the changes of unit: 0 and negative hours are lifted to one minute, 24 is the
  // first value told in days, and 5.26 rounds to 5.3.
  const cases: [hours: unknown, text: string][] = [
    [0, '1 分钟'],
    [0.5, '30 分钟'],
    [5, '5 小时'],
    [5.26, '5.3 小时'],
    [24, '1.0 天'],
    [36, '1.5 天'],
    [-3, '1 分钟'],
    [undefined, '1 分钟'],
  ];
  for (const [hours, text] of cases) assert.equal(hoursText(hours), text);
});

test('versions are ordered by number, then by text', () => {
  const inOrder = ['0.9', '1.2', '1.2.0', '1.2.0-rc1', '1.9.9', '1.10.0', '2.0.0+b'];
  // Sorting starts from the reversed list, since a stable sort with a comparator that found
  // everything equal would otherwise pass.
  assert.deepEqual(inOrder.toReversed().sort(cmpVersion), inOrder);
  assert.equal(cmpVersion('2.0.0', '2.0.0'), 0);
});

test('data scopes read as one line, and unknown codes as they are', () => {
  const scope = { system: 'BAS', deviceType: 'pump', dataDomains: ['runStatus', 'level'], access: 'read' };
  const cases: [scopes: unknown, text: string][] = [
    [[scope], 'BAS 环境与设备监控 / 潜污泵 · 运行状态、水位/液位（只读）'],
    [[{ dataDomains: [] }], '全部系统 / 全部设备 · 全部数据域（只读）'],
    [
      [{ system: 'XYZ', deviceType: '*', dataDomains: ['heat'], access: 'write' }, scope],
      'XYZ / 全部设备 · heat（读写）；BAS 环境与设备监控 / 潜污泵 · 运行状态、水位/液位（只读）',
    ],
    [[], '—'],
    [null, '—'],
  ];
  for (const [scopes, text] of cases) assert.equal(scopeText(scopes), text);
  // `toString` exists on each plain object, so this fails if a label is looked up without regard
  // to inherited names.
  assert.equal(actionLabel('toString'), 'toString');
  assert.equal(roleLabel(''), '用户');
});

test('a key runs out, and says so thirty days before', () => {
  // 0.00002 days is about 1.7 seconds, so the key has only just run out.
  assert.equal(keyStateOf({ status: 'active', expiresAt: inDays(-0.00002) }), 'expired');
  // Revoked wins over expired when both hold.
  assert.equal(keyStateOf({ status: 'revoked', expiresAt: inDays(-1) }), 'revoked');
  assert.equal(keyStateOf(null), 'active');
  // Exactly 30 days still counts as soon, 31 is too far off, and a key already past its end is no
  // longer expiring.
  const soon = [30, 31, -1].map((days) => expiringSoon({ status: 'active', expiresAt: inDays(days) }));
  assert.deepEqual([...soon, expiringSoon({ status: 'active' })], [true, false, false, false]);
  assert.equal(daysUntil('soon'), null);
});

test('a request holds from its approval on', () => {
  assert.equal(requestExpiry({ days: 90 }), '90 天（批准后起算）');
  // Ten days are counted from the decision; in the next case the grant's own end takes precedence
  // over that sum.
  assert.equal(requestExpiry({ days: 10, decidedAt: '2027-01-05T12:00:00Z' }), '2027-01-15');
  assert.equal(requestExpiry({ days: 10, grant: { expiresAt: '2027-02-01T12:00:00Z' } }), '2027-02-01');
  assert.equal(requestExpiry(null), '—');
});

test('a key has the same fingerprint wherever the page is open', async (t) => {
  assert.equal(await keyFingerprint(' k-1 '), await keyFingerprint('k-1'));
  assert.equal(await keyFingerprint('abc'), 'ba7816bf');
  // From here on `crypto` has no `subtle`, so the fingerprint has to come from a path that does
  // without it. The mock belongs to this test's context and is undone when the test ends.
  t.mock.getter(globalThis, 'crypto', () => ({}));
  assert.equal(await keyFingerprint('a'), 'e40c292c');
  assert.equal(await keyFingerprint(' '), '—');
});
