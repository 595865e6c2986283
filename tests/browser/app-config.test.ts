/*
 * Follows an app's data key through the configuration drawer: granted, more asked for and refused,
 * asked for again and granted, and finally revoked. The user's steps go through the page, while an
 * approver decides directly at the market, so the drawer learns of a decision when its refresh
 * button is pressed. After each grant the key id in app.json must be the new one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readJsonIn } from '../../services/mock/src/apps/apps.fixture.ts';
import { asked, PUMPS } from '../market/data.ts';
import { API, admin } from '../market/market.ts';
import { openPage } from './browser.ts';
import { startDataStation } from './data-station.ts';

test('whoever asks for more data reads how the request stands, and not the key that the app has', async (t) => {
  const { gateway, market, page: address, signIn } = await startDataStation(t);
  const approver = await signIn('dev@example.com');
  await gateway.send('POST', '/apps/from-template', { template: 'pump-card', name: 'pump' });
  await gateway.send('POST', '/apps/pump/adopt', { appId: 'pump-a', version: '0.0.1' });
  const requestedScopes = [PUMPS, { ...PUMPS, dataDomains: ['fault'] }];
  await gateway.send('POST', '/apps/pump/manifest', { requestedScopes });
  // Decides the first pending request, so no more than one may be waiting when it is called. An
  // approval returns the id of the new key.
  const decide = async (decision: string, body: object = {}) => {
    const { requests } = (await market.get(`${API}/app-key-requests?status=pending`, approver)).body;
    const reply = await market.send('POST', `${API}/app-key-requests/${requests[0].id}/${decision}`, body, approver);
    assert.equal(reply.status, 200, JSON.stringify(reply.body));
    return reply.body.keyId;
  };
  await gateway.send('POST', '/apps/pump/data-key/requests', asked('pump-a'));
  // Granted before the page opens, so the drawer starts with a key in place and offers to ask for
  // more.
  const first = await decide('approve');

  const page = await openPage(t, address('apps.html'));
  await page.getByRole('button', { name: '配置' }).first().click();
  const drawer = page.getByRole('dialog', { name: '应用配置' });
  const press = (name: string) => drawer.getByRole('button', { name, exact: true }).click();
  const says = (text: string) => drawer.getByText(text).first().waitFor();
  await says('已写入 app.json');
  assert.equal(readJsonIn(gateway, 'pump').dataKeyId, first);

  await press('补充申请');
  await press('提交申请');
  await says('审批期间应用现有的数据授权照常可用');
  // Nothing has been decided yet, so refreshing must leave the request as pending.
  await press('刷新状态');
  await says('仍在审批中');
  await decide('reject', { reason: '用途不明' });
  await press('刷新状态');
  await says('申请被驳回，请按原因修改后重新申请。');

  await press('补充申请');
  await press('提交申请');
  await says('审批期间');
  const next = await decide('approve');
  await press('刷新状态');
  await says('已批准，keyId 已出现。');
  await says('已写入 app.json');
  assert.equal(readJsonIn(gateway, 'pump').dataKeyId, next);

  // Both keys are revoked, the replaced one too, so that no working key is left to the app.
  for (const keyId of [first, next]) {
    await market.send('POST', `${API}/app-keys/${keyId}/revoke`, { reason: '停用' }, admin);
  }
  // This request bypasses the page. Closing and opening the drawer makes it load the state anew,
  // and it must then show the revocation and the waiting request together.
  await gateway.send('POST', '/apps/pump/data-key/requests', asked('pump-a'));
  await press('关闭应用配置');
  await page.getByRole('button', { name: '配置' }).first().click();
  await says('KEY 已被管理员吊销');
  await says('等待数据管理员审批');
});
