/*
 * Checks the dock beside the chat: the apps an agent delivers, the data tab and the session's
 * files. `openDock` opens the page and returns locators by role and name, while the tests change
 * apps and files behind the page through the gateway or on the disk. The dock has to notice such
 * changes without losing what the user has selected or typed. Where something is deleted or
 * cleaned up, the gateway or the disk shows what is really left.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { until } from '../support.ts';
import { openPage } from './browser.ts';
import { say, status } from './chat-page.ts';
import { startClient, type TestClient } from './client.ts';

/**
 * Creates an app without the agent, so that a test can have one before the page opens or add one
 * while it is open.
 */
const makeApp = ({ gateway }: TestClient, name: string) =>
  gateway.send('POST', '/apps/from-template', { template: 'pump-card', name });

async function openDock(t: TestContext, client: TestClient) {
  const page = await openPage(t, client.page('chat.html?new=1'));
  const dock = page.locator('#side');
  const tab = (name: string) => dock.getByRole('tab', { name });
  // `exact` keeps a short name such as v1 from matching a button whose name merely contains it.
  // Locators are resolved when used, so they can be made before their elements exist.
  const button = (name: string) => dock.getByRole('button', { name, exact: true });
  return { page, dock, tab, button, dialog: page.getByRole('dialog') };
}

test('an app that the agent has built is shown, looked back at, adopted, renamed and deleted', async (t) => {
  const client = await startClient(t);
  await makeApp(client, 'old-app');
  const { page, dock, tab, button, dialog } = await openDock(t, client);
  await tab('应用').getByText('未纳管').waitFor();
  await makeApp(client, 'pump');
  const deliver = (summary: string) => ({ tool: 'app_deliver', input: { name: 'pump', summary } });
  await say(page, '做个水泵页', deliver('第一版'), '好了');
  await dock.getByRole('tabpanel', { name: '应用' }).waitFor(); // shown by itself, now that there is new work
  await dock.getByLabel('选择应用').selectOption('pump');
  const file = path.join(client.gateway.workspace, 'apps/pump/index.html');
  // Edited between the two deliveries, so that only revision 2 has the heading. Its presence or
  // absence tells which revision the preview shows.
  fs.writeFileSync(file, fs.readFileSync(file, 'utf8').replace('<body>', '<body><h1>第二版</h1>'));
  await say(page, '再改', deliver('第二版'), '好了');
  const preview = page.frameLocator('iframe[title=应用预览]');
  await preview.getByText('第二版').waitFor();
  assert.equal(await preview.locator('body').evaluate('document.referrer'), '', 'the app learns who shows it');

  await button('v1').click();
  await dock.getByText('正在查看历史修订 v1（只读）。最新是 v2。').waitFor();
  // Revision 1 has no such heading, so its disappearance proves that the preview has switched.
  await preview.getByText('第二版').waitFor({ state: 'detached' });
  await button('纳管到我的应用').click();
  // Adopting takes the latest revision even while an older one is shown, and the form has to say
  // so.
  await dock.getByText('将纳管最新修订 v2（当前正在看历史 v1）').waitFor();
  await button('回到最新').click();
  await dock.getByText('将纳管修订 v2').waitFor();
  await dock.getByLabel('版本号').fill('1.0');
  await button('确认纳管').click();
  await dock.getByText('版本号要写成 X.Y.Z，例如 0.0.1').waitFor();
  await dock.getByLabel('版本号').fill('1.2.9');
  await button('确认纳管').click();
  await dock.getByRole('link', { name: '已纳管 v1.2.9 · 去我的应用' }).waitFor();
  await tab('应用').getByText('已纳管 v1.2.9').waitFor();
  assert.equal(await button('应用操作').count(), 0, 'an adopted app is no draft');

  // The other app is a draft: a dialog acts on it, whatever is shown meanwhile.
  await dock.getByLabel('选择应用').selectOption('old-app');
  await button('纳管到我的应用').click();
  // This id already belongs to the adopted app, so the form puts in a proposal of its own, which
  // must differ from it.
  await dock.getByLabel('应用 ID').fill('pump');
  await button('确认纳管').click();
  await dock.getByText(/^应用 ID「pump」已被占用，已填入建议值「.+」，确认后重试$/).waitFor();
  assert.notEqual(await dock.getByLabel('应用 ID').inputValue(), 'pump');
  await button('取消').click();
  await button('应用操作').click();
  await page.getByRole('menuitem', { name: '重命名' }).click();
  // One character over the limit of 40. The dialog stays open, so the name can be replaced and
  // sent again.
  await dialog.getByRole('textbox').fill('字'.repeat(41));
  await page.keyboard.press('Enter');
  await dialog.getByText('应用名不能超过 40 个字。').waitFor();
  await dialog.getByRole('textbox').fill('东站水泵');
  await page.keyboard.press('Enter');
  await dock.getByRole('heading', { name: '东站水泵' }).waitFor();
  await button('应用操作').click();
  await page.getByRole('menuitem', { name: '删除' }).click();
  await dialog.getByText('只删本机草稿「东站水泵」').waitFor();
  await dialog.getByRole('button', { name: '删除' }).click();
  // With one app left there is nothing to choose between, so the selector goes away.
  await dock.getByLabel('选择应用').waitFor({ state: 'detached' });
  const left = await client.gateway.get('/apps');
  assert.deepEqual(
    left.body.data.apps.map(({ name }: { name: string }) => name),
    ['pump'],
  );
});

test('the dock keeps what the user chose and typed, and says when the gateway is away', async (t) => {
  const client = await startClient(t);
  await makeApp(client, 'one');
  const { page, dock, tab, button } = await openDock(t, client);
  await dock.getByText('还没有接入的子系统').waitFor(); // no data service is set up
  // Going to 应用 and back makes 数据 the user's own choice. New work must then not bring the other
  // tab forward, as it does in the test above where no tab was clicked.
  await tab('应用').click();
  await tab('数据').click();
  await makeApp(client, 'two');
  await client.gateway.send('POST', '/apps/two/revisions', { summary: '新' });
  // The selector comes with the second app, so it shows that the dock has noticed the change. It
  // sits in a tab that is not open, so it is awaited as attached, not as visible.
  await dock.locator('select').waitFor({ state: 'attached' });
  assert.equal(await tab('数据').getAttribute('aria-selected'), 'true');

  await tab('应用').click();
  await button('纳管到我的应用').click();
  await dock.getByLabel('分类').fill('水泵');
  const id = await dock.getByLabel('应用 ID').inputValue();
  await client.gateway.kill();
  await dock.getByText('客户端网关不可达（检查本机 18080）').waitFor();
  await button('确认纳管').click();
  await dock.getByText('网关不可达，稍后再试').waitFor();
  // The failed attempt must leave the form as it was. The id was read before the gateway went
  // away.
  assert.deepEqual([await dock.getByLabel('分类').inputValue(), id], ['水泵', 'one']);
  await page.setViewportSize({ width: 1200, height: 800 });
  const box = await dock.locator('.preview').boundingBox();
  // The preview keeps the proportions 1280 to 820: a width of 320 calls for a height of 205, give
  // or take less than 6 pixels.
  assert.ok(box && Math.abs(box.height - (box.width * 820) / 1280) < 6, `the preview fits its column: ${box?.height}`);
});

test('the session’s files are listed, opened and forgotten, and none is deleted', async (t) => {
  const client = await startClient(t);
  const { page, dock, tab, button, dialog } = await openDock(t, client);
  await tab('本会话').click();
  await dock.getByText('还没有会话。先发一条提问，再回来看成果。').waitFor();
  await button('清理记录').click();
  await dock.getByText('还没有会话，没有可清理的成果记录。').waitFor();

  const place = (name: string) => path.join(client.gateway.workspace, name);
  const write = (name: string) => ({ tool: 'write', input: { file_path: place(name), content: `# ${name}\n` } });
  // Markup in the first file name has to appear as plain text in the list, which the later
  // comparison of names checks.
  await say(page, '写两份', [write('水泵<b>.md'), write('风机.md')], '好了');
  await status(page).getByText('已完成').waitFor();
  await tab('本会话').getByText('2 个').waitFor();
  await dock.getByRole('button', { name: '风机.md' }).click();
  await dialog.getByRole('heading', { name: '风机.md' }).first().waitFor();
  await page.keyboard.press('Escape');

  // Deleted behind the page's back, so one record out of two points to nothing. The clean-up drops
  // that one and keeps the other.
  fs.rmSync(place('风机.md'));
  await button('清理失效').click();
  await dialog.getByRole('button', { name: '确认清理' }).press('Enter');
  await dialog.getByText('已清理 1 条失效记录，保留 1 条可读记录（文件都没删）').waitFor();
  await dialog.getByText('关闭').press('Enter');
  await tab('本会话').getByText('1 个').waitFor();
  assert.deepEqual(await page.locator('.art-card .art-name').allInnerTexts(), ['水泵<b>.md']);

  await button('清理记录').click();
  // Holds the request until the test lets go and then aborts it, so the dialog can be checked both
  // while it is busy and after a failure.
  const held = Promise.withResolvers<void>();
  await page.route('**/artifacts', (route) => held.promise.then(() => route.abort()));
  await dialog.getByRole('button', { name: '确认清理' }).click();
  await dialog.getByText('正在清理…').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  assert.equal(await dialog.isVisible(), true, 'what is under way is not left');
  held.resolve();
  await dialog.getByText('网关不可达，清理失败（可以重试）').waitFor();
  // With the route gone, the same button repeats the clean-up, this time against the gateway.
  await page.unroute('**/artifacts');
  await dialog.getByRole('button', { name: '确认清理' }).click();
  await dialog.getByText('已清理 1 条成果记录（工作区文件都还在）').waitFor();
  await page.keyboard.press('Escape');
  await dock.getByText('本会话还没有成果。').waitFor();
  assert.equal(await page.locator('.art-card').count(), 0);
  assert.ok(fs.existsSync(place('水泵<b>.md')));
  await page.reload();
  // The cards are counted only after the history is back, since a page still loading would show
  // none anyway. The old write calls in that history must not bring the forgotten records back.
  await until('the history', async () => (await page.locator('.history-divider').count()) === 1);
  assert.equal(await page.locator('.art-card').count(), 0);
});
