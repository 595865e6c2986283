/*
 * Looks at the market from the outside, without signing in: the storefront on its own and framed
 * in the client, the pages at old addresses that lead on to new ones, and the example app. Apps
 * are put straight into a new market with publish or store and then used through the browser.
 * Windows and downloads are awaited by promises created before the click that causes them, since
 * the event could otherwise pass unseen. Failures and capability answers are produced by
 * intercepting the page's requests.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { codeRoot } from '#common';
import { setEnv } from '#tests/support';
import { API, admin, startMarket } from '../market/market.ts';
import { publish, store } from '../market/versions.ts';
import { openPage, stopClock } from './browser.ts';
import { startClient } from './client.ts';

const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();
/** What was published so early is online without having run in production. */
const minute = (at: number) => new Date(Date.UTC(2026, 10, 1, 0, at)).toISOString();

test('a visitor finds an app among hundreds, reads what it does and runs or downloads it', async (t) => {
  const market = await startMarket(t);
  for (let at = 0; at < 300; at++) {
    await publish(market, { appId: `app-${at}`, manifest: { name: `看板 ${at}` }, publishedAt: minute(at) });
  }
  const about = { name: '<img src=x>水泵', description: '<b>液位</b>\n与电流', requestedCapabilities: ['device.list'] };
  // The latest time of all puts this app at the head of the list, and trusted: false brings the
  // warning in its details.
  await publish(market, { appId: 'pump', manifest: about, trusted: false, publishedAt: minute(999) });
  // as const keeps 'cs' and 'raw' as literal types; without it they would widen to string when
  // spread into the argument below.
  const program = { type: 'cs', artifactFormat: 'raw', artifactExt: '.exe' } as const;
  // Two versions, so that the older one can be downloaded from the list further down. The content
  // is just the version's own text.
  for (const version of ['1.0.0', '1.1.0']) {
    const manifest = { name: '泵站客户端', type: 'cs' };
    await store(market, { appId: 'desk', version, ...program, manifest, publishedAt: minute(0) }, Buffer.from(version));
  }
  await market.send('POST', `${API}/admin/catalog/categories`, { id: 'ops', name: '设备运维', order: 1 }, admin);
  const words = { categoryId: 'ops', changelog: '<i>首发</i>' };
  await market.send('PUT', `${API}/admin/apps/pump/catalog`, words, admin);
  await market.send('POST', `${API}/admin/catalog/featured`, { appIds: ['desk'] }, admin);
  await market.send('POST', `${API}/admin/catalog/announcement`, { text: '<u>今晚</u>升级', enabled: true }, admin);

  const page = await openPage(t, `${market.url}/market/`);
  const cards = page.getByRole('list', { name: '应用', exact: true }).getByRole('listitem');
  // The 300 numbered apps, pump and desk make 302.
  await page.getByRole('banner').getByText('302 已上架应用').waitFor();
  assert.match(await cards.first().innerText(), /<img src=x>水泵/);
  await page.getByText('<u>今晚</u>升级').waitFor();
  await page.getByRole('button', { name: '关闭公告' }).click();
  // pump has this word neither in its name nor in its description, just in its category 设备运维, so
  // the search has to cover categories too.
  await page.getByLabel('搜索应用').fill('运维');
  // Once the second card has gone the filter has taken effect and a single app is left.
  await cards.nth(1).waitFor({ state: 'detached' });

  await page.getByRole('button', { name: /水泵 详情/ }).click();
  const drawer = page.getByRole('dialog', { name: /水泵/ });
  for (const text of [
    '该版本未完成签名校验，请联系管理员。',
    '<b>液位</b>',
    '<i>首发</i>',
    '可读取：设备清单。数据范围以管理员授权为准。',
  ]) {
    await drawer.getByText(text).waitFor();
  }
  const opened = page.waitForEvent('popup');
  await drawer.getByRole('link', { name: '打开应用' }).click();
  const app = await opened;
  await app.getByRole('heading', { name: '1.0.0' }).waitFor();
  // The app's window must have no handle on the storefront that opened it.
  assert.equal(await app.evaluate('opener'), null);
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'detached' });

  // The app parameter opens the details directly, without a click on a card.
  await page.goto(`${market.url}/market/?app=desk`);
  const old = page.getByRole('dialog').getByRole('listitem').filter({ hasText: 'v1.0.0' });
  const download = page.waitForEvent('download');
  await old.getByRole('link', { name: '下载 Windows 版' }).click();
  // The name is put together from the app's id, the version of the chosen entry and the stored
  // extension.
  assert.equal((await download).suggestedFilename(), 'desk-1.0.0.exe');
  await page.keyboard.press('Escape');
  await page.getByLabel('搜索应用').fill('没有这样的应用');
  await says(page, '没有匹配的应用，换个关键词或分类试试。');
});

test('the client shows the apps without a second bar around them, and says so when the market is away', async (t) => {
  const market = await startMarket(t);
  await publish(market, { manifest: { name: '三号泵房' }, publishedAt: minute(0) });
  setEnv(t, { MARKET_BASE: market.url });
  const client = await startClient(t, { MARKET_BASE: market.url });
  const page = await openPage(t, client.page('shell.html?view=market'));
  const frame = page.frameLocator('#frame');
  await frame.getByText('三号泵房').waitFor();
  // count() doesn't wait, so the app's name has to be visible in the frame first; before that a
  // missing bar would prove nothing.
  assert.equal(await frame.getByRole('banner').count(), 0);
  const opened = page.waitForEvent('popup');
  await frame.getByRole('link', { name: '打开' }).click();
  const app = await opened;
  await app.getByRole('heading', { name: '1.0.0' }).waitFor();
  assert.equal(new URL(app.url()).origin, market.url, 'never beside the client’s own credentials');

  // The first load happens before the route is set, so the reload is what meets the failure. The
  // markup in its message has to appear as text.
  const alone = await openPage(t, `${market.url}/market/?embed=1`);
  await alone.route(`**${API}/apps`, (route) => route.fulfill({ status: 500, json: { message: '<b>磁盘</b>已满' } }));
  await alone.reload();
  await says(alone, '应用清单加载失败：<b>磁盘</b>已满');
  await alone.unroute(`**${API}/apps`);
  // The retry has to fetch the list again by itself, with no reload of the page.
  await alone.getByRole('button', { name: '重试' }).click();
  await says(alone, '三号泵房');
});

test('old addresses lead to where their pages are now', async (t) => {
  const market = await startMarket(t);
  const page = await openPage(t, `${market.url}/market/enter/`);
  await page.getByRole('link', { name: /进使用者入口/ }).click();
  await page.waitForURL('**/market/user/');
  await stopClock(page); // else the page leads on before somebody stays
  await page.goto(`${market.url}/center/any/where#/reviews`);
  await page.getByRole('link', { name: '停留在此页' }).click();
  await says(page, '已选择停留，不会自动跳转。');
  await page.goto(`${market.url}/center/#/reviews`);
  // With the clock stopped, time passes for the page just as far as runFor moves it, so the test
  // needn't sit through the delay. The part after # has to be carried over to the new address.
  await page.clock.runFor(3000);
  await page.waitForURL('**/market/console/#/reviews');
  await page.goto(`${market.url}/market/assets/keys/index.html`);
  await page.clock.runFor(1200);
  await page.waitForURL('**/market/console/#/keys');
});

test('the example app shows what the capabilities say of its pump', async (t) => {
  const market = await startMarket(t);
  const folder = path.join(codeRoot, 'services/market/demo/pump-card');
  await publish(market, { appId: 'pump-card' }, { 'index.html': fs.readFileSync(`${folder}/index.html`, 'utf8') });
  const page = await openPage(t, `${market.url}/market/run/pump-card/`);
  // Without a capBase in the address the app says that its capability isn't connected.
  await says(page, '（能力未接通）');
  const listed = [
    { code: 'APumpStatus', value: '运行' },
    { code: 'APumpCurrent', value: 0 },
  ];
  // Two shapes of answer have to work: a list of code and value pairs with the trace id inside
  // data, and plain fields with the trace id beside it. A value of 0 is shown as 0, and a missing
  // one as a dash.
  for (const [reply, shown] of [
    [{ data: { properties: listed, traceId: 't-1' } }, ['运行', '—', '0', 't-1']],
    [{ data: { status: '停止', waterLevel: 1.2 }, traceId: 't-2' }, ['停止', '1.2', '—', 't-2']],
  ] as const) {
    // Playwright asks the route registered last first, so the second round gets its own reply
    // although the first handler is still there.
    await page.route('**/plane/device.get_properties/invoke', (route) => route.fulfill({ json: reply }));
    await page.goto(`${market.url}/market/run/pump-card/?capBase=/plane`);
    // The trace id differs between the rounds, so seeing it means that the new reply has been
    // drawn before the values are read.
    await says(page, shown[3]);
    assert.deepEqual((await page.locator('dd').allInnerTexts()).slice(1), shown);
  }
});
