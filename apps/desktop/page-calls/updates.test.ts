/*
 * Sends davudov:update-apply from local and other page addresses to a stub updater, and checks
 * which calls reach it and what the refused ones get back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Updater } from '../updater.ts';
import { updateCalls } from './updates.ts';

test('only the client’s own pages drive the updater', async () => {
  const applied: string[] = [];
  const updater = (page: string) =>
    ({ apply: async () => ({ ok: applied.push(page) > 0, state: 'applying' }) }) as unknown as Updater;
  const pages = ['http://127.0.0.1:18090/shell.html', 'http://localhost:18090/', 'https://127.0.0.1/'];
  const others = ['http://127.0.0.1.example.com/', 'https://example.com/?127.0.0.1', 'file:///C:/a.html', 'blank', ''];
  for (const page of [...pages, ...others]) {
    const calls = updateCalls(updater(page), () => '1.0.0');
    const answer = await calls['davudov:update-apply']!(undefined, page);
    if (others.includes(page)) assert.deepEqual(answer, { ok: false, reason: 'not_ready', state: 'failed' }, page);
  }
  // Comparing the whole list shows both that each local page got through once and that no other
  // page did.
  assert.deepEqual(applied, pages);
});
