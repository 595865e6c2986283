/*
 * Looks at the catalogue page with a real browser over several sources: an engine double with a
 * large device tree, generated seed files, a connector written on the spot, and a service that
 * fails. Most steps follow the same path: the source is changed, the page is told to ask again or
 * does so by itself, and the text it shows is awaited. Details open in one drawer, which the steps
 * close or refill before they go on. The last test follows a request for data from the form to its
 * approval.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { codeRoot, runChild } from '#common';
import { writePackage } from '../../services/data/src/data-service.fixture.ts';
import { engineTree } from '../../services/data/src/real/engine-tree.fixture.ts';
import { writeApp } from '../../services/mock/src/apps/apps.fixture.ts';
import { startEngine } from '../doubles/engine.ts';
import { startService } from '../service.ts';
import { tempDir, until } from '../support.ts';
import { openPage } from './browser.ts';
import { startDataStation } from './data-station.ts';

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click();
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

test('a device is found among thousands with its live values, and so is what is not connected', async (t) => {
  // Two stations share one system: 3000 and 2 devices make the 3,002 that the page must count.
  const engine = await startEngine(t, {
    projects: engineTree({ STA: { BAS: 3000 }, STB: { BAS: 2 } }),
    complete: true,
  });
  // The ledger says what ought to exist. It names FAS, which the engine's tree lacks, so both
  // stations have a gap there: the two unconnected nodes looked for below.
  const ledger = path.join(tempDir(t), 'ledger.json');
  const named = (codes: string[]) => codes.map((code) => ({ code, name: `${code}系统` }));
  fs.writeFileSync(ledger, JSON.stringify({ stations: named(['STA', 'STB']), systems: named(['BAS', 'FAS']) }));
  const station = await startDataStation(t, {
    ENGINE_BASE: engine.url,
    CATALOG_BASELINE_FILE: ledger,
  });
  const page = await openPage(t, station.page('catalog.html'));
  await says(page, '3,002 台设备');
  await page.getByRole('button', { name: /^FAS.*2 个节点未接入/ }).click();
  await page.getByRole('row', { name: /BAS系统.* 2 \/ 0 \/ 0 已接入/ }).waitFor();
  await page.getByRole('button', { name: 'BAS系统' }).click();
  await page.getByRole('button', { name: '一类' }).click();
  // 2 of 3,002 is 0.067 %, which rounds to 0.1 %.
  await says(page, '共 3,002 台 · 在线 2 台（0.1%）');
  const drawer = page.locator('#drawer');
  await drawer.getByRole('searchbox').fill('STA-BAS-2999');
  // Focus and Enter instead of a click: a row must open from the keyboard too.
  await drawer.getByRole('row', { name: 'STA-BAS-2999' }).focus();
  await page.keyboard.press('Enter');
  const level = drawer.getByRole('row', { name: 'WaterLevel' });
  await level.getByText('1.42').waitFor();
  // Replaces the engine's answer for properties and lets other calls through, since undefined
  // means no interference. Nothing is clicked before 2.07 shows, so the open drawer must ask again
  // on its own.
  engine.interfere = ({ path: operation }) =>
    operation.endsWith('/properties')
      ? { errorCode: 0, deviceProperties: [{ properties: [{ code: 'WaterLevel', name: '液位', value: 2.07 }] }] }
      : undefined;
  await level.getByText('2.07').waitFor(); // by itself
  // The refusal is an error code in the body of the answer, which the page has to recognise and
  // report with its number.
  engine.interfere = ({ path: operation }) => (operation.endsWith('/properties') ? { errorCode: 1006 } : undefined);
  await drawer.getByRole('button', { name: '刷新' }).click();
  await drawer.getByText('读取设备状态失败：物联组件拒绝了这次读取（errorCode 1006）').waitFor();
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'hidden' });

  // The matrix is one stop for the Tab key.
  await tab(page, '覆盖矩阵');
  await page.getByRole('rowheader', { name: 'STA', exact: false }).first().focus();
  // From the header of STA: down to STB, right to BAS, right again to FAS, and Enter opens that
  // cell.
  for (const key of ['ArrowDown', 'ArrowRight', 'ArrowRight', 'Enter']) await page.keyboard.press(key);
  await drawer.getByRole('heading', { name: 'STB站 × FAS' }).waitFor();
  await drawer.getByText('未接入（置灰）').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('rowheader', { name: 'STA', exact: false }).first().click();
  await drawer.getByText('3,000 台').first().waitFor(); // a real station: its figures are the sum of its systems
  // One of the ledger's two systems is connected at STA: BAS is, FAS is not.
  await drawer.getByText('1 / 2', { exact: true }).waitFor();
  // The drawer is still open for STA; another station's header must be within reach and refill it.
  await page.getByRole('rowheader', { name: 'STB' }).click();
  await drawer.getByText('系统分布').waitFor();
});

test('a simulated network is looked through: its systems, gaps and stations', async (t) => {
  const seeds = tempDir(t);
  // The seed files are generated into a temporary folder first, because the data service started
  // next is pointed at it.
  await runChild(process.execPath, [path.join(codeRoot, 'tools/gen-rail-catalog.ts'), seeds]);
  const { page: address } = await startDataStation(t, { CATALOG_SOURCE: 'seed', CATALOG_DIR: seeds });
  const page = await openPage(t, address('catalog.html?tab=systems'));
  const drawer = page.locator('#drawer');
  await page.getByLabel('规模').selectOption('L 线网');
  await says(page, '65,061 台设备');
  await button(page, '只看未接入').click();
  await page.locator('tr[data-system]').first().click();
  // The filter leaves systems with gaps, and the first of them has no connected cell at all.
  await drawer.getByText(/格应有，0 格接入$/).waitFor();
  // Two clicks make two messages; the count below shows that they do not pile up.
  await drawer.getByRole('button', { name: '生成接入工单（演示）' }).dblclick();
  await says(page, /^已生成接入工单：.*（演示，未落库）$/);
  assert.equal(await page.locator('.toast').count(), 1, 'the second takes the place of the first');
  await page.keyboard.press('Escape');
  // The same button switches the filter off again, so that it does not narrow what follows.
  await button(page, '只看未接入').click();

  await tab(page, '总览');
  // A bar in the overview is also a way in: it switches to the tab of systems.
  await page.locator('.bars button').first().click();
  await page.getByRole('tabpanel', { name: '系统与设备' }).waitFor();
  const search = page.getByLabel('搜索车站、线路或系统');
  await search.fill('没有这个站');
  await search.press('Enter');
  await says(page, '没有匹配的车站/线路/系统');
  // One character that many names contain gives a list to choose from, where the search before had
  // to say that nothing matched.
  await search.fill('站');
  await search.press('Enter');
  await drawer.getByText(/条结果$/).waitFor();
  await drawer.getByRole('row', { name: /^车站/ }).first().click();
  await drawer.getByText('系统分布').waitFor();

  // The size is remembered, and links from outside lead to a gap.
  await page.goto(address('catalog.html?tab=matrix&demo=cell'));
  // No size is chosen after this load, yet the count is that of the large network, so the choice
  // has outlived the document.
  await says(page, '65,061 台设备');
  await drawer.getByText('未接入（置灰）').waitFor();
  // Changing the hash loads nothing; the open page must notice it and show the dialog. The text
  // within needs to be in the document, not visible.
  await page.evaluate(() => {
    location.hash = 'grant';
  });
  await page.getByRole('dialog', { name: '数据申请' }).getByText('（无应用）').waitFor({ state: 'attached' });
});

test('a connector counts as healthy when its upstream answers', async (t) => {
  const sim = await startService(t, 'sim');
  const { data, page: address } = await startDataStation(t);
  // The driver is source text with the simulator's address written into it. Its health depends on
  // whether that address answers, while the numbers are fixed: 4 devices, 32 points and 7 cycles,
  // which the row must repeat.
  const driver = `export const createDriver = () => ({
    health: async () => ({ ok: (await fetch('${sim.url}/health')).ok, raw: { stats: { devices: 4, points: 32 }, collector: { cycles: 7 } } }),
    catalog: () => ({ count: 4, online: 3 }) });`;
  writePackage(path.join(data.folder, 'connectors/packages'), 'station-systems', driver);
  // The package was written while the service ran; the restart comes before the page is opened so
  // that the connector is there to be listed.
  await data.restart();
  const page = await openPage(t, address('catalog.html?tab=connectors'));
  const row = page.getByRole('row', { name: 'station-systems@1.0.0' });
  await row.getByText('正常').waitFor();
  await row.getByText('采集 7 轮').waitFor();
  await row.getByText('上游自报 4 台 · 点位 32').waitFor();
  await page.getByRole('row', { name: 'duv-pump' }).getByText('未配置').waitFor();
  // Three connectors are listed but the share is 1/1: those without configuration, such as
  // duv-pump, count neither as healthy nor as failing.
  await says(page, /^3 个连接器 · 正常 1\/1 · 探测于/);
  // With the simulator gone the driver's fetch throws, so `health` rejects instead of returning
  // `ok: false`; the page must call that a fault of the upstream.
  await sim.kill();
  await row.getByRole('button', { name: '探测' }).click();
  await says(page, 'station-systems：上游异常');
  await row.getByText('异常').waitFor();
  await says(page, /^3 个连接器 · 正常 1\/1 · 探测于/); // of the last full probe
  // A full probe renews the summary, which the single one left alone: the one configured connector
  // is now down, hence 0/1.
  await button(page, '全部探测').click();
  await says(page, /^3 个连接器 · 正常 0\/1 · 探测于/);
});

test('when a service is silent the last data stay, and the page says how old they are', async (t) => {
  const { data, page: address } = await startDataStation(t, { CATALOG_REAL_TTL: '0' });
  // The engine fails before the page first loads, so there are no earlier data to fall back on and
  // the notice has to stand in for them.
  data.engine.failing = 500;
  const page = await openPage(t, address('catalog.html'));
  const notice = page.locator('#catalogNotice');
  await notice.getByText('目录服务不可达').waitFor();
  await notice.getByText('engine /engine/catalog').waitFor();
  // Zero ends the failures, and the retry must both bring the devices and remove the notice.
  data.engine.failing = 0;
  await notice.getByRole('button', { name: '重试' }).click();
  await says(page, '4 台设备');
  assert.equal(await notice.count(), 0);

  // Now the data service itself is gone, after a successful load: this time the page has something
  // to keep.
  await data.kill();
  await page.getByRole('button', { name: '刷新' }).click();
  await says(page, '目录服务未响应 · 显示上次数据');
  await says(page, '保留上次加载的数据');
  await tab(page, '连接器健康');
  await says(page, '数据服务已配置，但这次探测失败：');
  // Inside the frame there is no top bar that could say so.
  await page.goto(address('shell.html?view=catalog'));
  // The frame is a new document and the service is still dead, so what it shows must have been
  // stored by the earlier page.
  const framed = page.frameLocator('#frame');
  await framed
    .getByRole('status')
    .getByText(/^刷新失败（.*）；下面是 .* 的缓存数据$/)
    .waitFor();
  await framed.getByText('环控').first().waitFor();
});

test('data are asked for on behalf of an app, approved, and then stand among the user’s own', async (t) => {
  const { gateway, signIn, approveLast, page: address } = await startDataStation(t);
  // The app's folder and app.json say pump-card, but the adopted id is pump-main. The request must
  // go out under the adopted one, as the check after the approval shows.
  const adopted = { appId: 'pump-main', version: '0.0.1' };
  writeApp(gateway, 'pump-card', { 'app.json': { name: '水泵监控', appId: 'pump-card' }, 'adopted.json': adopted });
  const page = await openPage(t, address('shell.html?view=catalog'));
  const framed = page.frameLocator('#frame');
  await framed.getByRole('button', { name: '数据申请' }).click();
  const drawer = framed.getByRole('dialog', { name: '数据申请' });
  const send = drawer.getByRole('button', { name: '提交数据申请' });
  // Sent empty at first: the form complains of one thing at a time, the data domain, then the
  // purpose, and the sign-in when the rest is filled in.
  await send.click();
  await drawer.getByText('先勾选至少一个数据域').waitFor();
  await drawer.getByText('环控').click();
  await drawer.getByLabel('运行状态').check();
  await drawer.getByLabel('故障与告警').check();
  await send.click();
  await drawer.getByText('请填写用途（管理员审批要看）').waitFor();
  await drawer.getByLabel('用途').fill('水泵监控页展示运行状态');
  await send.click();
  await drawer.getByText('提交失败：login_required').waitFor();

  await signIn('li@station.example');
  await page.keyboard.press('Escape'); // what was filled in is not thrown away
  // One domain with two categories makes two requests. The double click must not turn them into
  // four.
  await send.dblclick();
  await drawer.getByText('已提交 2 条数据申请').waitFor();
  // `count` answers at once without waiting, so it is asked repeatedly until both are listed.
  await until('both requests to be listed', async () => (await drawer.getByText('审批中').count()) === 2);
  assert.equal(await drawer.getByLabel('运行状态').isChecked(), false);
  // The wait for the download begins before the click; the other way round, a quick download could
  // be missed.
  const [file] = await Promise.all([
    page.waitForEvent('download'),
    drawer.getByRole('link', { name: 'CSV（Excel 直开）' }).click(),
  ]);
  assert.equal(file.suggestedFilename(), 'catalog-gaps.csv');
  const { category, appId } = await approveLast();
  // The last request is for the category ticked second; the one for the running state stays
  // unapproved.
  assert.deepEqual([category, appId], ['fault', 'pump-main']);

  await page.mouse.click(300, 400); // beside the drawer
  await drawer.waitFor({ state: 'hidden' });
  await framed.getByRole('button', { name: '← 返回我的数据' }).click();
  await framed.getByRole('heading', { name: '申请数据资产' }).waitFor();
  await framed.getByRole('tab', { name: '已授权资产' }).click();
  const granted = framed.getByRole('article').filter({ hasText: '生效' });
  // Two were requested and one approved, so exactly one article may be in force.
  await until('the approved request to be shown', async () => (await granted.count()) === 1);
});
