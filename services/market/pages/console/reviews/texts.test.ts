/*
 * Pins down the words that reviewers read: the sentence made from a manifest, and the state, count
 * and note of a check before and after somebody confirms it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { GateCheck } from '#contracts/market-apps';
import { checkState, confirmed, countChecks } from './checks.ts';
import { manifestText } from './texts.ts';

test('a manifest reads as one sentence, whatever form its scopes have', () => {
  // An empty or absent part reads as `*`, so the scope `{}` becomes `* / * / *`. The object form
  // has plural keys and may hold a bare string instead of a list.
  const cases: [manifest: unknown, text: string][] = [
    [undefined, '未声明额外能力。未声明数据范围。'],
    [{ requestedCapabilities: [], requestedScopes: [] }, '未声明额外能力。未声明数据范围。'],
    [
      {
        requestedCapabilities: ['device.list', 'device.get'],
        requestedScopes: [{ system: 'BAS', deviceType: '', dataDomains: ['level', 'fault'] }, {}],
      },
      '声明能力 2 项：device.list、device.get。数据范围：BAS / * / level,fault；* / * / *。',
    ],
    [
      { requestedScopes: { systems: ['BAS', 'FAS'], deviceTypes: 'pump' } },
      '未声明额外能力。数据范围：系统 BAS,FAS / 设备类型 pump / 数据域 *。',
    ],
  ];
  for (const [manifest, text] of cases) assert.equal(manifestText(manifest), text);
});

test('what waits for a person has not failed, and is noted once when it is confirmed', () => {
  const check = (more: Partial<GateCheck>): GateCheck => ({
    id: 'backend',
    name: '后台',
    ok: null,
    detail: '内网',
    ...more,
  });
  // The second check shows that a failure stays a failure even if it asks for confirmation.
  const waiting = check({ requiresAck: true });
  const states = [check({ ok: true }), check({ ok: false, requiresAck: true }), waiting, check({})];
  assert.deepEqual(
    states.map((one) => checkState(one)[1]),
    ['通过', '不通过', '需确认', '跳过'],
  );
  // What still waits for a person is counted as skipped, together with the check that has no
  // result.
  assert.deepEqual(countChecks(states), { passed: 1, failed: 1, skipped: 2 });
  const [noted] = confirmed([waiting], '已到现场看过');
  assert.deepEqual([checkState(noted!)[1], noted!.detail], ['已确认', '内网（管理员已确认：已到现场看过）']);
  // Confirming a second time must not add the note again.
  assert.deepEqual(confirmed([noted!], '已到现场看过'), [noted]);
  assert.equal(confirmed([waiting], '')[0]!.detail, '内网');
});
