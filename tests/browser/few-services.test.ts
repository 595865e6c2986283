/*
 * Starts the client with some of its services left unset and checks that the pages name what is
 * missing instead of showing an error or an empty list. The first test sets neither market nor
 * data service and walks through the views, following one link to the settings. The second adds a
 * market, where a signed-in developer lacks data and environments but can still ask the chat to
 * write to a device.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startEngine } from '../doubles/engine.ts';
import { startMarket } from '../market/market.ts';
import { signIn } from '../market/people.ts';
import { setEnv } from '../support.ts';
import { openPage } from './browser.ts';
import { say } from './chat-page.ts';
import { startClient } from './client.ts';

const NO_MARKET = '还没有设置应用市场的地址。到「设置 → 工程与服务」填写「应用中心」。';
const NO_DATA_SERVICE = '还没有设置数据资产服务。';

test('without market and data service the pages say so, and lead to where they are set up', async (t) => {
  const engine = await startEngine(t, {});
  const { page: address } = await startClient(t, { ENGINE_BASE: engine.url });
  const page = await openPage(t, address('shell.html?view=env'));
  // Looked up anew at each use, so it follows the frame from the environments to the settings and
  // on to the data page.
  const inside = page.frameLocator('#frame');
  await inside.getByText(NO_MARKET).waitFor();
  await inside.getByRole('link', { name: '去设置' }).click();
  await inside.locator('.pointed-out').getByRole('heading', { name: '工程与服务' }).waitFor();

  await page.getByRole('button', { name: '我的数据' }).click();
  await inside.getByText(NO_MARKET).waitFor();
  await inside.getByRole('tab', { name: '我的申请' }).click();
  await inside.getByText(NO_DATA_SERVICE).waitFor();

  await page.goto(address('apps.html'));
  await page.getByRole('button', { name: '＋ 站点总览' }).click();
  await page.getByRole('button', { name: '详情' }).click();
  for (const tab of ['版本', '环境']) {
    await page.getByRole('tab', { name: tab }).click();
    await page.getByText(NO_MARKET).waitFor();
  }

  await page.goto(address('env.html')); // alone it has nowhere to sign in either
  await page.getByRole('button', { name: '+ 申请环境' }).click();
  await page.locator('.toast').getByText(NO_MARKET).waitFor();

  await page.goto(address('catalog.html'));
  // The pattern refuses a count of 0 points: the catalogue has to be filled even without a data
  // service. Waiting for it also makes the count on the next line meaningful, as that one doesn't
  // wait.
  await page.getByText(/台设备 · [1-9]\d* 个点位/).waitFor();
  assert.equal(await page.getByRole('link', { name: '数据资产后台' }).count(), 0);

  await page.goto(address('chat.html?new=1'));
  await page.getByRole('tab', { name: '数据' }).click();
  await page.locator('#dsCatalog').getByText('台设备').waitFor();
});

test('with a market alone, data and environments are missing, and writes are approved on this machine', async (t) => {
  const device = 'K0801AB-DUV-01-02'; // one that everybody may use without a data service
  const engine = await startEngine(t, { device });
  const market = await startMarket(t);
  const settings = { ENGINE_BASE: engine.url, CENTER_BASE: market.url, DATA_DEVKEY_WRITE: '1' };
  setEnv(t, settings); // the page server runs in this process
  const { gateway, page: address } = await startClient(t, settings);
  const { headers } = await market.person('li@station.example', { market: 'developer' });
  signIn(gateway, headers['x-davudov-token']!);

  const page = await openPage(t, address('mydata.html'));
  await page.getByText(NO_DATA_SERVICE).first().waitFor();
  await page.goto(address('env.html'));
  await page.getByText('应用市场还没有接上环境服务').waitFor();

  await page.goto(address('chat.html?new=1'));
  // The model's tool call carries this input, and the write must stop at an approval card before
  // anything else.
  const write = { deviceCode: device, code: 'APumpStartStopControl', value: 1 };
  await say(page, '启动水泵', { tool: 'device_set_property', input: write }, '等你批准');
  const card = page.locator('.approval-card');
  await card.getByText('npm run approve').waitFor();
  // The card names a command to run here and holds no link, as there is no data service whose
  // pages could take the approval.
  assert.equal(await card.getByRole('link').count(), 0);
});
