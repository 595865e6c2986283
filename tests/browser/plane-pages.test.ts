/*
 * Tries out the pages for calling capabilities and for reading their audit, once with the gateway
 * working alone against a simulated engine and once with a data service behind it. Calls made on
 * the first page, or sent directly to the gateway, must turn up on the second. In local mode the
 * user has to supply a key; with the data service, the client's configured key speaks for the
 * page.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { PUMP, startData } from '../../services/data/src/data-service.fixture.ts';
import { startEngine } from '../doubles/engine.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

const DEVICE = 'K0801AB-DUV-01-02';

async function localPlane(t: TestContext) {
  const engine = await startEngine(t, { device: DEVICE });
  const client = await startClient(t, { ENGINE_BASE: engine.url });
  // The key comes from the gateway itself, so it is valid for the calls that go through this
  // client.
  const { key } = (await client.gateway.send('POST', '/dataauth/devkey?appId=demo-app', {})).body.data;
  return { client, key: String(key) };
}

test('a capability is tried out with a key that the page keeps, and the audit shows the call', async (t) => {
  const { client, key } = await localPlane(t);
  const page = await openPage(t, client.page('cap.html'));
  const answer = page.locator('#answer');
  await page.getByText('本地过渡模式（未配置数据资产服务，无 DataAPIKEY 范围限制）').waitFor();
  await page.getByText('调用', { exact: true }).click();
  await page.getByRole('dialog').getByText('先选一个能力').waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'device.get_properties' }).click();
  assert.equal(await page.locator('#params').inputValue(), '{\n  "deviceCode": "K0902QM-PDR-03-04"\n}');
  await page.getByText('调用', { exact: true }).click();
  // No key has been entered yet, so the call is sent and refused with 401. The broken JSON
  // afterwards gets a message of its own in place of a status.
  await page.getByText(/^失败 · HTTP 401 · \d+ ms$/).waitFor();
  await page.locator('#params').fill('{');
  await page.getByText('调用', { exact: true }).click();
  await answer.getByText('参数不是合法 JSON：').waitFor();

  // The blanks around the key stand for careless pasting. Once it is kept, the field is empty and
  // just the first 12 characters are shown, so the whole key is no longer on display.
  await page.locator('#key').fill(` ${key} `);
  await page.locator('#key').press('Enter');
  await page.getByPlaceholder(`已保存（${key.slice(0, 12)}…），重新输入可替换`).waitFor();
  assert.equal(await page.locator('#key').inputValue(), '');

  // Inside the frame nothing is left of the head but its title for those who listen, and the kept key serves.
  await page.goto(client.page('shell.html?view=cap'));
  const framed = page.frameLocator('#frame');
  await framed.getByRole('heading', { name: '能力调测' }).waitFor();
  assert.equal(await framed.locator('#key').isVisible(), false);
  await framed.getByRole('button', { name: 'device.list' }).click();
  // Empty parameters are accepted for a capability that needs none, unlike the lone brace above.
  await framed.locator('#params').fill('');
  await framed.getByText('调用', { exact: true }).click();
  await framed.getByText(/^成功 · HTTP 200/).waitFor();

  await page.goto(client.page('audit.html'));
  const rows = page.locator('tbody tr');
  await rows.filter({ hasText: 'device.list' }).getByText('success').waitFor();
  // One success is expected, from the call inside the frame; the total is left open because
  // refused calls may be listed too.
  await page.getByText(/^共 \d 条 · 成功 1 \/ /).waitFor();
  await page.locator('#outcome').selectOption('approval_required');
  await page.getByText('没有记录（先调几次能力）').waitFor();
  await page.locator('#outcome').selectOption('');
  const call = { 'x-data-api-key': key };
  // Sent past the page, so the row for this device can only appear if the audit refreshes itself.
  await client.gateway.send('POST', '/cap/device.get_properties/invoke', { deviceCode: DEVICE }, call);
  await rows.filter({ hasText: DEVICE }).waitFor(); // by itself
  // Losing the gateway must add a message without emptying the table.
  await client.gateway.kill();
  await page.getByText('失败：').first().waitFor();
  assert.equal(await rows.filter({ hasText: DEVICE }).count(), 1, 'the last entries stay');
});

test('with a data service both pages ask there, as the client', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('desktop', { kind: 'dev' });
  // The client is given the issued key in its settings, which is why nothing is typed into the key
  // field in this test.
  const client = await startClient(t, { DATA_BASE: service.url, DATA_APIKEY: app['x-data-api-key'] });
  const page = await openPage(t, client.page('cap.html?embed=1'));
  await page.getByText(/^授权身份：desktop · 环境：.* · 能力范围：全部 · 接口范围：全部$/).waitFor();
  await page.getByRole('button', { name: 'device.get_properties' }).click();
  await page.locator('#params').fill(JSON.stringify({ deviceCode: PUMP }));
  await page.getByText('调用', { exact: true }).click();
  await page.getByText(/^成功 · HTTP 200/).waitFor();

  await page.goto(client.page('audit.html?embed=1'));
  await page.getByRole('row').filter({ hasText: PUMP }).getByText('success').waitFor();
  // The count of exactly 1 shows that the audit read here holds this call and nothing else.
  await page.getByText('共 1 条 · 成功 1 / 拒绝 0 / 待审批 0 / 异常 0').waitFor();
});
