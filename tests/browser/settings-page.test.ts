/*
 * Checks the settings page as a whole: that what the cards set survives a restart of the gateway,
 * that damaged files and a gateway that is away are reported on the cards, and that the page works
 * inside the client's frame. The first two tests restart or kill the gateway under an open page,
 * then reload and read the cards again. The exact messages matter, since they tell a damaged file,
 * an error answer and no answer apart.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { startUpstream } from '../doubles/upstream.ts';
import { freePort, tempDir, until } from '../support.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

const KEY = 'qzkey_site-a_demo_0123';

const says = (page: Page, id: string, text: string) => page.locator(id).getByText(text).waitFor();

test('what each card sets holds after a restart of the gateway', async (t) => {
  // The two answers feed the messages below: appId demo confirms the key on saving, and health
  // supplies 'data 1.0' and site-a for the connection test.
  const data = await startUpstream(t, {
    'GET /data/v1/grants/me': { body: { code: 0, data: { appId: 'demo' } } },
    'GET /data/v1/health': {
      body: { code: 0, data: { status: 'up', service: 'data', version: '1.0', environmentId: 'site-a' } },
    },
  });
  const client = await startClient(t, { MOCK_PORT: String(await freePort()) });
  const folder = tempDir(t);
  // The name contains characters with a meaning in HTML and has to appear in the list as it is.
  fs.writeFileSync(path.join(folder, '水泵 &lt;1&gt;.md'), '');
  const page = await openPage(t, client.page('settings.html'));
  // The spaces around the path are trimmed, as the comparison with the bare folder after the
  // restart shows.
  await page.locator('#wsPath').fill(` ${folder} `);
  await page.locator('#wsSave').click();
  await says(page, '#wsMsg', '已保存');
  await page.getByText('📄 水泵 &lt;1&gt;.md').waitFor();

  await page.locator('#biSubagent').click();
  await page.locator('#biActive:disabled').waitFor();
  await page.locator('#biTimeout').fill('90');
  await page.locator('#builtinSave').click();
  await says(page, '#builtinMsg', '已保存，下一轮对话生效');

  await page.locator('#schedName').fill('巡检');
  await page.locator('#schedPrompt').fill('看看水泵');
  await page.locator('#schedPreset').selectOption('每天 9:00');
  await says(page, '#schedExprMsg', '认了：每天 09:00 · 下次 ');
  await page.locator('#schedSave').dblclick();
  await says(page, '#schedFormMsg', '已新建：回到对话页就会按计划执行。');

  await page.getByLabel('交互面板').click();
  await says(page, '#plugMsg', '交互面板 已停用，下一轮生效');

  await page.locator('#svcEnv').fill('site-a');
  await page.locator('#svcDataBase').fill(data.url);
  await page.locator('#svcDataKey').fill(KEY);
  await page.locator('#svcSave').click();
  await says(page, '#svcMsg', '已保存，KEY 校验通过（demo）');
  await page.locator('#svcTest').click();
  await says(page, '#svcMsg', '连接正常：data 1.0 · 工程 site-a');
  assert.equal(await page.locator('#svcDataKey').inputValue(), '');

  // No save button is pressed for these two; the change itself has to store them.
  await page.locator('#themeSel').selectOption('classic');
  await page.locator('#notifyDone').uncheck();

  // The reload drops what the page held in memory, so the values read below come from storage.
  await client.gateway.restart();
  await page.reload();
  await says(page, '#svcMsg', `已配置：${data.url} · KEY 已保存`);
  await page.locator('.tasks li').getByText('每天 09:00（Asia/Shanghai）').waitFor();
  assert.equal(await page.locator('.tasks li').count(), 1, 'a double click is one task');
  await page.getByText('📄 水泵 &lt;1&gt;.md').waitFor();
  assert.equal(await page.locator('#wsPath').inputValue(), folder);
  // isChecked and inputValue read once and don't wait for a particular value, so the cards are
  // waited for first.
  await page.locator('#biTimeout').waitFor();
  await page.getByText('未挂载：not_enabled').waitFor();
  assert.deepEqual(
    [
      await page.locator('#biSubagent').isChecked(),
      await page.locator('#biTimeout').inputValue(),
      await page.getByLabel('交互面板').isChecked(),
      await page.locator('#themeSel').inputValue(),
      await page.locator('#notifyDone').isChecked(),
    ],
    [false, '90', false, 'classic', false],
  );
});

test('damaged settings and a gateway that is away are told on each card', async (t) => {
  const client = await startClient(t, { MOCK_PORT: String(await freePort()) });
  const { install, userData } = client.gateway;
  const files = ['var/builtin-plugins.json', 'var/schedules.json', 'config/plugins.json', 'config/model.json'];
  // A lone brace is not valid JSON. Four of the files lie under the install folder and the fifth
  // under the user data, but the page names that one by its relative path too.
  for (const file of [...files.map((name) => path.join(install, name)), `${userData}/config/services.json`]) {
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, '{');
  }
  const page = await openPage(t, client.page('settings.html'));
  for (const name of [...files, 'config/services.json']) {
    await page.getByText(`设置文件 ${name} 已损坏，`).waitFor();
  }
  // Saving is also the way out of the damage: it succeeds in spite of the broken file, and the
  // notice goes away.
  await page.locator('#builtinSave').click();
  await says(page, '#builtinMsg', '已保存，下一轮对话生效');
  await page.locator('#builtinDamage').waitFor({ state: 'hidden' });

  const broken = { status: 500, json: { code: 4500, message: '磁盘已满' } };
  // An answer with an error shows the gateway's own message. It is given once, so that the later
  // click on reload meets the killed gateway and gets the other text.
  await page.route('**/chat/health', (route) => route.fulfill(broken), { times: 1 });
  await page.locator('#reload').click();
  await says(page, '#badge', '磁盘已满');
  await client.gateway.kill();
  const clicks: [button: string, line: string, text: string][] = [
    ['#builtinReset', '#builtinMsg', '本机网关不可达，稍后再试'],
    ['#wsSave', '#wsMsg', '保存失败：本机服务未响应'],
    ['#svcSave', '#svcMsg', '保存失败：本机服务未响应'],
    ['#svcSwitch', '#svcProfMsg', '切换失败：本机服务未响应'],
    ['#plugMarketRefresh', '#pluginMarket', '目录不可用：本机服务未响应。已安装的插件仍可正常启停。'],
    ['#reload', '#badge', '本机服务未响应'],
  ];
  for (const [button, line, text] of clicks) {
    await page.locator(button).click();
    await says(page, line, text);
  }
  assert.ok(await page.locator('#biTerminal').isChecked(), 'a reset that failed changes nothing');
  await page.locator('#builtinSave').click();
  await page.getByText('内置能力暂时读不到').waitFor();
  await says(page, '#builtinMsg', '本机网关不可达，稍后再试');
  await page.getByLabel('交互面板').click();
  await says(page, '#plugMsg', '操作失败：本机服务未响应');
  await page.getByLabel('交互面板').and(page.locator(':checked')).waitFor(); // the switch goes back

  await page.reload();
  await page.getByText('读不到本机网关。定时任务只在桌面客户端里可用。').waitFor();
  await page.getByText('暂时读不到（本地运行时未启动）').waitFor();
  await client.gateway.restart();
  await page.locator('#builtinRetry').click();
  await page.locator('#biDepth').waitFor();
  await page.locator('#reload').click();
  await says(page, '#badge', '已连接 · ');
});

test('in the frame, the page leads to the display page and clears the list of sessions', async (t) => {
  const client = await startClient(t);
  // Sent through the gateway before the page opens, so the list has one session to clear.
  await client.gateway.send('POST', '/chat/stream', { message: '水位多少' });
  const page = await openPage(t, client.page('shell.html?view=settings'));
  // The settings run inside the frame and the session list outside it, so clearing in one must
  // reach the other.
  const card = page.frameLocator('#frame');
  await page.locator('#sessionList').getByText('水位多少').waitFor();
  await card.locator('#sessClear').click();
  await card.getByRole('dialog').getByText('清空本机所有对话记录？').waitFor();
  await card.getByRole('dialog').getByRole('button', { name: '清空' }).click();
  await card.getByText('已清空 1 条会话').waitFor();
  await page.getByText('还没有会话').waitFor();
  assert.equal((await client.gateway.get('/sessions')).body.data.sessions.length, 0);
  assert.ok(await card.locator('.back').isHidden());
  await card.locator('#openDisplay').click();
  // Index 0 is the main frame and 1 its first child. The address is read anew on each poll, as the
  // frame may still be on its way to the new page.
  await until('the display page is shown', () => page.frames()[1]?.url().includes('display.html'));
});
