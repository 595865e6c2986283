/*
 * Pins the rounding of text sizes and the rewriting of page titles, both plain functions that need
 * no document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { brandTitle } from './looks/brand.ts';
import { scaled } from './looks/prefs.ts';

test('text sizes are rounded to a tenth, halves up', () => {
  const sizes = (scale: number) => [12, 13, 14, 15, 16, 18, 22, 28].map((px) => scaled(px, scale)).join(' ');
  assert.equal(sizes(0.9), '10.8 11.7 12.6 13.5 14.4 16.2 19.8 25.2');
  assert.equal(sizes(1), '12 13 14 15 16 18 22 28');
  // For 13 px, 13 × 115 is 1495; a tenth of that, 149.5, rounds up to 150, which gives 15.
  assert.equal(sizes(1.15), '13.8 15 16.1 17.3 18.4 20.7 25.3 32.2');
  assert.equal(sizes(1.3), '15.6 16.9 18.2 19.5 20.8 23.4 28.6 36.4');
});

test('the owner’s name takes the place of the product’s in a title', () => {
  assert.equal(brandTitle('Tarnello · 设置', '地铁'), '地铁 · 设置');
  assert.equal(brandTitle('我的数据 · Tarnello', '地铁'), '地铁 · 我的数据');
  assert.equal(brandTitle('Tarnello', '地铁'), '地铁');
});
