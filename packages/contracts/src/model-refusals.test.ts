/*
 * Pins down how refusals from model endpoints are sorted into kinds, with tables of sample replies
 * run through the two readers. One table gives whole answers with their HTTP status to
 * `readRefusal`; the other gives single stream events to `refusalIn`, which works out a status and
 * then hands the event to `readRefusal`. Both therefore rest on the same patterns and order of
 * checks, so a changed pattern can move rows in either table.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type RefusalKind, readRefusal, refusalIn } from './model-refusals.ts';

test('what endpoints refuse is known by the words of each of them', () => {
  // Several rows hold only because of the order of checks. Status 429 alone means `passing`, but
  // 欠费 in the words is looked for first and gives `credit`. Paths are cut out before the search
  // for "model", so `/model-api/v1/messages` with 404 stays `address`. A status of 200 is replaced
  // by the body's own code, here 429, or by 404 where it has none.
  const cases: [number, string | object, RefusalKind][] = [
    [401, { message: 'Invalid API Key' }, 'key'],
    [404, '{"detail":"Not Found"}', 'address'],
    [404, { message: 'Invalid URL (POST /v1/messages)' }, 'address'],
    [405, '<h1>405 Not Allowed</h1>', 'address'],
    [404, 'Cannot POST /model-api/v1/messages', 'address'],
    [200, '{"error":"Unexpected endpoint or method. (POST /v1/messages)"}', 'address'],
    [200, { code: 429, message: 'Rate limit reached' }, 'passing'],
    [404, { message: 'The model `Qwen/Qwen3-8B` does not exist.' }, 'model'],
    [404, '{"error":"model \'qwen3\' not found, try pulling it first"}', 'model'],
    [400, { message: 'Model Not Exist' }, 'model'],
    [503, { message: '当前分组 default 下对于模型 qwen 无可用渠道' }, 'model'],
    [402, { message: 'Insufficient Balance' }, 'credit'],
    [429, { code: '1113', message: '您的账户已欠费，请充值后重试' }, 'credit'],
    [429, { type: 'exceeded_current_quota_error', message: 'Your account is suspended' }, 'credit'],
    [400, { code: 'Arrearage', message: 'Access denied' }, 'credit'],
    [429, { message: 'Rate limit reached' }, 'passing'],
    [502, '<html>Bad gateway</html>', 'passing'],
    [503, { message: 'Loading model', type: 'unavailable_error' }, 'loading'],
    [413, 'Request Entity Too Large', 'too_long'],
    [400, { message: "This model's maximum context length is 32768 tokens" }, 'too_long'],
    [400, { message: 'Prompt 超长' }, 'too_long'],
    [400, { message: 'Input token length too long' }, 'too_long'],
    [400, { message: 'Prompt tokens too long' }, 'too_long'],
    [400, { message: 'Total tokens of image and text exceed max message tokens' }, 'too_long'],
    [400, { message: 'Content Exists Risk' }, 'content'],
    [400, { code: 'DataInspectionFailed', message: 'Input data may contain inappropriate content.' }, 'content'],
    [400, { message: '系统检测到输入或生成内容可能包含不安全或敏感内容' }, 'content'],
    [400, { message: 'The `content[].thinking` in the thinking mode must be passed back to the API.' }, 'thoughts'],
    [400, { message: 'tools.3.custom.name: String should match pattern' }, 'tool'],
    [400, { message: 'Failed to initialize samplers: failed to parse grammar' }, 'tool'],
    [400, { message: 'messages: at least one message is required' }, 'final'],
  ];
  for (const [status, said, kind] of cases) {
    // Strings go in raw, to stand for pages and unusual JSON; objects are wrapped under `error`.
    const body = typeof said === 'string' ? said : JSON.stringify({ error: said });
    assert.equal(readRefusal(status, body).kind, kind, body);
  }
  // A quoted name is reported as it stands; without one, the digits after `tools.` are, as text
  // and not as a number.
  const byName = "Invalid schema for function 'mcp__a__get-sum': In context=(), object schema missing properties.";
  assert.equal(readRefusal(400, JSON.stringify({ error: { message: byName } })).tool, 'mcp__a__get-sum');
  assert.equal(readRefusal(400, '{"error":{"message":"tools.12.custom.name: no"}}').tool, '12');
});

test('an error inside the stream counts as if it had come before, in whichever form', () => {
  const tooLong = 'The input is longer than the context length';
  // Without a code the type decides: `BadRequestError` gives 400, so the words about length are
  // still read. An unlisted type such as `overloaded_error` gives 500, which ends as `passing`
  // before they would be.
  const cases: [object, RefusalKind | undefined][] = [
    [{ type: 'error', error: { type: 'invalid_request_error', message: tooLong } }, 'too_long'],
    [{ error: { type: 'BadRequestError', message: tooLong, code: 400 } }, 'too_long'],
    [{ object: 'error', type: 'BadRequestError', message: tooLong }, 'too_long'],
    [{ code: 500, type: 'server_error', message: 'slot failed' }, 'passing'],
    [{ type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } }, 'passing'],
    [{ type: 'message_start', message: { role: 'assistant' } }, undefined],
    [{ object: 'chat.completion.chunk', choices: [], error: null }, undefined],
  ];
  for (const [event, kind] of cases) {
    // `refusalIn` gives null for ordinary events, which `?.` turns into the `undefined` of the
    // table.
    assert.equal(refusalIn(event as Record<string, unknown>)?.kind, kind, JSON.stringify(event));
  }
});
