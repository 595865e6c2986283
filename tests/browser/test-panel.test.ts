/*
 * Tries the developer panel at the bare address: it calls endpoints, watches the request, the
 * status and the answer, then leaves for the client. The middle part points the panel at a second
 * server to see which path and token it sends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve } from '../support.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

test('the bare address leads to the client and lets a developer try the endpoints', async (t) => {
  const client = await startClient(t, { SIM_ENABLED: '1' });
  const page = await openPage(t, client.page(''));
  const [timing, answer] = [page.locator('#timing'), page.locator('#answer')];
  const call = () => page.getByText('调用', { exact: true }).click();
  await page.getByText('连接检查').click();
  await answer.getByText('"status": "up"').waitFor();
  await page.getByText('正常', { exact: true }).waitFor();

  await page.getByText('iot.event.query').click();
  assert.equal(await page.locator('#asGet').isChecked(), true);
  const query = '/qx-hmi-service/v2/event/query?startTime=0&endTime=9999999999999&page=1&pageSize=5';
  // The wait is set up before the click, or a quick request could be missed.
  const asked = page.waitForRequest(client.gateway.url + query);
  await call();
  await asked;
  await timing.getByText(/^200 · \d+ ms$/).waitFor();
  await page.getByText('iot.engine.properties').click();
  assert.equal(await answer.innerText(), '（尚未调用）');
  await call();
  await answer.getByText('"deviceCode": "PUMP01"').waitFor();

  // Another origin and an authorization header make the browser send OPTIONS first, which needs a
  // good status. The real request gets a 502 that echoes its path and token.
  const other = await serve(t, (req, res) => {
    res.setHeader('access-control-allow-origin', '*');
    res.setHeader('access-control-allow-headers', 'authorization,content-type');
    res.statusCode = req.method === 'OPTIONS' ? 204 : 502;
    res.end(req.method === 'OPTIONS' ? '' : `${req.url} ${req.headers.authorization}`);
  });
  // The trailing slash must not double: the echoed path begins with a single one.
  await page.locator('#base').fill(`${other}/`);
  await page.locator('#token').fill('station');
  await page.locator('#params').fill('');
  await call();
  await timing.getByText(/^502 /).waitFor();
  assert.equal(await answer.innerText(), '/qx-hmi-service/v2/engine/properties AppToken station');
  await page.getByText('连接检查').click();
  await page.getByText('异常', { exact: true }).waitFor();

  await page.getByText('打开 Tarnello 客户端').click();
  await page.frameLocator('#frame').locator('#input').waitFor();
});
