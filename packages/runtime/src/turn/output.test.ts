/*
 * Checks that extractAnswer cuts at the reasoning marker and keeps [2m] when no escape character
 * precedes it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractAnswer } from './output.ts';

test('a plain answer is read without colours and without the reasoning behind it', () => {
  assert.equal(
    extractAnswer('\x1b[1;32m水泵\x1b[0m正常\r\n\r\n风机 [2m]\r\ndsh: reasoning: 先看\r\n'),
    '水泵正常\n\n风机 [2m]',
  );
  assert.equal(extractAnswer(''), '');
});
