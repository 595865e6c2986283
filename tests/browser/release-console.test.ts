/*
 * Drives the release console in a browser, from a developer's upload through review to the public
 * download page, and back by taking a release offline, rolling back and deleting. The tests are
 * long stories whose steps rely on the versions and tabs that earlier steps left behind, so they
 * can't be reordered freely. The helpers upload and approve provoke refusals on their way to
 * success. The second test enters through the market, where a cookie says who is there, and checks
 * the names in the audit trail.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { sha256 } from '#common';
import { API, PASSWORD, startMarket } from '../market/market.ts';
import { startReleases, type TestReleases } from '../releases.ts';
import { tempDir } from '../support.ts';
import { openPage, stopClock } from './browser.ts';

/**
 * Two bytes and 300,000 more make 300,002, which the console shows as 293 KB (300,002 / 1024 =
 * 292.97). Another size changes the row text that the first test looks for.
 */
const MZ = Buffer.concat([Buffer.from('MZ'), Buffer.alloc(300_000, 'setup')]);

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();
/**
 * A row's accessible name is the text of its cells joined by spaces, so one pattern can span
 * several columns, and a leading ^ ties it to the first cell.
 */
const row = (page: Page, name: string | RegExp) => page.getByRole('table', { name: '版本' }).getByRole('row', { name });

/**
 * Walks the form through its refusals in order: no file, a version without the dev suffix
 * (0.6.0-dev.1 is cut to 0.6.0), a signature that doesn't fit. Each time just the refused field is
 * corrected, which works because the form keeps the rest.
 */
async function upload(t: TestContext, page: Page, releases: TestReleases, version: string): Promise<void> {
  const file = path.join(tempDir(t), '安装包.exe');
  fs.writeFileSync(file, MZ);
  if (!(await page.getByLabel('版本号').isVisible())) await page.getByText('上传开发版').click();
  await button(page, '上传').click();
  await says(page, '先选安装包');
  await page.locator('input[type=file]').setInputFiles(file);
  await page.getByLabel('版本号').fill(version.replace(/-.*/, ''));
  await page.getByLabel('构建 commit').fill('abc1234');
  await page.getByLabel('版本说明').fill('更稳了');
  await page.getByLabel('变更记录').fill('feat: 新增入口\n修掉套娃');
  await page.getByLabel('签名').fill('bm8=');
  await button(page, '上传').click();
  await says(page, '版本号必须是 X.Y.Z-dev.N');
  await page.getByLabel('版本号').fill(version);
  await button(page, '上传').click();
  await says(page, /^签名校验失败/);
  await page.getByLabel('签名').fill(releases.sign(sha256(MZ)));
  await button(page, '上传').click();
  await says(page, `已上传 ${version}`);
}

/**
 * Expects the candidate to be awaiting review. Rejecting needs a reason and publishing needs the
 * first gate too; the dialog stays open through both refusals, so the gates found at the start can
 * still be used at the end.
 */
async function approve(page: Page, candidate: string, reviewer: string): Promise<void> {
  await row(page, new RegExp(candidate)).getByRole('button', { name: '评审', exact: true }).click();
  const dialog = page.getByRole('dialog');
  const gates = await dialog.getByRole('checkbox').all();
  for (const gate of gates.slice(1)) await gate.check();
  await dialog.getByLabel('评审人').fill(reviewer);
  await button(page, '驳回').click();
  await says(page, '驳回必须写原因');
  await button(page, '通过并发布').click();
  await says(page, '第 1 关「安装 / 升级」未通过');
  await gates[0]!.check();
  await button(page, '通过并发布').click();
  await says(page, `${candidate} 已发布`);
}

test('a release manager brings a build to the public, and takes it back', async (t) => {
  const releases = await startReleases(t, { RELEASE_ADMIN_PASSWORD: 'pw' });
  await releases.publish('0.5.0', MZ);
  // An address without encryption, as inside a station: the browser then has no digests.
  const page = await openPage(t, `${releases.url.replace('127.0.0.1', 'desk.example')}/release/console/`);
  assert.equal(await page.title(), 'Tarnello 客户端版本发布台（内部）');
  await page.getByRole('dialog').getByText('dev · 当前 0.5.0').waitFor();
  await says(page, 'dev · 当前 0.5.0');
  await page.getByLabel('密码').fill('no');
  await page.keyboard.press('Enter');
  await says(page, '账号或密码不正确');
  await page.getByLabel('密码').fill('pw');
  await page.getByLabel('操作人').fill('李工');
  await page.keyboard.press('Enter');
  await row(page, /^0.5.0/).waitFor(); // nothing waits for a review, so all are shown

  await upload(t, page, releases, '0.6.0-dev.1');
  await row(page, /0.6.0-dev.1 更稳了 开发版 win-x64 293 KB abc1234/)
    .getByRole('button', { name: '提交评审' })
    .click();
  await says(page, '0.6.0-dev.1 已提交评审');
  await approve(page, '0.6.0-rc.1', '王工');
  await says(page, 'dev · 当前 0.6.0');

  // Opened at the loopback address and not at desk.example, because browsers offer
  // navigator.clipboard only in a secure context, and loopback counts as one without encryption.
  const visitor = await openPage(t, `${releases.url}/release/`);
  await visitor.getByRole('link', { name: '下载客户端 0.6.0' }).waitFor();
  await visitor.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await stopClock(visitor);
  await visitor.getByRole('button', { name: '复制 SHA-256' }).click();
  await visitor.getByRole('button', { name: '已复制' }).waitFor();
  assert.equal(await visitor.evaluate('navigator.clipboard.readText()'), sha256(MZ));
  // The caller has already started the click when this runs, yet the listener is registered in the
  // same synchronous turn, before an event can arrive. An await between the two could miss the
  // download.
  const download = async (from: Page, act: Promise<unknown>) => {
    const [file] = await Promise.all([from.waitForEvent('download'), act]);
    assert.ok(fs.readFileSync(await file.path()).equals(MZ));
    return file.suggestedFilename();
  };
  const link = visitor.getByRole('link', { name: '下载 0.6.0' });
  assert.equal(await download(visitor, link.click()), 'qz-tarnello-0.6.0-win-x64.exe');

  await row(page, /^0.6.0/)
    .getByRole('button', { name: '下架' })
    .click();
  await page.getByLabel('下架 0.6.0 的原因').fill('升级失败');
  await page.getByRole('dialog').getByRole('button', { name: '下架' }).click();
  await says(page, '0.6.0 已下架，当前版本已回退');
  await says(page, 'dev · 当前 0.5.0');
  await page.getByRole('tab', { name: '已下架' }).click();
  await row(page, /^0.6.0/)
    .getByRole('button', { name: '回滚为当前' })
    .click();
  await button(page, '设为当前').click();
  await says(page, '0.6.0 已回滚为当前版本');
  await says(page, '该状态下没有版本。');

  // Goes to the server directly and not through the page, so the open list is reloaded to show the
  // build, after which the tab has to be chosen again.
  await releases.upload('0.7.0-dev.1', MZ);
  await page.getByRole('tab', { name: '开发版' }).click();
  await page.reload();
  await page.getByRole('tab', { name: '开发版' }).click();
  const build = row(page, /^0.7.0-dev.1/);
  const own = build.getByRole('button', { name: '下载' });
  assert.equal(await download(page, own.click()), 'qz-tarnello-0.7.0-dev.1-win-x64.exe');
  await build.getByRole('button', { name: '删除' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await says(page, '0.7.0-dev.1 已删除');
  await page.getByText('审计流水（最近 100 条）').click();
  const trail = page.getByRole('table', { name: '审计流水' });
  await trail.getByRole('row', { name: /delete 0.7.0-dev.1 李工/ }).waitFor();
  await trail.getByRole('row', { name: /offline 0.6.0 李工 升级失败/ }).waitFor();
  await button(page, '退出').click();
  await says(page, '已退出');
});

test('through the market nobody logs in twice, and the audit trail names whoever is signed in there', async (t) => {
  const releases = await startReleases(t);
  await releases.publish('0.5.0', MZ);
  await releases.takeOffline('0.5.0');
  const market = await startMarket(t, {
    MARKET_RELEASE_BASE: releases.url,
    MARKET_RELEASE_TOKEN: 'release-token',
    MARKET_OPS_PASS: PASSWORD,
  });
  const page = await openPage(t, `${market.url}/market/user/`);
  // A name left in this browser by an earlier user; the dialogs below must show the signed-in
  // person instead.
  await page.evaluate(`localStorage.setItem('release.actor', '前一位')`);
  const visitAs = async (name: string) => {
    const { headers } = await market.person(`${name}@example.com`, { release: 'admin' });
    await page.context().addCookies([{ name: 'qz_user', value: headers['x-davudov-token']!, url: market.url }]);
    await page.goto(`${market.url}/release/console/`);
  };
  const dialog = page.getByRole('dialog');

  await visitAs('li');
  await row(page, /^0.5.0/)
    .getByRole('button', { name: '回滚为当前' })
    .click();
  // count() doesn't wait, so the zero means something only because the click above has proved that
  // the page is loaded.
  assert.equal(await button(page, '退出').count(), 0);
  const elsewhere = page.getByRole('banner').getByRole('link');
  assert.deepEqual(await elsewhere.allInnerTexts(), ['市场控制台 ↗', '数据资产审批 ↗', '下载页 ↗']); // no right to environments
  assert.equal(await dialog.getByLabel('操作人').inputValue(), 'li');
  await button(page, '设为当前').click();
  await says(page, '0.5.0 已回滚为当前版本');
  await page.getByText('上传开发版').click();
  assert.equal(await page.getByLabel('操作人').inputValue(), 'li');
  // The suggested name may be overwritten, and the upload is then recorded under the typed one.
  // The next visitor must still be offered han and not this leftover.
  await page.getByLabel('操作人').fill('李工');
  await upload(t, page, releases, '0.6.0-dev.1');

  await visitAs('han');
  await row(page, /^0.5.0/)
    .getByRole('button', { name: '下架' })
    .click();
  assert.equal(await dialog.getByLabel('操作人').inputValue(), 'han');
  await dialog.getByLabel('原因').fill('升级失败');
  await dialog.getByRole('button', { name: '下架' }).click();
  await says(page, /0.5.0 已下架/);
  // Newest first. The three entries are adjacent, which also shows that the refused upload
  // attempts left no entry between republish and upload.
  const { items } = (await releases.send('GET', '/release/api/v1/admin/audit?limit=3')).body;
  assert.deepEqual(
    items.map(({ action, actor }: Record<string, string>) => [action, actor]),
    [
      ['offline', 'han'],
      ['upload', '李工'],
      ['republish', 'li'],
    ],
  );

  // page.request shares its cookies with the page, so this log-in by the operations account holds
  // for the goto that follows. The old cookies go first, so that han is no longer signed in.
  await page.context().clearCookies();
  const ops = { user: 'ops', password: PASSWORD };
  assert.equal((await page.request.post(`${market.url}${API}/console/login`, { data: ops })).status(), 200);
  await page.goto(`${market.url}/release/console/`);
  await elsewhere.getByText('环境管理台').waitFor();
  await row(page, /^0.5.0/)
    .getByRole('button', { name: '回滚为当前' })
    .click();
  assert.equal(await dialog.getByLabel('操作人').inputValue(), 'ops');
});
