/*
 * Drives the data page in a browser, from the empty state through a request and its approval to
 * the grant. The first test asks as a signed-in user and ends with the gateway killed; the second
 * asks on behalf of an app, approves over the market's API and ends with the market killed. Each
 * test is one long session on one page, so a step relies on the tab, the form and the sign-in that
 * the steps before it left. Approvals happen outside the page, which is why 刷新 is pressed before
 * their effect is awaited.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import type { DataScope } from '#contracts/dataauth';
import { writeApp } from '../../services/mock/src/apps/apps.fixture.ts';
import { openPage } from './browser.ts';
import { startDataStation } from './data-station.ts';

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click();
/**
 * Several buttons may carry the same name, and a Playwright click on more than one match fails,
 * hence the first.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first();
const panel = (page: Page, name: string) => page.getByRole('tabpanel', { name, exact: true });

test('a user asks for data, follows the request and sees what was granted', async (t) => {
  const { gateway, data, signIn, approveLast, page: address } = await startDataStation(t);
  // A request of somebody else exists from the start, made with 201 as proof. Without it the
  // counts of 0 and 1 articles below would say nothing about whose requests the page lists.
  const others = { system: 'BAS', category: '水位', purpose: '别人的申请，与本页的用户无关', days: 30 };
  // the key is the one that all clients share
  const key = { 'x-data-api-key': process.env.DATA_API_KEY!, 'x-user-email': 'wang@station.example' };
  assert.equal((await data.send('POST', '/data/v1/requests', others, key)).status, 201);
  const page = await openPage(t, address('mydata.html'));
  await page.getByText('登录后才能看到你的数据授权').waitFor();
  await tab(page, '我的申请');
  await panel(page, '我的申请').getByText('登录后可以查看你本人的数据申请与授权。').waitFor();
  assert.equal(await panel(page, '我的申请').getByRole('article').count(), 0);
  await tab(page, '已授权资产');
  await signIn('li@station.example');
  await button(page, '刷新').click();
  await page.getByText('还没有可用的数据授权').waitFor();

  await button(page, '去申请').click();
  // Submitting the untouched form has to name both faults at once, the missing asset and the
  // missing purpose.
  await button(page, '提交申请').click();
  await page.getByText('至少要选 1 项数据资产。').waitFor();
  await page.getByText('用途至少 6 个字').waitFor();
  await page.getByLabel('搜索可申请资产').fill('没有这种');
  await button(page, '清空搜索').click();
  await page.getByRole('checkbox', { name: '水位/液位' }).check();
  await page.getByRole('checkbox', { name: '控制下发' }).check();
  // Ticking 控制下发 locks the write box, so its disabled state is awaited. Removing that asset again
  // is what makes the box free to be unticked further down.
  await page.getByLabel('是否需要写权限').and(page.locator(':disabled')).waitFor();
  await page.getByLabel('用途').fill('在值守大屏上查看水位');
  await button(page, '提交申请').click();
  await page.getByText('用户级申请暂不支持写权限').waitFor();
  await button(page, '移除 控制下发').click();
  await page.getByLabel('是否需要写权限').uncheck();
  await button(page, '刷新').click(); // what was filled in stays
  // The double click must lead to a single request, which the count of one article then confirms.
  await button(page, '提交申请').dblclick();
  const history = panel(page, '我的申请');
  await history.getByText('刚刚提交').waitFor();
  assert.equal(await history.getByRole('article').count(), 1);
  await history.getByText('待审批').waitFor();

  // The category tells this request from the other user's, which was filed under 水位.
  assert.equal((await approveLast()).category, '水位/液位');
  await button(page, '刷新').click();
  await history.getByText('已通过').waitFor();
  await tab(page, '已授权资产');
  const card = panel(page, '已授权资产').getByRole('article');
  await card.getByText('30 天（以审批单为准）').waitFor();
  await card.getByText('调用示例').click();
  await card.getByText('device.get_properties').waitFor();

  await gateway.kill();
  await button(page, '刷新').click();
  await page.getByText('暂时读不到授权状态').waitFor();
  await tab(page, '我的申请');
  await history.getByText('本机网关不可达，暂时读不到你本人的数据申请。').waitFor();
});

test('an app gets a key of its own through the market', async (t) => {
  const { gateway, market, signIn, page: address } = await startDataStation(t);
  writeApp(gateway, 'pump-card', { 'app.json': { name: '水泵监控', appId: 'pump-card' } });
  // Signing in also yields what the market wants to see with an approval, so the same person asks
  // and approves here.
  const approver = await signIn('li@station.example');
  const page = await openPage(t, address('mydata.html?tab=apply'));
  await page.getByLabel('申请对象').selectOption({ label: '应用：水泵监控（pump-card）' });
  await page.getByRole('checkbox', { name: '运行状态' }).check();
  await page.getByRole('checkbox', { name: '控制下发' }).check();
  await page.getByLabel('用途').fill('值守大屏用');
  await page.getByLabel('写权限说明').fill('只启停二号泵，值班员二次确认，全程留审计');
  await button(page, '提交申请').click();
  await page.getByText('用途至少 6 个字').waitFor();
  await page.getByLabel('用途').fill('值守大屏查看水泵'); // enough for the page, not for the market
  await button(page, '提交申请').click();
  // The message stands beside the field, so the search climbs to the parent first. The three
  // purposes have 5, 8 and 13 characters: the page stops the first, the market's limit of 10 stops
  // the second, and the third passes both.
  await page.getByLabel('用途').locator('..').getByRole('alert').getByText('10').waitFor();
  await page.getByLabel('用途').fill('在值守大屏上查看水泵并启停');
  await button(page, '提交申请').click();
  const request = panel(page, '我的申请').getByRole('article');
  await request.getByText('应用 KEY · 水泵监控').waitFor();
  const id = await request.getAttribute('data-request');
  await tab(page, '已授权资产');
  const asset = panel(page, '已授权资产').getByRole('article');
  await asset.getByText('待审批').waitFor();

  const place = `/market/api/v1/app-key-requests/${id}/approve`;
  assert.equal((await market.send('POST', place, {}, approver)).status, 200);
  await button(page, '刷新').click();
  await asset.getByText('生效').waitFor();
  // The entry that was waiting has turned into the valid one; a second article would mean that
  // both are listed.
  assert.equal(await asset.count(), 1);
  await asset.getByText(/^\d{4}-\d\d-\d\d 到期$/).waitFor();

  await tab(page, '申请');
  await page.getByRole('checkbox', { name: '水位/液位' }).check();
  await page.getByLabel('用途').fill('在值守大屏上也查看水位');
  await page.getByLabel('期限（天）').fill('7');
  await page.getByText(/^批准后，应用现有的数据授权（\d{4}-\d\d-\d\d 到期）也改为这个期限。$/).waitFor();
  await button(page, '提交申请').click();
  // The newest request comes first. Until a second article is there, `first()` would still be the
  // old request, and its id would be approved again.
  await request.nth(1).waitFor();
  const next = await request.first().getAttribute('data-request');
  const approved = await market.send('POST', place.replace(id!, next!), {}, approver);
  const kinds = approved.body.request.dataScopes.map(({ dataDomains }: DataScope) => dataDomains?.join());
  // The approval of the second request returns two scopes: the new one, followed by the one
  // granted earlier, which must survive the change of key.
  assert.deepEqual(kinds, ['level', 'runStatus,control'], 'the next key opens what this one did');

  // With pump-card these make 11 apps, of which the page looks at 10. The oldest falls out, and it
  // is the one with a grant, so no asset is shown.
  for (let count = 1; count <= 10; count++) writeApp(gateway, `newer-${count}`, { 'index.html': 'x' });
  await page.goto(address('mydata.html'));
  await page.getByText('应用较多，只查看了 11 个中的 10 个。').waitFor();
  assert.equal(await asset.count(), 0, 'the ones changed last are looked at');

  await market.kill();
  await page.reload(); // what nobody can confirm is not missing
  await page.getByText('暂时读不到授权状态').waitFor();
});
