/*
 * Works the settings page card by card against a running gateway: built-in abilities, scheduled
 * tasks, plugins, the plugin market and the service profiles. Each test starts its own client,
 * acts on the page and waits for the text that a card answers with; where text isn't proof enough,
 * it asks the gateway what was stored. Within a test the steps build on each other, as the counts
 * of switched plugins and the chosen profile show.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { replaceJson } from '#common';
import { createPublisher } from '../doubles/publisher.ts';
import { startUpstream } from '../doubles/upstream.ts';
import { until } from '../support.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

const says = (page: Page, id: string, text: string) => page.locator(id).getByText(text).waitFor();
/**
 * A field's value isn't text that a locator can wait for, so it is polled.
 */
const holds = (page: Page, id: string, value: string) =>
  until(`${id} holds ${value}`, async () => (await page.locator(id).inputValue()) === value);

test('a number that was mistyped is told apart from an empty one, and none is stored that can’t hold', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('settings.html'));
  // The value left behind tells the cases apart: an unreadable '-' ends at 60, an empty depth
  // becomes the minimum 1, 9 is cut to the maximum 5, and 2.6 is rounded to 3. An empty message
  // means there is no text to wait for.
  const cases: [field: string, typed: string, left: string, message: string][] = [
    ['#biTimeout', '-', '60', '单条命令超时要填数字'],
    ['#biDepth', '', '1', '最大层级需在 1–5 之间，已改成 1'],
    ['#biDepth', '9', '5', '最大层级需在 1–5 之间，已改成 5'],
    ['#biActive', '2.6', '3', ''],
  ];
  for (const [field, typed, left, message] of cases) {
    await page.locator(field).fill('');
    // Typed key by key, because fill refuses a text such as '-' in a number input.
    await page.locator(field).pressSequentially(typed);
    await page.locator(field).blur();
    if (message) await says(page, '#builtinMsg', message);
    await holds(page, field, left);
  }
  await page.locator('#biGoalRounds').fill('3'); // saved straight from the field
  await page.locator('#builtinSave').click();
  await says(page, '#builtinMsg', '已保存，下一轮对话生效。注意：');
  const { config } = (await client.gateway.get('/builtin-plugins')).body.data;
  assert.deepEqual(
    [config.subagent, config.terminal.timeoutSec, config.goal.maxRounds],
    [{ enabled: true, maxDepth: 5, maxActive: 3 }, 60, 3],
  );
});

test('a scheduled task is corrected, changed, run and removed on its card', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('settings.html'));
  const row = page.locator('.tasks li');
  await page.getByText('还没有定时任务。').waitFor();
  await page.locator('#schedSave').click();
  await says(page, '#schedFormMsg', '先起个名字');
  await page.locator('#schedName').fill('巡检');
  await page.locator('#schedPrompt').fill('看看水泵');
  // Four fields where a cron expression has five: the save is refused and the hint shows whole
  // ones. A phrase in words, as used next, is accepted too.
  await page.locator('#schedExpr').fill('0 9 * *');
  await page.locator('#schedSave').click();
  await says(page, '#schedFormMsg', '先修好"什么时候"这一行');
  await says(page, '#schedExprMsg', '例如：0 9 * * *（每天 9:00）；*/30 * * * *（每 30 分钟）');
  await page.locator('#schedExpr').fill('每 30 分钟');
  await page.locator('#schedSave').click();
  await row.getByText('还没跑过').waitFor();
  assert.equal(await page.locator('#schedName').inputValue(), '');

  // The save above emptied the form, so this is a new draft. Running a task changes its row and
  // must leave the draft alone.
  await page.locator('#schedName').fill('下一个');
  await row.getByText('立即跑').click();
  await row.getByText('上次：已排队').waitFor();
  await says(page, '#schedFormMsg', '已排队：回到对话页会立刻跑一轮');
  assert.equal(await page.locator('#schedName').inputValue(), '下一个', 'what is being typed stays');
  await row.getByText('停用').click();
  await row.getByText('已停用').waitFor();
  await row.getByText('编辑').click();
  await page.getByText('编辑定时任务').waitFor();
  assert.equal(await page.locator('#schedExpr').inputValue(), '每 30 分钟');
  await page.locator('#schedExpr').fill('工作日 18:00');
  await page.locator('#schedSave').click();
  await row.getByText('工作日 18:00').waitFor();
  await says(page, '#schedFormMsg', '已保存。');
  // Deleted while its editor is open: the form has to return to creating, or a save would aim at a
  // task that is gone.
  await row.getByText('编辑').click();
  await row.getByText('删除').click();
  await page.getByText('新建定时任务').waitFor();
  await page.getByText('还没有定时任务。').waitFor();

  await page.locator('#biSchedule').click();
  await page.locator('#builtinSave').click();
  await page.getByText('定时任务已在「内置能力」里关闭。').waitFor();
});

test('plugins are switched one by one and all at once, and those that write to equipment only on a second yes', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('settings.html'));
  const writes = page.getByLabel('设备写操作');
  const enabled = async () => {
    const { items } = (await client.gateway.get('/plugins')).body.data;
    return items.filter((plugin: { enabled: boolean }) => plugin.enabled).length;
  };
  // Switching off takes effect at once, while switching on asks first. Escape counts as a no and
  // Enter as a yes.
  await writes.click();
  await says(page, '#plugMsg', '设备写操作 已停用，下一轮生效');
  await writes.click();
  await page.getByRole('dialog').getByText('发起设备写操作').waitFor();
  await page.keyboard.press('Escape');
  await until('the switch went back', async () => !(await writes.isChecked()));
  // Five plugins less the one that stayed off. After the yes there are five again, of which the
  // next button stops four and leaves one.
  assert.equal(await enabled(), 4);
  await writes.click();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Enter');
  await says(page, '#plugMsg', '设备写操作 已启用，下一轮生效');

  await page.locator('#plugDisableAll').click();
  await says(page, '#plugMsg', '已停用 4 个插件');
  assert.equal(await enabled(), 1, 'the reply modes stay');
  await page.locator('#plugDisableAll').click();
  await says(page, '#plugMsg', '没有需要变更的插件');
  // One of the four stopped plugins now fails to switch, so the card reports three started and
  // names the fourth; one failure doesn't hold up the others.
  await page.route('**/plugins/ask-user', (route) => route.fulfill({ status: 500, body: '{"message":"x"}' }));
  await page.locator('#plugEnableAll').click();
  await says(page, '#plugMsg', '已启用 3 个插件；「交互面板」切换失败');
});

test('plugins are installed from the market, and whoever may not is told how to get the right', async (t) => {
  const publisher = createPublisher();
  const server = await startUpstream(t);
  const offer = (version: string) => publisher.offer(server, 'pumps', version);
  publisher.publish(server, [offer('1.0')]);
  const client = await startClient(t, {
    PLUGIN_MARKET_BASE: server.url,
    PLUGIN_MARKET_HOSTS: '127.0.0.1',
    PLUGIN_TRUST_PUB: publisher.trustKey,
  });
  // Writes the session file directly in place of a log-in. The role stays user in both calls, so
  // the right to install comes from services.market. The refresh pressed after the second call
  // makes the card show the new right.
  const signIn = (services: object) =>
    replaceJson(path.join(client.gateway.userData, 'state', 'market-session.json'), {
      user: { name: 'li', role: 'user', services },
      token: 'x',
      at: Date.now(),
    });
  signIn({});
  const page = await openPage(t, client.page('settings.html'));
  const dialog = page.getByRole('dialog');
  const press = async (name: string, action: string) => {
    await page.locator('#pluginMarket').getByRole('button', { name }).click();
    await dialog.getByRole('button', { name: action }).click();
  };
  await says(page, '#plugMarketHint', '当前：li（普通使用者，不能安装/卸载） · 目录更新于 2027-03-01');
  await press('安装 1.0', '安装');
  await dialog.getByText('错误码：admin_required').waitFor();
  await dialog.getByText('知道了').click();

  signIn({ market: 'admin' });
  await page.locator('#plugMarketRefresh').click();
  await says(page, '#plugMarketHint', '当前：li（管理员）');
  await press('安装 1.0', '安装');
  await page.getByLabel('插件 pumps').waitFor();
  await page.locator('#pluginMarket').getByText('已是最新').waitFor();

  publisher.publish(server, [offer('1.0'), offer('1.1')]);
  await page.locator('#plugMarketRefresh').click();
  await press('更新到 1.1', '更新');
  await page.locator('#pluginMarket').getByText('已安装 1.1 · 来源 market').waitFor();

  // An installed plugin can still be removed once the catalogue no longer offers it. With it gone
  // from both, the card has nothing to list.
  publisher.publish(server, []);
  await page.locator('#plugMarketRefresh').click();
  await press('卸载', '卸载');
  await says(page, '#pluginMarket', '目录里暂时没有可安装的插件。');
  assert.equal(await page.getByLabel('插件 pumps').count(), 0);
});

test('each project keeps its own services and its own key', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('settings.html#svc'));
  const value = (id: string) => page.locator(id).inputValue();
  await page.locator('#svcCard.pointed-out').waitFor();
  await says(page, '#svcMsg', '未配置数据资产服务');
  await page.locator('#svcEnv').fill('site-a');
  await page.locator('#svcCenter').fill('ftp://x');
  await page.locator('#svcSave').click();
  await says(page, '#svcMsg', '保存失败：center.base 必须是 http(s) 地址');
  // The trailing slash is gone when the value is read back from the profiles below.
  await page.locator('#svcCenter').fill('http://127.0.0.1:1/');
  await page.locator('#svcSystemKey').fill('k_1a2b3c4d5e6f7890');
  await page.locator('#svcSave').click();
  await says(page, '#svcMsg', '已保存');

  const create = async (name?: string) => {
    await page.locator('#svcNew').click();
    const field = page.getByRole('dialog').getByRole('textbox');
    const suggested = await field.inputValue();
    if (name) await field.fill(name);
    await page.getByRole('dialog').getByRole('button', { name: '创建' }).click();
    return suggested;
  };
  // The proposed name is made from the environment field, with the space turned into a hyphen. It
  // meets a profile that already exists, so the dialog stays open until Escape.
  await page.locator('#svcEnv').fill('dev-cloud gz');
  assert.equal(await create(), 'dev-cloud-gz');
  await page.getByText('已有档案 dev-cloud-gz，换一个名字').waitFor();
  await page.keyboard.press('Escape');
  await create('site-b');
  await says(page, '#svcProfMsg', '已创建并切换到 site-b（再填 KEY 保存）');
  await holds(page, '#svcProfile', 'site-b');
  // A new profile takes over the center address but not the key, which belongs to one project.
  assert.deepEqual([await value('#svcCenter'), await value('#svcSystemKey')], ['http://127.0.0.1:1', '']);

  // These edits are not saved. Choosing the other profile must replace all the fields, or a key
  // typed for site-b could be saved into the profile of site-a.
  await page.locator('#svcCenter').fill('');
  await page.locator('#svcDataKey').fill('qzkey_site-b_demo_0123');
  await page.locator('#svcProfile').selectOption('dev-cloud-gz');
  assert.deepEqual(
    [await value('#svcEnv'), await value('#svcCenter'), await value('#svcSystemKey'), await value('#svcDataKey')],
    ['site-a', 'http://127.0.0.1:1', 'k_1a2b3c4d5e6f7890', ''],
    'a save now would write what the chosen profile holds',
  );
  // Choosing a profile in the list fills the fields; this button makes it the active one, which
  // the gateway then confirms.
  await page.locator('#svcSwitch').click();
  await says(page, '#svcProfMsg', '已切换到 dev-cloud-gz');
  assert.equal((await client.gateway.get('/services')).body.data.environmentId, 'site-a');
  await page.locator('#svcProfile').selectOption('site-b');
  await page.locator('#svcDel').click();
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await says(page, '#svcProfMsg', '已删除 site-b');
  await page.locator('#svcTest').click();
  await says(page, '#svcMsg', '连接失败：');
});
