/*
 * Checks the question panel's logic without a DOM: how a raw question is normalised, how a run of
 * actions changes the state, and how a choice is put into words. The helper `after` normalises a
 * question, folds the actions over its initial state and returns the final state with the panel
 * and the answer payload.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AskQuestion } from '#contracts/chat';
import {
  type AskAction,
  answerPayload,
  initialState,
  normalizeQuestion,
  reduce,
  selectionLabel,
} from './chat-askpanel.ts';

const options = ['甲', '乙', '丙'].map((label) => ({ label, description: '', value: '' }));

function after(question: Partial<AskQuestion>, ...actions: AskAction[]) {
  const panel = normalizeQuestion({ id: 'q1', question: '选哪个？', ...question })!;
  const state = actions.reduce((before, action) => reduce(panel, before, action), initialState(panel));
  return { ...state, panel, answer: answerPayload(panel, state) };
}

test('a question is brought into the form that the panel shows', () => {
  assert.equal(normalizeQuestion({ id: 'q1', question: ' ' }), undefined);
  // Twelve blank labels test two rules at once: the list is cut to nine, and a blank label is
  // replaced by its position counted from 1.
  const many = Array.from({ length: 12 }, () => ({ label: ' ', description: '', value: '' }));
  const question = normalizeQuestion({ question: ' 问 ', options: many, page: { index: 5, total: 3 } })!;
  assert.deepEqual(
    question.options.map((option) => option.label),
    Array.from({ length: 9 }, (_, index) => `选项 ${index + 1}`),
  );
  assert.deepEqual([question.question, question.status, question.page], ['问', 'waiting', { index: 3, total: 3 }]);
});

test('choosing, typing and sending', () => {
  const choose = (index: number): AskAction => ({ type: 'TOGGLE', index });
  const submit: AskAction = { type: 'SUBMIT' };
  // In single choice a second toggle keeps the option chosen, and index 6 has no option, so it
  // changes nothing.
  assert.deepEqual(after({ options }, choose(1), choose(1), choose(6)).selected, [1]);
  // Option 1 is added and taken out again; the rest comes out sorted, not in the order of
  // choosing.
  assert.deepEqual(after({ options, multiSelect: true }, choose(2), choose(0), choose(1), choose(1)).selected, [0, 2]);
  assert.deepEqual(after({ options, multiSelect: true }, choose(2), choose(0)).answer.optionIndexes, [1, 3]);
  assert.equal(after({ options }, { type: 'MOVE', delta: -1 }, { type: 'MOVE', delta: 9 }).cursor, 2);

  assert.equal(after({}, { type: 'TEXT', text: ' ' }, submit).error, '先选一项，或输入你的答案');
  assert.equal(after({ options, allowFreeText: false }, submit).error, '先选一项');
  // Once SUBMIT has set `submitting`, the later toggle and skip are dropped.
  const sent = after({ options }, choose(0), submit, choose(1), { type: 'SKIP' });
  assert.deepEqual([sent.submitting, sent.selected], [true, [0]]);
  const failed = after({ options }, choose(0), submit, { type: 'ERROR', message: '' });
  assert.deepEqual([failed.submitting, failed.error], [false, '提交失败，请重试']);
});

test('a choice in words', () => {
  const label = (selected: number[], text = '') => selectionLabel({ options }, { selected, text });
  assert.equal(label([0, 2, 7], ' 尽快 '), '1) 甲、3) 丙；补充：尽快');
  assert.equal(label([1]), '2) 乙');
  assert.equal(label([], ' 尽快 '), '尽快');
  assert.equal(label([]), '（未作答）');
});
