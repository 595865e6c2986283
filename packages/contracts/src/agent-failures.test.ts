/*
 * Holds the two judgements on a failed run against sample output: which kind of failure it is, and
 * whether to try again. Several samples carry digits or words that look like a status or a reason
 * but are none.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyError, isTransient } from './agent-failures.ts';

test('a failure is known by what the agent runtime wrote last', () => {
  // The rows guard the order of the patterns and the digits around a status: `quota exceeded
  // (429)` is a matter of quota because that pattern comes first, and 140125 contains 401 without
  // being one. A session's id is cut out beforehand, so `context-402` counts for nothing.
  const cases: [string, number | null, string][] = [
    ['HTTP 401 Unauthorized', 1, 'invalid_api_key'],
    ['model endpoint: CERT_NOT_YET_VALID', 1, 'network'],
    ['quota exceeded (429)', 1, 'quota_exceeded'],
    ['Too Many Requests', 1, 'rate_limited'],
    ['prompt is too long', 1, 'context_overflow'],
    ['maximum context length is 131072 tokens, you requested 140125', 1, 'context_overflow'],
    ['EACCES /tmp/dsh-acl-locks/1', 1, 'sandbox_lock'],
    ['session 7f401c22 does not exist', 1, 'session_missing'],
    ['Error: session "context-402" not found', 1, 'session_missing'],
    ['unknown session 4290', 1, 'session_missing'],
    ['session 1 does not exist\nHTTP 401', 1, 'invalid_api_key'],
    ['', 3, 'exit_3'],
    ['first\nlast \n\n', null, 'exit_null'],
  ];
  for (const [text, exitCode, code] of cases) assert.equal(classifyError(text, exitCode).code, code, text);
  assert.equal(classifyError('first\nlast \n\n', null).hint, 'last');
  assert.equal(classifyError('', 3).hint, '未识别的错误');
  for (const code of ['ERR_PROXY_TUNNEL', 'UNABLE_TO_VERIFY_LEAF_SIGNATURE', 'DEPTH_ZERO_SELF_SIGNED_CERT']) {
    assert.match(classifyError(code, 1).hint, /代理、证书或本机时间/, code);
  }
});

test('only what may pass is tried again', () => {
  // The part before the colon decides unless the text names a passing fault: `exit_1` is tried
  // again for its 503, `spawn_error: network` isn't.
  const cases: [string, string, boolean][] = [
    ['stalled: 连续 120 秒无输出', '', true],
    ['exit_1', 'upstream answered 503', true],
    ['network', 'connect ECONNREFUSED', true],
    ['network', 'ERR_PROXY_TUNNEL', false],
    ['spawn_error: network', '', false],
    ['context_overflow', 'you requested 142900 tokens', false],
    ['session_missing', 'session 5029 not found', false],
  ];
  for (const [error, text, transient] of cases) assert.equal(isTransient(error, text), transient, error);
});
