/*
 * These tests fix the order in which releases are listed and the exact Chinese wording of the
 * update line. Both work from tables of given and expected values, so a changed text or rule shows
 * up as one failing row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newestFirst } from './order.ts';
import { progressText, type ShownStatus, statusLine } from './update-texts.ts';

test('releases stand newest first, and what is no version keeps its place', () => {
  // `soon` and `v3.0.0` are no versions, the latter because of its `v`, so they stay second and
  // fourth while 2.0.0, 1.5.0 and 1.0.0 fill the other places.
  const cases: [given: string, sorted: string][] = [
    ['1.2.0-rc.1 1.10.0 1.2.0', '1.10.0 1.2.0 1.2.0-rc.1'],
    ['1.0.0 soon 2.0.0 v3.0.0 1.5.0', '2.0.0 soon 1.5.0 v3.0.0 1.0.0'],
  ];
  for (const [given, sorted] of cases) {
    const entries = newestFirst(given.split(' ').map((version) => ({ version })));
    assert.equal(entries.map(({ version }) => version).join(' '), sorted);
  }
});

test('the line about an update says what happens next, and why something doesn’t', () => {
  const latest = { version: '2.0.0' };
  // Rows with several flags set fix which one wins: a switched-off `autoCheck` hides `forced`, and
  // `manualOnly` hides `webMode`.
  const cases: [ShownStatus, string][] = [
    [{}, '更新状态：未检查'],
    [{ state: 'up_to_date' }, '已是最新 v1.0.0'],
    [{ state: 'ahead', current: '3.0.0', latest }, '当前版本高于发布台（开发版）v3.0.0 > v2.0.0'],
    [{ state: 'available', latest, forced: true }, '发现新版本 v2.0.0（必须更新）'],
    [
      { state: 'available', latest, autoCheck: false, forced: true },
      '发现新版本 v2.0.0（自动下载已按你的设置关闭，可手动下载）',
    ],
    [
      { state: 'available', latest, manualOnly: true, webMode: true },
      '发现新版本 v2.0.0（缺少信任根或开发模式，只能手动下载）',
    ],
    [{ state: 'ready', latest, busy: true }, '更新已就绪 v2.0.0；任务运行中，将在空闲/下次启动安装'],
    [{ state: 'failed' }, '检查更新失败'],
  ];
  for (const [status, text] of cases) assert.equal(statusLine(status, '1.0.0').text, text);
  assert.equal(progressText({ percent: 4, received: 700 * 1024, total: 18 * 1024 ** 2 }), '4%（700 KB / 18.0 MB）');
});
