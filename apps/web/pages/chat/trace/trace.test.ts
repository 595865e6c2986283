/*
 * Checks the pure parts of the trace view without a page: the name and text of an exported
 * document, and how a session's messages become numbered rounds. The exact strings are part of
 * what is checked, so a changed wording or blank line in the document fails here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReplayMessage } from '#contracts/sessions';
import { traceFileName, traceMarkdown } from './trace-document.ts';
import { emptyReasonOf, roundLabelOf, roundsOf } from './trace-rounds.ts';

/**
 * Months count from 0, so 2 is March; the time is built from local parts.
 */
const at = new Date(2026, 2, 20, 9, 5).getTime();

test('a trace is saved under its session and time, with every step', () => {
  // Slashes, dots, the space and the Chinese character are dropped, which joins `1a` and `2b`.
  assert.equal(traceFileName('session-1a/../2b 中', at), 'trace-session-1a2b-20260320-0905.md');
  assert.equal(traceFileName('中', at), 'trace-new-20260320-0905.md');
  // Covers rounding (12.6 to 13), a negative time shown as 0, CRLF and trailing blanks, and a step
  // with neither name nor status.
  const steps = [
    { name: 'read', status: 'completed', ms: 12.6, input: 'a.md \r\n\r\nb', result: '```js\nlet a;\n```' },
    { name: '', ms: -1 },
  ];
  const text = traceMarkdown(JSON.stringify({ steps }), { title: ' 巡检 ', at });
  assert.match(
    text,
    /^# 执行轨迹\n\n- 会话：巡检\n- 会话 id：（新会话）\n- 导出时间：2026-03-20 09:05\n- 步数：2\n\n## 1\. read\n/,
  );
  assert.match(text, /- 状态：completed\n- 耗时：13ms\n\n参数：\n\n```text\na\.md\n\nb\n```\n/);
  assert.ok(text.includes('\n````text\n```js\nlet a;\n```\n````\n'), 'a fence inside does not end its own');
  assert.match(text, /## 2\. 未知工具\n\n- 状态：completed\n- 耗时：0ms\n\n（这一步没有记录参数与结果）\n\n---\n/);
  for (const json of ['{', '{}', '']) assert.match(traceMarkdown(json), /- 步数：0\n\n（这一轮没有工具步骤）\n/);
});

test('a session’s rounds are counted by its answers, and one without steps says why', () => {
  const answer = (more: object) => ({ role: 'assistant', text: '', trace: [], ...more }) as ReplayMessage;
  const messages = Array.from({ length: 100 }, (_, n) => (n % 2 ? answer({ turnId: `${n}` }) : { role: 'user' }));
  const rounds = roundsOf(messages as ReplayMessage[]);
  // The odd half of 100 messages are answers. They are numbered 1 to 50 before the cut to the
  // newest 40, so the first one kept is 11.
  assert.deepEqual([rounds.length, rounds[0]?.round, rounds.at(-1)?.round], [40, 11, 50]);
  // The first case is cancelled as well, yet gives the plan reason, because that is tested before
  // the status.
  const cases: [object, RegExp | string][] = [
    [{ plan: true, status: 'cancelled' }, /计划轮/],
    [{ status: 'failed' }, /失败\/停止/],
    [{}, /更早的会话记录/],
    [{ turnId: '7' }, /没有调用工具/],
    [{ trace: [{ name: 'read' }] }, ''],
  ];
  for (const [more, reason] of cases) {
    const [round] = roundsOf([answer(more)]);
    if (reason === '') assert.deepEqual([emptyReasonOf(round!), roundLabelOf(round!)], ['', '第 1 轮 · 1 步']);
    else assert.match(emptyReasonOf(round!), reason as RegExp);
  }
});
