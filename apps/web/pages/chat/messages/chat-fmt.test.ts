/*
 * Pins the wording of failed turns and the short forms of sizes, counts, ages and image names,
 * using small tables of inputs and expected texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fmtSize, fmtTok, friendlyError, imageNameOf, relTime } from './chat-fmt.ts';

test('a failed turn says what happened and what to do', () => {
  // The code `constructor` must count as unknown: a lookup in a plain object would find the
  // inherited member of that name.
  const cases: [code: string, detail: string, text: string][] = [
    ['network:ECONNRESET', '', '连不上模型服务 —— 检查网络或代理；内网可把接口地址改成内网端点'],
    ['timeout', '等了 10 分钟', '生成超时 —— 等了 10 分钟'],
    ['exit_1', 'boom', '执行失败：exit_1 —— boom'],
    ['constructor', '', '执行失败：constructor'],
    ['', '', '执行失败：未知错误'],
  ];
  for (const [code, detail, text] of cases) assert.equal(friendlyError(code, detail), text);
  assert.match(friendlyError('exit_1', 'got http_404 from x'), /^模型接口地址不对（404）/);
});

test('sizes, counts and times in short', () => {
  assert.deepEqual([900, 1536, 1_048_576].map(fmtSize), ['900 B', '2 KB', '1.0 MB']);
  assert.deepEqual([999, 1000, 1_250_000].map(fmtTok), ['999', '1.0k', '1.25M']);
  const now = Date.parse('2026-03-20T12:00:00+08:00');
  // The first age is negative, a time five seconds ahead of `now`, and still reads as just now.
  const ages = [-5, 59, 61 * 60, 6 * 86_400].map((seconds) => relTime(now - seconds * 1000, now));
  assert.deepEqual(ages, ['刚刚', '刚刚', '1 小时', '6 天']);
  assert.match(relTime(now - 8 * 86_400_000, now), /3\D12/);
  assert.equal(relTime(0), '');
  // The last three yield no usable name and fall back to `image.png`.
  const addresses = ['http://x/a/%E6%B3%B5.png?b=1', 'http://x/a/', 'http://x/%', 'no address'];
  assert.deepEqual(addresses.map(imageNameOf), ['泵.png', 'image.png', 'image.png', 'image.png']);
});
