/*
 * Exercises the console's views for data keys and data requests with a market and a data service
 * running together. Actions on the page are checked at the data service, which is asked for the
 * keys it holds and whether a key still works. Requests come in two kinds, for an app and for a
 * single user, and other deciders act through the API while the page shows an older state. Two of
 * the tests end by taking the data service down, so what needs it has to come before.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { type DataMarket, dataAdmin, PUMPS, startDataMarket } from '../market/data.ts';
import { API, admin, PASSWORD } from '../market/market.ts';
import { packed } from '../market/uploads.ts';
import { publish } from '../market/versions.ts';
import { openPage } from './browser.ts';

/**
 * ReturnType<Page['getByRole']> is Playwright's Locator, so a button can be looked up inside one
 * dialog or row as well as on the whole page.
 */
const button = (at: Page | ReturnType<Page['getByRole']>, name: string) =>
  at.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();
const row = (page: Page, name: string | RegExp) => page.getByRole('row', { name });

/**
 * Needs a market started with MARKET_OPS_PASS. It returns right after Enter, and the callers' next
 * actions wait for the view to appear.
 */
async function openConsole(t: TestContext, { market }: DataMarket, view: string): Promise<Page> {
  const page = await openPage(t, `${market.url}/market/console/#/${view}`);
  await page.getByLabel('账号', { exact: true }).fill('ops');
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await page.keyboard.press('Enter');
  return page;
}

test('a key is issued for certain data, shown, and revoked for a reason', async (t) => {
  const started = await startDataMarket(t, { MARKET_OPS_PASS: PASSWORD });
  const { market, data, keysAtData } = started;
  await publish(market, { appId: 'pump-a', manifest: { name: '水泵看板' } });
  // A key for an app that the market doesn't have. Its 12 days put it among those that expire
  // within 30.
  await data.send('POST', '/data/v1/keys', { appId: 'elsewhere', dataScopes: [PUMPS], ttlDays: 12 }, dataAdmin);
  const page = await openConsole(t, started, 'keys');
  await button(page, '签发新 KEY').click();
  const form = page.getByRole('dialog', { name: '签发新 KEY' });
  // The form is sent too early on purpose: it asks first for the app, then for a range, then for
  // the range's missing fields.
  await button(form, '签发').click();
  await form.getByText('请选择应用').waitFor();
  await form.getByLabel('应用', { exact: true }).fill('pump-a');
  await button(form, '签发').click();
  await form.getByText('至少添加 1 个数据范围（授权最小单位）').waitFor();
  await form.getByLabel('系统', { exact: true }).fill('BAS');
  await button(form, '签发').click();
  await form.getByText('每个范围都要填系统、设备类型和数据域（至少 1 项）').waitFor();
  await form.getByLabel('设备类型').fill('pump');
  // A full-width comma and a space both separate the entries, so this gives three data domains.
  await form.getByLabel(/^数据域/).fill('runStatus，level fault');
  await button(form, '添加范围').click();
  await form.getByLabel('名称').fill('交付版');
  // The double click must issue a single key, which the empty rest of the list proves below.
  await button(form, '签发').dblclick();

  const secret = page.getByRole('dialog', { name: '新 KEY 已签发' });
  const key = await secret.locator('code').innerText();
  const [issued, ...others] = await keysAtData('pump-a');
  assert.deepEqual([issued?.label, others.length], ['交付版', 0]);
  // The key shown in the dialog has to be the working one: the data service answers with the app
  // it belongs to.
  const { body } = await data.get('/data/v1/me', { 'x-data-api-key': key });
  assert.equal(body.data.appId, 'pump-a');
  await page.keyboard.press('Escape');
  // Once the dialog is closed the secret may not remain anywhere in the page's markup, hidden
  // parts included.
  assert.ok(!(await page.content()).includes(key));
  await row(page, /水泵看板 pump-a .*运行状态、水位\/液位、故障与告警（只读） 生效 长期/).waitFor();
  await page.getByText(issued!.keyId, { exact: true }).waitFor(); // packages name it
  // Just the 12-day key passes the filter, since the other has no end: 1 shown of 2.
  await page.getByLabel('30 天内到期').check();
  await row(page, /（不在市场库）.* elsewhere .*仅数据服务/).waitFor();
  await says(page, '共 1 把 / 全部 2 · 30 天内到期 1 把');
  // The filter has to outlast the reload, as the same count shows.
  await page.reload();
  await says(page, '共 1 把 / 全部 2');
  await page.getByLabel('30 天内到期').uncheck();

  const own = row(page, /水泵看板/);
  await button(own, '吊销').click();
  const revocation = page.getByRole('dialog', { name: '吊销应用 KEY' });
  const sure = button(revocation, '确认吊销');
  // Two conditions guard the revocation: the button stays disabled until the box is ticked, and
  // then a reason is still demanded.
  assert.ok(await sure.isDisabled());
  await revocation.getByLabel('我已知晓').check();
  await sure.click();
  await revocation.getByText('请填写吊销原因').waitFor();
  await revocation.getByLabel(/^吊销原因/).fill('例行轮换');
  await sure.click();
  await own.getByText('已吊销').waitFor();
  // The answer comes from the data service, so the revocation has taken effect there and not just
  // in the console's list.
  assert.equal((await data.get('/data/v1/me', { 'x-data-api-key': key })).status, 403);
  await button(own, '详情').click();
  await page.getByRole('dialog', { name: 'KEY 详情' }).getByText('例行轮换').waitFor();
  await page.keyboard.press('Escape');

  // From here the console has just the keys that the market keeps itself. The one for elsewhere
  // drops out, so the total becomes 'at least 1'.
  await data.kill();
  await button(page, '刷新').click();
  await says(page, /^暂时读不到数据服务的清单：这里只有市场保管的 KEY/);
  await says(page, '至少 1 把 · 30 天内到期 0 把');
  await page.getByRole('link', { name: '概览' }).click();
  // Numbers that can't be read have to appear as a dash, since a 0 would claim that nothing is
  // waiting.
  for (const name of ['KEY 30 天内到期', '待审批数据申请']) {
    await page.getByRole('link', { name: new RegExp(`^${name} — .* 去处理 →$`) }).waitFor();
  }
});

test('a new app that reads data gets its key before its first package', async (t) => {
  const started = await startDataMarket(t, { MARKET_OPS_PASS: PASSWORD, MARKET_ALLOW_UNSIGNED: '1' });
  const { market, keysAtData } = started;
  const upload = (manifest: object) =>
    market.send('PUT', `${API}/artifacts/pump-new/1.0.0`, packed('pump-new', '1.0.0', manifest), admin);
  const requestedScopes = [PUMPS];
  // A manifest that asks for data is refused as long as no key exists, although the app itself is
  // new.
  assert.equal((await upload({ requestedScopes })).body.error, 'data_key_required');

  const page = await openConsole(t, started, 'keys');
  await button(page, '签发新 KEY').click();
  const form = page.getByRole('dialog', { name: '签发新 KEY' });
  await form.getByLabel('应用', { exact: true }).fill('pump-new');
  await form.getByLabel('系统', { exact: true }).fill('BAS');
  await form.getByLabel('设备类型').fill('pump');
  await form.getByLabel(/^数据域/).fill('runStatus,level');
  // The range goes straight from the fields into the key; 添加范围 isn't needed for a single one.
  await button(form, '签发').click();
  await page.getByRole('dialog', { name: '新 KEY 已签发' }).waitFor();
  const [key] = await keysAtData('pump-new');
  // The same package passes once its manifest names the key that was issued for the app.
  assert.equal((await upload({ requestedScopes, dataKeyId: key?.keyId })).status, 201);

  // Whoever revokes one of several learns that the app goes on.
  await market.send('POST', `${API}/app-keys`, { appId: 'pump-new', dataScopes: requestedScopes }, admin);
  await page.keyboard.press('Escape');
  // The app now has two keys, so the row is found by the key's id. The second was issued through
  // the API and not on this page, and the dialog still has to count it.
  await button(row(page, new RegExp(key!.keyId)), '吊销').click();
  await page.getByRole('dialog').getByText('但应用还有 1 把生效的 KEY').waitFor();
});

test('requests for data are decided once, whoever else decides meanwhile', async (t) => {
  const started = await startDataMarket(t, { MARKET_OPS_PASS: PASSWORD });
  const { market, data, approver, file, decide, keysAtData } = started;
  const [first, second, third] = [await file('pump-a'), await file('pump-b'), await file('pump-c')];
  const client = await data.send('POST', '/data/v1/keys', { appId: 'client', kind: 'dev' }, dataAdmin);
  const user = { 'x-data-api-key': client.body.data.key, 'x-user-email': 'li@example.com' };
  // Files a request for one user, named by the e-mail header and sent with the client's key. The
  // requests above are for whole apps.
  const ask = async (purpose: string): Promise<string> => {
    const wish = { system: 'BAS', category: 'level', purpose, days: 30 };
    return (await data.send('POST', '/data/v1/requests', wish, user)).body.data.id;
  };
  const [wish, taken] = [await ask('查看泵房水位'), await ask('再看一次')];
  const page = await openConsole(t, started, 'data');
  // Three apps and two user requests make the five.
  await says(page, '待审批 5 条（应用级 3 / 用户级 2）');
  for (const one of [/pump-b/, /再看一次/]) {
    assert.deepEqual(await row(page, one).getByRole('button').allInnerTexts(), ['通过', '驳回']); // as everywhere
  }

  // The page still offers the approval of pump-b after this. It has to fail, correct the row and
  // leave no key behind.
  await decide(second.id, 'reject', { reason: '重复申请' });
  await button(row(page, /pump-b/), '通过').click();
  await button(page.getByRole('dialog'), '通过并签发').click();
  await says(page, '批准失败：只有待审批的申请单可以批准');
  await row(page, /pump-b .*已驳回/).waitFor();
  assert.deepEqual(await keysAtData('pump-b'), []);
  // The opposite case for a user's request: approved elsewhere, then rejected here. The earlier
  // approval stands, as the states at the end show.
  await market.send('POST', `${API}/data-requests/${taken}/approve`, {}, approver);
  await button(row(page, /再看一次/), '驳回').click();
  await page.getByLabel(/^驳回原因/).fill('用途不明');
  await button(page.getByRole('dialog'), '驳回').click();
  await says(page, '驳回失败：data 已处理这张申请单（已通过）');
  // The refused rejection leaves its dialog open, so it is closed by hand before the row is read.
  await button(page.getByRole('dialog'), '取消').click();
  await row(page, /再看一次 .*已通过/).waitFor();

  await button(row(page, /pump-a/), '通过').click();
  // A double click must end with the key issued and not with a complaint that the request is
  // already decided.
  await button(page.getByRole('dialog'), '通过并签发').dblclick();
  await says(page, /^已通过并签发 k_/);
  await button(row(page, /pump-c/), '驳回').click();
  const reason = page.getByLabel(/^驳回原因/);
  // A single character doesn't count as a reason. The dialog stays open and the text can be
  // replaced.
  await reason.fill('否');
  await button(page.getByRole('dialog'), '驳回').click();
  await says(page, '驳回失败：驳回必须填写原因（会展示给开发者）');
  await reason.fill('范围太大');
  await button(page.getByRole('dialog'), '驳回').click();
  await button(row(page, /查看泵房水位/), '通过').click();
  await page
    .getByRole('dialog')
    .getByText(/数据类别「水位\/液位」.*满期后不会自动收回/)
    .waitFor();
  await button(page.getByRole('dialog'), '确认通过').click();
  // Waiting for zero makes sure that the last decision has gone through before the states are read
  // from the two services.
  await says(page, '待审批 0 条（');
  const { requests } = (await market.get(`${API}/app-key-requests`, admin)).body;
  // Maps ids to states, so the comparison doesn't depend on the order in which the service lists
  // them.
  const states = new Map(requests.map(({ id, status }: typeof first) => [id, status]));
  assert.deepEqual(
    [first, second, third].map(({ id }) => states.get(id)),
    ['approved', 'rejected', 'rejected'],
  );
  const { body } = await data.get('/data/v1/requests', dataAdmin);
  const userStates = new Map(body.data.requests.map((one: { id: string; status: string }) => [one.id, one.status]));
  assert.deepEqual(
    [wish, taken].map((id) => userStates.get(id)),
    ['approved', 'approved'],
  );

  // pump-a already holds a grant for other domains. Approving this one also moves that grant to
  // 500 days, and the dialog has to say so before anybody confirms.
  await file('pump-a', { dataScopes: [{ ...PUMPS, dataDomains: ['fault'] }], days: 500 });
  await button(page, '刷新').click();
  await button(row(page, /500 天/), '通过').click();
  const terms =
    /故障与告警（只读）；期限 500 天。.*应用现有的授权（.* 到期）也改为这个期限：.*运行状态、水位\/液位（只读）$/;
  await page.getByRole('dialog').getByText(terms).waitFor();
  await button(page.getByRole('dialog'), '通过并签发').click();
  await row(page, /500 天 已通过/).waitFor();

  // Just the section for users' requests may fail now. The apps' requests, with pump-a's first one
  // for 365 days, have to stay readable.
  await data.stop();
  await button(page, '刷新').click();
  await page.getByRole('region', { name: '用户级数据权限' }).getByText('数据服务不可达').waitFor();
  await row(page, /pump-a .*365 天 已通过/).waitFor();
});
