/*
 * Checks which key, text, tone and hover text appStateInfo gives for known, odd and missing
 * states, and that the shared table can't be changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APP_STATE_MAP, appStateInfo } from './app-status.ts';

test('a state has its text and colours, and one that nobody knows says so', () => {
  // A version of 0 is shown while a blank one is left out, and a state must match in case: `Draft`
  // is not `draft`.
  const cases: [
    state: unknown,
    options: Parameters<typeof appStateInfo>[1],
    key: string,
    text: string,
    tone: string,
  ][] = [
    ['draft', {}, 'draft', '未纳管', 'muted'],
    ['adopted', { version: ' 1.2.0 ' }, 'adopted', '已纳管 v1.2.0', 'info'],
    ['adopted', { version: 0 }, 'adopted', '已纳管 v0', 'info'],
    ['adopted', { version: ' ' }, 'adopted', '已纳管', 'info'],
    ['published', { version: '1.2.0' }, 'published', '已上架', 'ok'],
    ['Draft', {}, 'unknown', '状态未知', 'muted'],
    ['toString', {}, 'unknown', '状态未知', 'muted'],
    [undefined, undefined, 'unknown', '状态未知', 'muted'],
  ];
  for (const [state, options, ...expected] of cases) {
    const { key, text, tone } = appStateInfo(state, options);
    assert.deepEqual([key, text, tone], expected);
  }
  assert.equal(appStateInfo('unknown', { title: '' }).title, '市场状态未同步（未登录或市场不可达）');
  assert.equal(appStateInfo('unknown', { title: '离线' }).title, '离线');
  // Object.assign throws on a frozen target, so this needs the entries frozen and not just the map
  // around them.
  assert.throws(() => Object.assign(APP_STATE_MAP.draft, { text: '草稿' }));
});
