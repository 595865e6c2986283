/*
 * Tests the about page in its two surroundings. In a plain browser it shows the version, the
 * change notes and a newer release, but offers no restart. In the desktop window it works through
 * a bridge, which BRIDGE imitates: the script is put into the page before it loads, and the test
 * then steers it and reads its record through `updater`. The order of steps matters in both tests,
 * since each builds on the state that the page was left in.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { UpdateStatus } from '#contracts/updates';
import { startReleases } from '../releases.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

/**
 * Twelve versions from 1.0.0 to 1.11.0, oldest first. TABLE is appended to the last, so its
 * content belongs to 1.11.0, which the page must show on top.
 */
const NOTES = Array.from({ length: 12 }, (_, n) => `## 1.${n}.0 — 2026-01-02 第 ${n} 版\n\n- 内容`).join('\n');
/**
 * Mixes the markup that the page must render, such as bold, code and a table, with an <i> tag that
 * must appear as plain text.
 */
const TABLE = '\n### 能力\n\n* **水泵** 用 `device.list`\n| 项 | 说明 |\n|---|---|\n| <i>读</i> | **可以** |\n末行';

test('a browser shows what runs and what is new, and leaves updating to the desktop client', async (t) => {
  const releases = await startReleases(t);
  await releases.publish('1.12.0', Buffer.from('MZ setup'), { notes: '更稳了', mandatory: true });
  const client = await startClient(t, { DAVUDOV_UPDATE_FEED: releases.feed });
  const { install } = client.gateway;
  fs.writeFileSync(path.join(install, 'version.json'), '{"version":"1.11.0"}');
  fs.writeFileSync(path.join(install, 'CHANGELOG.md'), NOTES + TABLE);
  // The address names another server as `api`, yet the badge must show the version from the
  // gateway's own folder. The #changelog part must bring that section to the top of the window,
  // though the notes are filled in by script.
  const page = await openPage(t, client.page('about.html?api=http://far.example#changelog'));
  await page.locator('#badge').getByText('v1.11.0').waitFor();
  await page.waitForFunction(
    'scrollY > 0 && Math.abs(document.getElementById("changelog").getBoundingClientRect().top) < 2',
  );

  const newest = page.locator('article').first();
  // Ten of the twelve versions are shown at first, which leaves the two that the button below
  // speaks of.
  assert.equal(await page.locator('article').count(), 10);
  assert.equal(await newest.locator('.tag').innerText(), '当前');
  assert.match(
    await newest.innerText(),
    /· 内容\n能力\n\s*· 水泵 用 device.list\n+项\s+说明\n+<i>读<\/i>\s+可以\n+末行$/,
  );
  await page.getByText('展开更早版本（还有 2 条）').click();
  assert.equal(await page.locator('article').count(), 12);
  await page.getByText('（首次记录）v1.11.0').waitFor();

  await page.getByText('更新状态：未检查').waitFor();
  assert.equal(await page.getByLabel('自动检查并下载更新').isDisabled(), true);
  await page.getByText('检查更新', { exact: true }).click();
  await page.getByText('发现新版本 v1.12.0（Web 版不自动下载，请在桌面客户端更新或手动下载）').waitFor();
  await page.getByText('新版本内容 v1.12.0（必须更新）').waitFor();
  // Even a mandatory release brings no restart button in a browser.
  assert.equal(await page.getByText('立即重启更新').count(), 0);

  // With the gateway gone, a check must report the failure, the diagnostics can still be copied,
  // and a failed refresh must leave the twelve versions in place.
  await client.gateway.kill();
  await page.getByText('检查更新', { exact: true }).click();
  await page.getByText('无法连接更新服务').waitFor();
  await page.getByText('复制诊断信息').click();
  await page.getByText('诊断信息已复制').waitFor();
  await page.getByText('刷新', { exact: true }).click();
  await page.getByText('加载失败').waitFor();
  assert.equal(await page.locator('article').count(), 12, 'what was there stays');
});

/** Stands for the desktop program's bridge, which only the window's own page has. */
const BRIDGE = `if (window.top === window) {
  const listeners = new Set();
  let status = { state: 'ready', current: '1.0.0', latest: { version: '2.0.0' }, autoCheck: true, busy: false };
  const tell = (change) => {
    status = { ...status, ...change };
    for (const listener of listeners) listener(status);
  };
  const asked = [];
  window.updater = { tell, asked, listeners, answer: { ok: false, reason: 'busy', state: 'ready' } };
  window.davudovShell = {
    setTitleBar() {},
    notify: { done() {}, onOpen: () => () => {} },
    update: {
      status: async () => status,
      check: async (options) => { asked.push(options); return status; },
      apply: async () => { asked.push('apply'); return window.updater.answer; },
      onStatus(listener) { listeners.add(listener); return () => listeners.delete(listener); },
    },
  };
}`;

/**
 * Gives types to the object that BRIDGE puts on the page's window. It exists there alone, so it
 * can be used inside page.evaluate but not in the test's own process.
 */
declare const updater: {
  tell(change: Partial<UpdateStatus>): void;
  asked: unknown[];
  listeners: Set<unknown>;
  answer: object;
};

test('in the desktop window the user follows an update and restarts with a second click', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, 'about:blank');
  // Added while the page is still blank, so that the bridge is there before the shell's own
  // scripts look for it.
  await page.addInitScript(BRIDGE);
  await page.goto(client.page('shell.html?view=about'));
  const about = page.frameLocator('#frame');
  const apply = about.locator('#update button');
  await about.getByText('更新已就绪 v2.0.0；下次启动自动安装').waitFor();
  assert.equal(await about.getByText('Web 版不自动下载').count(), 0);

  await apply.click();
  await about.getByText('确认立即重启（10 秒内再点）').waitFor();
  // The first click only asks for confirmation. This one calls apply, which the bridge answers
  // with 'busy', and the button stays disabled until a new status arrives.
  await apply.click();
  await about.getByText('任务运行中，下次启动安装').waitFor();
  assert.equal(await apply.isDisabled(), true);
  await page.evaluate(() => updater.tell({ busy: false }));
  await page.evaluate(() => {
    updater.answer = { ok: false, reason: 'not_packaged', state: 'available' };
  });
  // The two clicks ask and confirm at once. Playwright waits for the button to be enabled, so this
  // also shows that the status told above has freed it.
  await apply.dblclick();
  await about.getByText('无法立即安装：not_packaged').waitFor();

  await about.getByLabel('自动检查并下载更新').uncheck();
  const asked = await page.evaluate(() => updater.asked);
  // Two restarts are recorded for four clicks, as the first of each pair does not reach the
  // bridge. Unticking the box sends the new setting with `skip`.
  assert.deepEqual(asked, ['apply', 'apply', { manual: false, autoCheck: false, skip: true }]);
  await page.evaluate(() => updater.tell({ state: 'downloading', percent: 40, received: 4e6, total: 1e7 }));
  // Sizes are in units of 1024 × 1024 bytes: 4e6 gives 3.8 and 1e7 gives 9.5.
  await about.getByText('40%（3.8 MB / 9.5 MB）').waitFor();

  await page.keyboard.press('Control+6');
  await about.locator('#svcCard').waitFor();
  // Leaving the view must take its listener off the bridge; one left behind would make the size 1.
  assert.equal(await page.evaluate(() => updater.listeners.size), 0);
});
