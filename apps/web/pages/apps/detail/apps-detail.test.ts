/*
 * Checks the pure helpers that the detail view exports: the verdict on a version, the labels of
 * declared scopes, and the short forms of sizes and key ids. Most cases are tables of input and
 * expected output, run in a loop.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  declaredScopeRows,
  fmtBytes,
  keyFingerprint,
  scopeRowLabel,
  scopeTextCn,
  versionConclusion,
} from './apps-detail.ts';

test('what a review has come to is what happened last', () => {
  const acknowledged = { id: 'backend', ok: true, requiresAck: true, acknowledged: true };
  const open = { id: 'data', ok: null };
  const checks = [{ id: 'manifest', ok: true }, acknowledged, open];
  // The first two entries of a case are the input and the other four the expected result, in the
  // order in which the loop below picks them from the conclusion.
  const cases: [status: string, reviews: unknown, text: string, tone: string, reason: string, acks: number][] = [
    ['review', [], '审核中', 'plain', '', 0],
    ['dev', 'none', '未送审', 'plain', '', 0],
    ['dev', [{ action: 'submit' }, { action: 'REJECT', comment: ' 缺说明\n请补 ' }], '驳回', 'bad', '缺说明\n请补', 0],
    ['published', [{ action: 'approve', checks }], '通过', 'ok', '', 2],
    ['review', [{ action: 'submit', comment: '第一版' }], '审核中', 'warn', '', 0],
    ['offline', [{ action: 'offline' }], '已提交', 'plain', '', 0],
  ];
  for (const [status, reviews, ...expected] of cases) {
    const { text, tone, reason, acks } = versionConclusion({ status, reviews });
    assert.deepEqual([text, tone, reason, acks.length], expected, `${status} ${JSON.stringify(reviews)}`);
  }
});

test('an app can ask for what it declares, and without that only to read', () => {
  const labels = (requestedScopes: unknown) => declaredScopeRows({ requestedScopes }).rows.map(scopeRowLabel);
  const all = ['全部系统 / 全部设备类型 · 全部数据域（只读）'];
  // Four ways to declare nothing: no value, an empty list, a list without a usable entry, and a
  // bare text. Each must fall back to the single row for everything, read only.
  for (const none of [undefined, [], [null, {}], 'BAS']) assert.deepEqual(labels(none), all);
  assert.deepEqual([declaredScopeRows(null).fallback, declaredScopeRows(null).rows[0]!.id], [true, '*|*|read|*']);
  const domains = { dataDomains: ['runStatus', 'control'] };
  // Two systems and two device types make four rows, with the system as the outer loop. `X` has no
  // name and is shown as its code. No access is declared, yet the rows are expected to say read
  // and write because `control` is among the domains.
  assert.deepEqual(labels({ systems: ['BAS', 'X'], deviceTypes: ['fan', 'pump'], ...domains }), [
    '楼宇自动化 / 风机 · 运行状态、控制下发（读写）',
    '楼宇自动化 / 潜污泵 · 运行状态、控制下发（读写）',
    'X / 风机 · 运行状态、控制下发（读写）',
    'X / 潜污泵 · 运行状态、控制下发（读写）',
  ]);
  assert.deepEqual(labels([{ dataDomains: 'fault', access: 'write' }]), [
    '全部系统 / 全部设备类型 · 故障与告警（读写）',
  ]);
  assert.equal(scopeTextCn([{ system: 'BAS' }, null, { dataDomains: ['level'] }]).split('；').length, 2);
  assert.equal(scopeTextCn('BAS'), '—');
});

test('sizes and keys are told in few characters', async () => {
  // 10239 is still below 10 × 1024 and keeps its decimal, so it rounds to `10.0 KB`, while 10240
  // drops it. Above that, MB is the largest unit, so 5 GB reads 5120.0 MB.
  const sizes = { 0: '—', 512: '512 B', 2048: '2.0 KB', 10239: '10.0 KB', 10240: '10 KB', 3145728: '3.0 MB' };
  for (const [bytes, text] of Object.entries(sizes)) assert.equal(fmtBytes(Number(bytes)), text);
  assert.equal(fmtBytes(5 * 1024 ** 3), '5120.0 MB');
  assert.equal(await keyFingerprint(' k_1 '), await keyFingerprint('k_1'));
  assert.match(await keyFingerprint('k_1'), /^[0-9a-f]{8}$/);
  assert.equal(await keyFingerprint(' '), '');
});
