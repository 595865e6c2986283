/*
 * Runs the chat page together with a data service to follow device writes and requests for access
 * from the page to the approver and back. `startStation` links a market server, the data service
 * and the client; a test then acts as the user in the browser and as the administrator through
 * `data`. Whether a write took place is read from the data service's engine, not from what the
 * page says.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { admin, PUMP, startData } from '../../services/data/src/data-service.fixture.ts';
import { modelScript } from '../doubles/model.ts';
import { serve, setEnv, until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, say, status } from './chat-page.ts';
import { startClient } from './client.ts';

/** The client of a station whose data come from its data service, with a key that may also write. */
async function startStation(t: TestContext) {
  // Answers whatever it is asked with the same signed-in user. The last test finds this e-mail
  // address again as the requester.
  const market = await serve(t, (_, res) =>
    res.end(JSON.stringify({ ok: true, token: 'b'.repeat(64), user: { name: '李工', email: 'li@station.example' } })),
  );
  const data = await startData(t);
  const dataScopes = [{ system: '*', deviceType: '*', dataDomains: ['*'], access: 'write' }];
  const { app } = await data.issue('client', { kind: 'dev', dataScopes });
  // The same settings go to this process and to the client, so that the page server and the
  // gateway agree on the data service and the market.
  const settings = { DATA_BASE: data.url, DATA_API_KEY: app['x-data-api-key'], CENTER_BASE: market };
  setEnv(t, settings); // the page server runs in this process
  return { data, market, ...(await startClient(t, settings)) };
}

test('a held write shows where it is approved, and then reaches the device once', async (t) => {
  const { data, market, page: address } = await startStation(t);
  const page = await openPage(t, address('chat.html?new=1'));
  const write = { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 };
  await say(page, '启动水泵', { tool: 'device_set_property', input: write }, '等你批准');
  const card = page.locator('.approval-card');
  await card.getByText(`${PUMP} · APumpStartStopControl · 1`).waitFor();
  await status(page).getByText('已完成').waitFor();
  const link = card.getByRole('link', { name: '去审批 ↗' });
  await until('the link to lead to the workbench', async () => {
    return (await link.getAttribute('href')) === `${market}/data/admin/#/approvals?tab=write`;
  });
  // Nothing may reach the device before the approval, even though the turn has already ended.
  assert.equal(data.engine.writes().length, 0);
  const id = await card.locator('code').innerText();
  const approve = () => data.send('POST', `/data/v1/approvals/${id}/approve`, {}, admin);
  // The calls run one after the other: the first approval gets 200, the second 409, and the engine
  // still counts a single write.
  assert.deepEqual([(await approve()).status, (await approve()).status], [200, 409]);
  assert.equal(data.engine.writes().length, 1);

  await page.reload();
  await answers(page).getByText('等你批准').waitFor();
  // The card is rebuilt from the history after the reload, and must not appear twice.
  assert.equal(await card.count(), 1);
});

test('a write that a sub-agent asked for shows where it is approved as soon as the turn has ended', async (t) => {
  const { page: address } = await startStation(t);
  const page = await openPage(t, address('chat.html?new=1'));
  const write = { tool: 'device_set_property', input: { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 } };
  // The sub-agent talks to the same scripted model, so its script travels inside its prompt. The
  // two replies given to `say` below belong to the main agent.
  const member = { description: '启泵', prompt: `启泵 ${modelScript(write, '等你批准')}` };
  await say(page, '派一个去启动水泵', { tool: 'subagent', input: member }, '派了', '提交了');
  await page.locator('.approval-card').getByText('来自子智能体 · 启泵').waitFor();
});

test('the data tab says what there is, and sends a request for more to its approvers', async (t) => {
  const { data, gateway, page: address } = await startStation(t);
  const page = await openPage(t, address('chat.html?new=1'));
  const dock = page.locator('#side');
  const dialog = page.getByRole('dialog');
  await dock.locator('#dsCatalog').getByText('在线').first().waitFor();
  assert.match(await dock.locator('#dsCatalog > li').first().innerText(), /\d+ 台设备 · \d+ 个点位/);

  await dock.getByRole('button', { name: '申请', exact: true }).click();
  await dialog.getByText('需要登录后才能申请数据服务').waitFor();
  await dialog.getByText('稍后').click();
  // Finishes the sign-in straight at the gateway, without a visit to the market's page.
  await gateway.get(`/auth/market-callback?code=${'a'.repeat(36)}`);

  await dock.getByRole('button', { name: '申请', exact: true }).click();
  await dialog.getByLabel('申请哪类数据').fill('水泵振动数据');
  await dialog.getByText('提交申请').click();
  // The kind of data is filled in but the purpose is not, so the form refuses and stays open with
  // what was typed.
  await dialog.getByText('子系统、数据类别、用途都要填').waitFor();
  await dialog.getByLabel('用途').fill('做水泵监控页');
  // Zero days is not taken as a period: the request appears below with 30.
  await dialog.getByLabel('期限（天）').fill('0');
  await dialog.getByText('提交申请').click();
  await page.getByText('已提交，等待应用市场管理员审批').waitFor();
  await dock.getByRole('tab', { name: '数据' }).getByText('申请中 1').waitFor();
  await dock.locator('#dsRequests').getByText('水泵振动数据 · 30 天').waitFor();

  const [{ id, requester }] = (await data.get('/data/v1/requests', admin)).body.data.requests;
  assert.equal(requester, 'li@station.example');
  // Approved behind the page's back, so the tab is clicked before its label is expected to change
  // from 申请中 1 to 已通过 1.
  await data.send('POST', `/data/v1/requests/${id}/approve`, {}, admin);
  await dock.getByRole('tab', { name: '数据' }).click();
  await dock.getByRole('tab', { name: '数据' }).getByText('已通过 1').waitFor();

  data.engine.failing = 500;
  // The gateway stays up while the data service is gone, so the reloaded page must report the data
  // as unavailable and still work itself.
  await data.kill();
  await page.reload();
  await dock.getByText('数据服务不可达 · ').waitFor();
  await dock.getByRole('tab', { name: '数据' }).getByText('数据不可用').waitFor();
});
