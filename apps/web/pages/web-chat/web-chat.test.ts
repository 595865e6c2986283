/*
 * Pins down where `sentContext` cuts a conversation and how `timeAgo` words an age.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { timeAgo } from '#kit';
import { sentContext } from './state.ts';

test('a model is given the latest entries, as many as it may get', () => {
  const entries = (...lengths: number[]) =>
    lengths.map((length) => ({ role: 'user' as const, content: 'x'.repeat(length) }));
  const lengths = (given: number[]) => sentContext(entries(...given)).map(({ content }) => content.length);
  assert.equal(lengths(Array(30).fill(1)).length, 20);
  // Counted from the end, two entries of 16,000 just fit; the 5 more would exceed the limit. In
  // the next case 1 and 32,000 make 32,001, so only the last entry stays.
  assert.deepEqual(lengths([5, 16_000, 16_000]), [16_000, 16_000]);
  assert.deepEqual(lengths([5, 32_000, 1]), [1]);
  assert.deepEqual(lengths([5, 40_000]), [40_000]); // the server says that this is too long
  assert.deepEqual(lengths([]), []);
});

test('times are told by how long ago they are', () => {
  const now = Date.parse('2026-03-20T12:00:00Z');
  // 691,200 seconds are eight days, by then told as a date.
  const ago = { 59: '刚刚', 61: '1分', 3601: '1小时', 90000: '1天', 691200: '3/12' };
  for (const [seconds, text] of Object.entries(ago)) assert.equal(timeAgo(now - Number(seconds) * 1000, { now }), text);
  assert.equal(timeAgo(0, { now }), '');
});
