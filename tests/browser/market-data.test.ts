/*
 * Walks an administrator through the page that decides on requests for data: signing in,
 * approving, rejecting, running into a decision made elsewhere, and loading the list with a token.
 * The requests are filed at the data service and decided on the market's page, so the closing
 * check asks the data service for their states. It is one long chain in which steps use the list
 * as the previous ones left it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { dataAdmin, startDataMarket } from '../market/data.ts';
import { API, admin, PASSWORD } from '../market/market.ts';
import { openPage } from './browser.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

test('an administrator decides what people’s apps may read', async (t) => {
  const { market, data, approver } = await startDataMarket(t, { MARKET_OPS_PASS: PASSWORD });
  const key = (await data.send('POST', '/data/v1/keys', { appId: 'client', kind: 'dev' }, dataAdmin)).body.data.key;
  // Files a request in li's name with the client's key and returns its id. The ids keep the order
  // of filing, so the final states can be compared by position.
  const file = async (purpose: string): Promise<string> => {
    const wish = { system: 'BAS', category: 'level', purpose, days: 30 };
    const user = { 'x-data-api-key': key, 'x-user-email': 'li@example.com' };
    return (await data.send('POST', '/data/v1/requests', wish, user)).body.data.id;
  };
  // The markup in the first purpose has to show up as plain text in the drawer.
  const ids = [await file('<b>查看水位</b>'), await file('大屏'), await file('试一试')];
  const page = await openPage(t, `${market.url}/market/data/`);
  await says(page, '登录后加载。');
  await button(page, '登录并审批').click();
  await says(page, '先填账号和密码');
  await page.getByLabel('账号', { exact: true }).fill('ops');
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await page.keyboard.press('Enter');
  await says(page, '共 3 条');

  const row = (purpose: string) => page.getByRole('row', { name: purpose });
  await row('查看水位').getByRole('button', { name: '详情' }).click();
  const drawer = page.getByRole('dialog', { name: '数据申请详情' });
  await drawer.getByText('<b>查看水位</b>', { exact: true }).waitFor();
  await drawer.getByRole('button', { name: '通过申请' }).click();
  // Cancelling must decide nothing: the same approval is opened again right after.
  await button(page, '取消').click();
  await drawer.getByRole('button', { name: '通过申请' }).click();
  // The second click of a double click must not spoil the result; the drawer closes and the row
  // reads approved.
  await button(page, '确认通过').dblclick();
  await drawer.waitFor({ state: 'detached' });
  await row('查看水位').getByText('已通过').waitFor();

  await row('大屏').getByRole('button', { name: '驳回' }).click();
  const reason = page.getByLabel(/^驳回原因/);
  // The three tries use the same open dialog. A blank and a single character are refused, and the
  // third text goes through.
  for (const [text, answer] of [
    [' ', '不能为空'],
    ['否', '驳回必须填写原因'],
    ['用途不明', '已驳回'],
  ] as const) {
    await reason.fill(text);
    await button(page, '确认驳回').click();
    await says(page, answer);
  }
  await row('大屏').getByText('已驳回').waitFor();
  // Decided through the API while the page still lists the request as open, so the approval that
  // follows comes too late.
  await market.send('POST', `${API}/data-requests/${ids[2]}/reject`, { reason: '重复' }, approver);
  await row('试一试').getByRole('button', { name: '通过' }).click();
  await button(page, '确认通过').click();
  await says(page, '已处理这张申请单（已驳回）');
  // The failed approval leaves its dialog open, but the row behind it has to show the real state.
  await button(page, '取消').click();
  await row('试一试').getByText('已驳回').waitFor();
  const { requests } = (await data.get('/data/v1/requests', dataAdmin)).body.data;
  const states = new Map(requests.map(({ id, status }: { id: string; status: string }) => [id, status]));
  // The last entry shows that the late approval didn't overturn the rejection.
  assert.deepEqual(
    ids.map((id) => states.get(id)),
    ['approved', 'rejected', 'rejected'],
  );

  await button(page, '退出登录').click();
  await says(page, '登录后加载。');
  await page.getByText(/^用管理员令牌/).click();
  await page.getByLabel('X-Market-Token').fill(admin['x-market-token']);
  await button(page, '加载申请').click();
  await says(page, '共 3 条');
  // A failed refresh has to report the message from the answer and keep the earlier list on the
  // page.
  await page.route('**/data-requests', (route) => route.fulfill({ status: 502, json: { message: '数据服务不可达' } }));
  await button(page, '刷新').click();
  await says(page, '数据服务不可达。上面是之前的内容。');
});
