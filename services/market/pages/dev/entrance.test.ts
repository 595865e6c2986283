/*
 * Checks which title, hint and buttons `refusalOf` picks for each kind of refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { refusalOf } from './entrance.ts';

test('whoever isn’t let in reads why, and what to do now', () => {
  // The hint 市场说的话 is the message passed in below, so those cases have no text of their own.
  // `toString` makes sure that a name inherited by every plain object isn't taken for a known
  // code.
  const cases: [status: number, error: string, title: string, hint: RegExp, actions: string][] = [
    [403, 'dev_forbidden', '还没有开发者权限', /^当前账号还没有开发者权限/, 'market sign-in'],
    [403, 'dev_pending', '开发者身份不可用', /^开发者身份还在等市场管理员审批/, 'market sign-in'],
    [403, 'bad_email', '开发者身份不可用', /^市场说的话$/, 'market sign-in'],
    [403, 'toString', '开发者身份不可用', /^市场说的话$/, 'market sign-in'],
    [401, 'user_login_required', '请先在Tarnello 账号登录', /^已有账号请先登录/, 'sign-in'],
    [400, 'bad_user', '应用市场不可达', /^连不上应用市场/, 'retry'],
    [0, '', '应用市场不可达', /^连不上应用市场/, 'retry'],
  ];
  for (const [status, error, title, hint, actions] of cases) {
    const entrance = refusalOf({ status, body: { error }, message: '市场说的话' });
    assert.deepEqual([entrance.title, entrance.actions?.join(' ')], [title, actions], error);
    assert.match(entrance.hint, hint);
  }
  // With neither a code nor a message, the general text for 403 remains.
  assert.match(refusalOf({ status: 403, body: null, message: '' }).hint, /请到应用市场处理。$/);
});
