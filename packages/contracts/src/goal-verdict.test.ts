/*
 * Checks that `parseGoalVerdict` reads a verdict from a model's answer, and that
 * `verdictInstruction` asks for a form this parser accepts. The first test is a table of answers
 * with the expected fields; the second feeds the instruction's own sample line back into the
 * parser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseGoalVerdict, verdictInstruction } from './goal-verdict.ts';

/**
 * Spread last in the comparison below, so its `parsed: false` replaces the default true.
 */
const none = { done: false, reason: '', parsed: false, source: '' };

test('a verdict is found in the forms that models write, and never guessed', () => {
  // The last prefix decides: a broken one after a good one gives no verdict. A form that yields
  // nothing hands over to the next, as where prefix words without braces leave the mark to win
  // over the fence.
  const cases: [string, object][] = [
    ['好了。\n目标状态：{"done":true,"reason":"ok"}', { done: true, reason: 'ok', source: 'prefix' }],
    ['目标状态：{"done":true}\n目标状态：{"done":false}', { done: false, reason: '', source: 'prefix' }],
    ['目标状态：{"done":true}\n目标状态：{done:true}', none],
    ['目标状态:{"done":true}', none],
    ['目标状态：{"done":false,"reason":"缺 \\"}\\" 号"} 以上', { done: false, reason: '缺 "}" 号', source: 'prefix' }],
    ['目标状态：{见下} {"done":true}', none],
    ['目标状态：{"done":"true"}', none],
    ['目标状态：已完成', none],
    ['目标状态：{"done":true', none],
    ['<!--davudov-goal: {"done":true} -->', { done: true, reason: '', source: 'mark' }],
    ['<!--davudov-goal:\u3000{"done":true}\u3000-->', { done: true, reason: '', source: 'mark' }],
    ['<!--davudov-goal: {"done":true}', none],
    [
      '```json\n{"done":true}\n```\n<!--davudov-goal:{"done":false}-->\n目标状态：差一点',
      { done: false, source: 'mark' },
    ],
    ['```json\n{"done":true}\n```', { done: true, source: 'fence' }],
    ['```\n{"done":true}\n```\n```\nnpm test\n```', none],
    ['```\n{"done":true}\n```\n```没有收尾', { done: true, source: 'fence' }],
    ['```\n结论 {"done":false,"reason":"x"}。\n```', { done: false, reason: 'x', source: 'fence' }],
    ['```json\n{"summary":"…","goal":{"done":true,"reason":"ok"}}\n```', { done: true, reason: 'ok', source: 'fence' }],
    ['目标已经完成', none],
    ['', none],
  ];
  for (const [answer, expected] of cases) {
    assert.deepEqual(parseGoalVerdict(answer), { reason: '', parsed: true, ...expected }, answer);
  }
});

test('the instruction names the round and a form that is read back', () => {
  const [first, form] = verdictInstruction(8, 3).split('\n');
  assert.match(first!, /第 3\/8 轮/);
  // `true|false` is not JSON, so one value is chosen first. A failed parse would give an empty
  // reason.
  assert.equal(parseGoalVerdict(form!.replace('true|false', 'true')).reason, '一句话说明');
});
