/*
 * Watches the device page keep itself up to date. The simulated engine is changed, then made to
 * fail, while the page stays open and is never reloaded, and at the end the source is switched to
 * the simulated systems.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startEngine } from '../doubles/engine.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

test('devices show their values live, from the equipment or from the simulated systems', async (t) => {
  const engine = await startEngine(t, { complete: true });
  const client = await startClient(t, { ENGINE_BASE: engine.url, SIM_ENABLED: '1' });
  const page = await openPage(t, client.page('real.html'));
  await page.getByText('缺少 X-Data-API-Key').waitFor();
  await page.getByRole('link', { name: '能力调测' }).click();
  const { key } = (await client.gateway.send('POST', '/dataauth/devkey?appId=demo-app')).body.data;
  // The key is entered on the capability page and must serve the device page too, which asked for
  // it before.
  await page.locator('#key').fill(key);
  await page.locator('#key').press('Enter');

  await page.goto(client.page('real.html'));
  const values = page.getByRole('table', { name: '属性' });
  await values.getByRole('row', { name: 'A泵运行状态 APumpStatus 运行' }).waitFor();
  await values.getByRole('row', { name: '液位 WaterLevel 1.42 m' }).waitFor();
  const level = { code: 'WaterLevel', name: '液位', value: 1.57, unit: 'm', readWriteFlag: 'read' };
  // Replaces just the answer for properties; for other paths the result is false. The level goes
  // from 1.42 to 1.57, which the page has to pick up.
  engine.interfere = ({ path }) =>
    path.endsWith('/engine/properties') && { errorCode: 0, deviceProperties: [{ properties: [level] }] };
  await values.getByRole('row', { name: '1.57 m' }).waitFor(); // by itself

  // From here on the engine answers with an error, and the page must report it and still show
  // 1.57.
  engine.failing = 502;
  await page.getByText('失败：').waitFor();
  assert.ok(await values.getByText('1.57 m').isVisible(), 'the last values stay');

  await page.locator('#source').selectOption('mock');
  await page.getByRole('button', { name: 'PUMP02' }).click();
  await values.getByRole('row', { name: 'APumpStatus' }).waitFor();
  await page.getByText('实时 · ').waitFor();
});
