/*
 * Exercises the administrator's app list and the drawer that opens beside it: search and filters,
 * links into a drawer or a review, uploads, and the tabs on keys, grants, environments and
 * journal. The page's state lives in the address fragment, so the tests compare it after nearly
 * every move, and reload or assign it to show that it works in both directions. Data is put into
 * the market before the browser opens, or between steps when a test needs the state to change
 * under a running page.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { tempDir } from '#tests/support';
import { asked, PUMPS } from '../market/data.ts';
import { API, admin, PASSWORD, startMarket } from '../market/market.ts';
import { developer } from '../market/people.ts';
import { startReviews } from '../market/reviews.ts';
import { packed } from '../market/uploads.ts';
import { publish } from '../market/versions.ts';
import { openPage } from './browser.ts';

const button = (at: Page | Locator, name: string) => at.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();
const part = (page: Page, name: string) => page.getByRole('region', { name, exact: true });
const row = (page: Page, name: string | RegExp) => page.getByRole('row', { name });
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click();
/**
 * Decoded, so that an owner's address can be compared with a plain @ in it.
 */
const addressOf = async (page: Page) => decodeURIComponent(await page.evaluate(() => location.hash));

/**
 * Submits with Enter, in keeping with the keyboard-only use that the first test is about.
 */
async function signIn(page: Page): Promise<void> {
  await page.getByLabel('账号', { exact: true }).fill('ops');
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await page.keyboard.press('Enter');
}

test('an administrator finds an app among a thousand, by hand or by a link, with the keyboard alone', async (t) => {
  const market = await startMarket(t, { MARKET_OPS_PASS: PASSWORD });
  const li = await developer(market, 'li@example.com');
  const numbers = Array.from({ length: 1000 }, (_, i) => i);
  await Promise.all(
    numbers.map((i) => {
      // Only number 77 has an owner, so the developer filter has exactly one app to find.
      const about = { manifest: { name: `看板 ${i}` }, ownerId: i === 77 ? li.id : null };
      // Numbers divisible by ten are under review: 0, 10 and so on to 990 make 100, which leaves
      // 900 published.
      return publish(market, { appId: `board-${i}`, status: i % 10 ? 'published' : 'review', ...about });
    }),
  );
  const page = await openPage(t, `${market.url}/market/console/#/apps?status=review`);
  await signIn(page);
  await says(page, '共 100 个应用 · 行点击打开右侧抽屉');
  assert.equal(await page.getByLabel('状态').inputValue(), 'review');
  await page.getByLabel('状态').selectOption('published');
  await says(page, '共 900 个应用');
  await button(page, '下一页').click();
  // 900 apps on 9 pages means 100 to a page.
  await says(page, '2 / 9');
  await page.getByLabel('状态').selectOption('');
  // All 1000 apps fill 10 pages, and a changed filter goes back to the first page although the
  // second was open.
  await says(page, '1 / 10');
  await page.getByLabel('搜索应用').pressSequentially('BOARD-77');
  // Case doesn't matter and part of the id is enough: board-77 itself and board-770 to board-779
  // make 11.
  await says(page, '共 11 个应用');
  await page.getByLabel('开发者').selectOption('li@example.com');
  await says(page, '共 1 / 11 个应用');
  // The emptied status filter leaves no trace in the address.
  assert.equal(await addressOf(page), '#/apps?q=BOARD-77&owner=li@example.com');

  await row(page, '查看 看板 77 应用详情').press('Enter');
  await page.getByRole('heading', { name: '看板 77' }).waitFor();
  // Moves from the first tab to the versions without a click; the address then names both the app
  // and the tab.
  await page.keyboard.press('ArrowRight');
  await row(page, /^v1.0.0 已发布/).waitFor();
  assert.equal(await addressOf(page), '#/apps?q=BOARD-77&owner=li@example.com&open=board-77&tab=versions');
  // The drawer has to come back from the address alone.
  await page.reload();
  await row(page, /^v1.0.0 已发布/).waitFor();
  await page.keyboard.press('Escape');
  // Closing the drawer removes the app and the tab but keeps the filters.
  assert.equal(await addressOf(page), '#/apps?q=BOARD-77&owner=li@example.com');

  await page.getByLabel('搜索应用').fill('nothing like it');
  await says(page, '当前筛选没有匹配的应用');
  // The menu link drops the filters, so the whole list returns and the search box is empty.
  await page.getByRole('link', { name: '应用管理' }).click();
  await says(page, '共 1000 个应用');
  assert.equal(await page.getByLabel('搜索应用').inputValue(), '');
});

test('a link opens a review once, unless it is over, and a tab that nobody knows is the first', async (t) => {
  const market = await startMarket(t, { MARKET_OPS_PASS: PASSWORD });
  await publish(market);
  const page = await openPage(t, `${market.url}/market/console/#/apps?open=pump-a&tab=versions&review=1.0.0`);
  await signIn(page);
  await says(page, '该版本已不在送审状态，无法审核');
  // The review has left the address, so a reload would not try it again; the app and tab remain.
  assert.equal(await addressOf(page), '#/apps?open=pump-a&tab=versions');
  await publish(market, { version: '1.1.0', status: 'review' });
  // Only the fragment changes, so the page isn't loaded anew and has to act on the link while
  // running.
  await page.evaluate(() => location.assign('#/apps?open=pump-a&tab=versions&review=1.1.0'));
  const review = page.getByRole('dialog', { name: '审核发布' });
  await review.getByText('pump-a@1.1.0').waitFor();
  // The first Escape closes just the dialog: the version's row and the drawer's address are still
  // expected afterwards.
  await page.keyboard.press('Escape');
  await review.waitFor({ state: 'hidden' });
  await row(page, /^v1.1.0 送审中/).waitFor();
  assert.equal(await addressOf(page), '#/apps?open=pump-a&tab=versions');
  // The app's id may also stand in the path. The address is rewritten to the usual form, with the
  // unknown tab replaced by the overview.
  await page.evaluate(() => location.assign('#/apps/pump-a?tab=settings'));
  await part(page, '应用概览').waitFor();
  assert.equal(await addressOf(page), '#/apps?open=pump-a&tab=overview');
});

test('an uploaded version opens its app, and a refusal says why and keeps what was filled in', async (t) => {
  // 48 MiB, or 50,331,648 bytes, used both as the market's setting and to size the files below.
  const limit = 48 * 1024 * 1024;
  const settings = { MARKET_OPS_PASS: PASSWORD, MARKET_ALLOW_UNSIGNED: '1', MARKET_MAX_UPLOAD: String(limit) };
  const market = await startMarket(t, settings);
  const file = (name: string, bytes: Buffer | string) => {
    const place = path.join(tempDir(t), name);
    fs.writeFileSync(place, bytes);
    return place;
  };
  const page = await openPage(t, `${market.url}/market/console/#/apps`);
  await signIn(page);
  await says(page, '还没有应用');
  await button(page, '上传版本').click();
  const dialog = page.getByRole('dialog', { name: '上传开发版' });
  // Leaves appId alone, so each attempt relies on what an earlier one left in the dialog.
  const upload = async (version: string, place: string) => {
    await dialog.getByLabel('版本').fill(version);
    await dialog.locator('input[type=file]').setInputFiles(place);
    await button(dialog, '上传').click();
  };
  // Takes out the refused file before another is chosen.
  const another = () => button(dialog, '移除').click();
  // The spaces must be trimmed: the success message further down names pump-new without them.
  await dialog.getByLabel('appId').fill(' pump-new ');
  await button(dialog, '上传').click();
  await says(page, 'appId / 版本 / 文件都要给');
  await upload('1.0.0', file('torn.vapp', 'no package'));
  await says(page, /^上传失败（400）：.vapp 结构不合法/);
  await another();
  // One byte over the limit is enough for a refusal.
  await upload('1.0.0', file('huge.vapp', Buffer.alloc(limit + 1)));
  await says(page, '上传失败（413）：制品超过本实例上限（MARKET_MAX_UPLOAD）');
  await another();
  // The filler leaves a million bytes for the rest of the package: 49,331,648 bytes are about
  // 47.05 MiB, which the row shows as 47.0 MB.
  const films = { 'index.html': '', 'film.bin': 'x'.repeat(limit - 1_000_000) };
  await upload('1.0.0', file('large.vapp', packed('pump-new', '1.0.0', { name: '新水泵' }, films)));
  await says(page, '上传成功：pump-new@1.0.0（开发版）');
  await row(page, /^v1.0.0 开发版 — 47.0 MB/).waitFor();
  assert.equal(await addressOf(page), '#/apps?open=pump-new&tab=versions');
  await button(page, '送审').click();
  await row(page, /^v1.0.0 送审中 待审核/).waitFor();

  await page.keyboard.press('Escape');
  await row(page, '查看 新水泵 应用详情').getByText('待审核').waitFor();
  await button(page, '上传版本').click();
  await dialog.getByLabel('appId').fill('pump-new');
  // The same version is now under review, so it can't be replaced, however valid the package is.
  await upload('1.0.0', file('again.vapp', packed('pump-new', '1.0.0')));
  await says(page, '上传失败（409）：该版本已送审，不能覆盖；请提升版本号后重新上传');
});

test('the drawer shows an app’s keys, grants, environments and journal, and what can’t be read is not said to be none', async (t) => {
  const { market, environments, upload, keyId } = await startReviews(t, { MARKET_OPS_PASS: PASSWORD });
  await upload();
  // This id begins with the other app's id, so a journal filtered by prefix would let its entries
  // through; the count at the end of the audit check would show them.
  await publish(market, { appId: 'pump-a-2', status: 'dev' });
  await market.send('POST', `${API}/submissions`, { appId: 'pump-a-2', version: '1.0.0' }, admin);
  const { cookie } = await developer(market, 'li@example.com');
  const write = { dataScopes: [{ ...PUMPS, access: 'write' }], writePurpose: '启停三号泵，由值班长确认' };
  await market.send('POST', `${API}/app-key-requests`, asked('pump-a', write), { cookie });
  await environments.create({ name: '三号泵房', appId: 'pump-a', envType: 'staging' });
  const page = await openPage(t, `${market.url}/market/console/#/apps/pump-a`);
  // Holds back the environment request until the test resolves it, so the overview can be seen
  // while that one answer is pending.
  const answer = Promise.withResolvers<void>();
  await page.route('**/env/vms?*', (route) => answer.promise.then(() => route.continue()));
  await signIn(page);
  await part(page, '应用概览').getByText('绑定环境…').waitFor(); // nothing else waits for the other service
  answer.resolve();
  await part(page, '应用概览').getByText('1 个').waitFor();
  for (const name of ['泵房', '数据']) await page.getByRole('checkbox', { name, exact: true }).check();
  await page.getByLabel(/^更新日志/).fill('修复溢出');
  // The app has no published version yet, so recommending it makes the server refuse the save.
  await page.getByRole('checkbox', { name: /^推荐位/ }).check();
  await button(page, '保存运营设置').click();
  await says(page, '应用还没有已上架版本，不能推荐');
  await page.getByRole('checkbox', { name: /^推荐位/ }).uncheck();
  await button(page, '保存运营设置').click();
  await says(page, '运营设置已保存（只影响门面展示）');
  const { body } = await market.get(`${API}/admin/apps/pump-a`, admin);
  // Tags and changelog were filled in before the refusal and not again, so finding them here shows
  // that the form kept them.
  assert.deepEqual([body.app.tags.length, body.app.changelog], [2, '修复溢出']);

  await tab(page, 'KEY');
  await row(page, new RegExp(`${keyId}.*潜污泵.*（只读） 生效 长期`))
    .getByText(/^指纹 [0-9a-f]{8}$/)
    .waitFor();
  await tab(page, '数据授权');
  await part(page, '待审批').getByText('写权限：启停三号泵').waitFor();
  await button(page, '通过').click();
  // The first button only opens the approval; this one grants the data and issues the key.
  await button(page, '通过并签发').click();
  await part(page, '已通过的数据授权').getByText('365 天').waitFor();
  await tab(page, '环境');
  await row(page, /三号泵房 预发 已停止/).waitFor();
  await tab(page, '审计');
  await says(page, `签发 KEY ${keyId}`);
  await says(page, '应用运营设置 · app:pump-a');
  await says(page, '已通过数据授权');
  // Counted only after the app's own entries have appeared, since a count doesn't wait and would
  // be zero on an unfinished page.
  assert.equal(await part(page, '应用相关审计').getByText('pump-a-2').count(), 0, 'another app’s journal');

  // From here the environments can't be read, and both tabs have to say so instead of showing
  // none.
  await environments.stop();
  await tab(page, '概览');
  await part(page, '应用概览').getByText('—（环境台不可达）').waitFor();
  await tab(page, '环境');
  await says(page, /^环境管理服务不可达/);
});
