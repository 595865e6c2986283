/*
 * Follows apps through the client's pages: made from a template, adopted under an app ID, given
 * data rights, submitted, reviewed, upgraded, rolled back and deleted. The larger tests run a real
 * market with its data and environment services, and clients whose gateways talk to them; the last
 * two do with a plain client. Steps that belong to somebody else, such as the agent or an
 * administrator, go straight to the gateway or the market, and the page then has to catch up by a
 * refresh. What the page says is checked in places against files in the workspace and the market's
 * answers.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { generateKeyPair } from '#artifact';
import { setServices } from '../../services/market/src/users.ts';
import { PUMPS } from '../market/data.ts';
import { API, admin, PASSWORD } from '../market/market.ts';
import { developer, signIn } from '../market/people.ts';
import { startReviews } from '../market/reviews.ts';
import { setEnv, tempDir } from '../support.ts';
import { openPage } from './browser.ts';
import { startClient, startPlainClient, type TestClient } from './client.ts';

/**
 * Exact, because some names here begin with another: 回滚 would also match 回滚上一版, and 刷新 would match
 * 刷新状态.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

/** The real market, data and environment service, and clients of them whose user publishes apps. */
async function startPublishing(t: TestContext) {
  const folder = tempDir(t);
  const { publicPem, privatePem } = generateKeyPair();
  // The market gets the private key to sign with, the clients the public one to check against, so
  // the two must come from the same pair. The cast tells the compiler that there are exactly two
  // paths.
  const [trust, key] = ['trust.pem', 'key.pem'].map((name) => path.join(folder, name)) as [string, string];
  fs.writeFileSync(trust, publicPem);
  fs.writeFileSync(key, privatePem);
  const reviews = await startReviews(t, { MARKET_SIGN_KEY: key, MARKET_TRUST_PUB: trust });
  const { market, environments } = reviews;
  const settings = { MARKET_BASE: market.url, ENV_BASE: environments.url, APP_UPDATE_TRUST_PUB: trust };
  setEnv(t, settings); // the page server runs in this process
  return {
    ...reviews,
    /** With a developer of this address signed in, or with nobody. */
    async client(email?: string): Promise<TestClient> {
      // The client has to run first, since signing in works on its gateway.
      const client = await startClient(t, settings);
      if (email) signIn(client.gateway, (await developer(market, email)).token);
      return client;
    },
  };
}

// One app is carried all the way, so each step needs the one before: the data key is asked for
// after the adoption, the version is submitted with the key in its app.json, and the second client
// can upgrade once the review has approved it.
test('an app goes from a template through its review to another client, and back', async (t) => {
  const { market, client } = await startPublishing(t);
  const { gateway, page: address } = await client('dev@example.com');
  const page = await openPage(t, address('apps.html'));
  await says(page, '开发者 · 已同步');
  await says(page, '0 个应用');
  await page.getByLabel('新应用目录名').fill('hall');
  await button(page, '＋ 站点总览').click();
  await says(page, '1 个应用');
  await button(page, '重命名').click();
  await page.getByPlaceholder('应用显示名').fill('东站厅');
  await button(page, '保存').click();
  await page.getByRole('heading', { name: '东站厅' }).waitFor();
  // The template's app gets a scope to ask for; the page later counts two declared and two
  // granted.
  await gateway.send('POST', '/apps/hall/manifest', { requestedScopes: [PUMPS] }); // as the agent does

  await page.goto(address('chat.html'));
  await page.getByRole('tab', { name: '应用' }).click();
  await button(page, '纳管到我的应用').click();
  await page.getByLabel('应用 ID').fill('east-hall');
  await button(page, '确认纳管').click();
  await page.getByRole('link', { name: '去我的应用' }).click();
  const card = page.getByRole('article', { name: '东站厅' });
  await card.getByText('缺数据 KEY').waitFor();

  await card.getByRole('button', { name: '配置' }).click();
  await says(page, '未取得（声明 2 项）');
  await button(page, '申请数据授权').click();
  await button(page, '提交申请').click();
  await says(page, /^申请已提交：req_/);
  const { body } = await market.get(`${API}/app-key-requests`, admin);
  // This is the one request made in this market, so the first in the list is the right one.
  await market.send('POST', `${API}/app-key-requests/${body.requests[0].id}/approve`, {}, admin);
  await button(page, '刷新状态').click();
  await says(page, '已批准，keyId 已出现。');
  await says(page, '已写入 app.json，重新打包发布后生效。');
  await says(page, '已授权 2');
  // The id is read from the file, which proves that the approval was written into the app and not
  // just shown.
  const { dataKeyId } = JSON.parse(fs.readFileSync(path.join(gateway.workspace, 'apps/hall/app.json'), 'utf8'));
  assert.match(dataKeyId, /^k_/);
  await page.getByRole('dialog').getByText(dataKeyId).first().waitFor();
  // The id of the key may be seen, but nothing that starts like the key itself may be anywhere in
  // the page.
  assert.doesNotMatch(await page.content(), /qzkey_/);
  await page.keyboard.press('Escape');

  await button(page, '提交发布申请').click();
  // Two characters, where at least four are needed; the five below pass and bring up the next
  // refusal, the unticked confirmations.
  await page.getByLabel('更新说明').fill('第一');
  await button(page, '提交送审').click();
  await says(page, '更新说明至少 4 个字，写清楚这版改了什么。');
  await page.getByLabel('更新说明').fill('第一个版本');
  await button(page, '提交送审').click();
  await says(page, '请先勾选两条自检确认（无明文凭据、无外网依赖）。');
  for (const tick of await page.getByLabel('已确认').all()) await tick.check();
  // The wait begins before the click, so a message that is gone soon can't be missed.
  const sent = says(page, '已送审：east-hall@0.0.1'); // it closes with its dialog
  await button(page, '提交送审').click();
  await sent;
  await card.getByRole('button', { name: '送审中' }).waitFor();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  const review = { appId: 'east-hall', version: '0.0.1', decision: 'approve', comment: '可以' };
  const approved = await market.send('POST', `${API}/review`, review, admin);
  // The body goes into the failure message, as a refused review would otherwise leave just a
  // status.
  assert.equal(approved.status, 200, JSON.stringify(approved.body));
  await button(page, '刷新').click();
  await card.getByRole('button', { name: '已上架' }).waitFor();
  assert.equal(await card.getByRole('button', { name: '删除' }).count(), 0);
  await card.getByRole('button', { name: '详情' }).click();
  await page.getByRole('tab', { name: '版本' }).click();
  await page.getByRole('row', { name: /v0\.0\.1 .*已上架.*通过/ }).waitFor();

  const other = await client('other@example.com');
  const copy = path.join(other.gateway.workspace, 'apps/hall');
  // The other client holds an old copy, written by hand and not adopted. Its app ID ties it to the
  // one in the market, and 0.0.0 being below 0.0.1 makes the upgrade available.
  fs.mkdirSync(copy, { recursive: true });
  fs.writeFileSync(
    path.join(copy, 'app.json'),
    JSON.stringify({ appId: 'east-hall', name: '旧站厅', version: '0.0.0' }),
  );
  fs.writeFileSync(path.join(copy, 'index.html'), '<h1>旧</h1>');
  const second = await openPage(t, other.page('apps.html'));
  await second.getByText('会话草稿（未纳管）').click();
  const upgrade = button(second, '可升级到 0.0.1 · 点击升级');
  const [artifact] = fs.globSync(path.join(market.dataRoot, '**/0.0.1.vapp'));
  // With the artifact moved away the download fails although the market still lists the version.
  // Moved back, the same button must work, so the failure may not have used up the offer.
  fs.renameSync(artifact!, `${artifact}.away`);
  await upgrade.click();
  await says(second, '升级失败：下载失败（可能已下架或未发布）');
  await second.keyboard.press('Escape');
  fs.renameSync(`${artifact}.away`, artifact!);
  await upgrade.click();
  await says(second, '已升级到 0.0.1（旧版已备份，可回滚）');
  await second.keyboard.press('Escape');
  await second.getByRole('article', { name: '东站厅' }).click();
  // The card is found by its new name first; counting before that would look at the old list.
  assert.equal(await second.getByText('点击升级').count(), 0);
  await second.frameLocator('iframe').getByRole('heading', { name: '站点总览' }).waitFor();
  await button(second, '回滚上一版').click();
  await button(second, '回滚').click();
  await says(second, '已回滚到 0.0.0');
  await second.keyboard.press('Escape');
  await second.frameLocator('iframe').getByRole('heading', { name: '旧' }).waitFor();
  // Rolling back restores the name and the content of the old copy, and with its version the offer
  // to upgrade.
  await second.getByRole('article', { name: '旧站厅' }).getByText('点击升级').waitFor();
});

test('whatever holds an app up is said where it is, and nothing is lost over it', async (t) => {
  const { market, environments, client } = await startPublishing(t);
  await environments.create({ name: '泵房联调', appId: 'pump-card', envType: 'test' });
  const { gateway, page: address } = await client('dev@example.com');
  // The app is made, adopted, submitted and rejected without the page, which then has to show a
  // state it had no part in.
  await gateway.send('POST', '/apps/from-template', { template: 'arkts-pump-card', name: 'card' });
  await gateway.send('POST', '/apps/card/adopt', { version: '0.0.1', appId: 'pump-card', name: '水泵卡片' });
  await gateway.send('POST', '/apps/card/submit', { note: '第一个版本' });
  // Long enough, at 66 characters, for the card to cut it short; the whole of it stays in the
  // title and in the table of details.
  const comment = `请补充说明。${'细'.repeat(60)}`;
  const review = { appId: 'pump-card', version: '0.0.1', decision: 'reject', comment };
  await market.send('POST', `${API}/review`, review, admin);

  const folder = path.join(gateway.workspace, 'apps/card');
  // The empty name stands for the folder itself, whose time has to be set back along with
  // everything inside it. One newer file might keep the app from counting as old and hidden.
  for (const file of ['', ...(fs.readdirSync(folder, { recursive: true }) as string[])]) {
    fs.utimesSync(path.join(folder, file), 0, 0); // from before this start of the client
  }

  const page = await openPage(t, address('apps.html'));
  await says(page, '已隐藏 1 个应用');
  await button(page, '显示').click();
  const card = page.getByRole('article');
  await card
    .getByTitle(comment)
    .getByText(/^审核退回：请补充说明。细+…$/)
    .waitFor();
  await card.getByRole('link', { name: '回右栏纳管新版本' }).waitFor();
  await card.click();
  await says(page, 'ArkTS 源码（鸿蒙工程里编译；这里先看代码）');
  await page.locator('pre', { hasText: '@Entry' }).waitFor();

  // Everything by keyboard: the drawer takes the focus, Escape closes what lies innermost, and the focus comes back.
  const detail = card.getByRole('button', { name: '详情' });
  await detail.press('Enter');
  await page.getByRole('tab', { name: '概览' }).press('ArrowRight');
  await page.getByRole('cell', { name: comment }).waitFor();
  await page.getByRole('tab', { name: '版本' }).press('ArrowRight');
  await button(page, '申请数据授权').press('Enter');
  await button(page, '提交申请').press('Enter');
  await says(page, '用途至少 10 个字，写清在哪个场景用哪些数据。');
  await page.getByLabel('用途').fill('在值班大屏上查看泵站状态');
  // Closes the request but not the drawer beneath it, and the purpose typed so far must be there
  // when the request is opened again.
  await page.keyboard.press('Escape');
  await button(page, '申请数据授权').press('Enter');
  assert.equal(await page.getByLabel('用途').inputValue(), '在值班大屏上查看泵站状态');
  await button(page, '提交申请').press('Enter');
  await says(page, '申请已提交，等待审批');
  await page.getByRole('tab', { name: '数据授权' }).click();
  await says(page, '审批通过后，这里会显示已授权范围与 keyId。');
  await page.getByRole('tab', { name: '环境' }).click();
  await page.getByRole('row', { name: /泵房联调 test 测试 已停止/ }).waitFor();
  await page.keyboard.press('Escape');
  // The drawer is closed by now, so the focus has to be back on the very button that opened it.
  assert.equal(await detail.evaluate((element) => element === element.ownerDocument.activeElement), true);

  // A new version number ends the rejected state, so the app can be submitted again.
  await gateway.send('POST', '/apps/card/adopt', { version: '0.0.2' });
  // The handler does nothing with the request, which therefore stays open without an answer.
  await page.route('**/apps/updates', () => {}); // the list doesn't wait for a market that is slow
  await button(page, '刷新').click();
  await card.getByRole('button', { name: '提交发布申请' }).waitFor();

  await market.kill();
  await button(page, '刷新').click();
  await card.getByRole('link', { name: '继续开发…' }).waitFor(); // nobody knows more of it now, so it stays as it is
  await card.getByRole('button', { name: '删除' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('不可恢复').first().waitFor();
  await dialog.getByRole('button', { name: '删除' }).click();
  // Waits for an alert that has some text, as an empty one may be standing ready in the dialog.
  await dialog.getByRole('alert').filter({ hasText: /\S/ }).waitFor();
  assert.ok(fs.existsSync(folder));
  await market.restart();
  // The dialog stayed open over the failure, so the deletion is tried again from where it stopped.
  await dialog.getByRole('button', { name: '删除' }).click();
  await says(page, '还没有已纳管的应用');
  assert.equal(await page.locator('.app-preview').count(), 0);
  // The version is gone from the market as well as from the client.
  assert.deepEqual((await market.get(`${API}/versions?appId=pump-card`)).body.versions, []);

  await gateway.send('POST', '/apps/from-template', { template: 'station-overview', name: 'draft' });
  await button(page, '刷新').click();
  await page.getByText('会话草稿（未纳管）').click();
  await button(page, '预览').click();
  await card.getByRole('button', { name: '删除' }).click();
  await gateway.send('DELETE', '/apps/draft'); // as another window does
  // The app is already gone when the page asks for its deletion. That must end like a deletion of
  // its own, with the card and the preview removed.
  await dialog.getByRole('button', { name: '删除' }).click();
  await card.waitFor({ state: 'detached' });
  assert.equal(await page.locator('.app-preview').count(), 0);

  await gateway.kill();
  await button(page, '刷新').click();
  await says(page, '网关不可达');
});

test('whoever submits an app signs in first, and is told which right is missing', async (t) => {
  const { market, client } = await startPublishing(t);
  const { gateway, page: address } = await client();
  await gateway.send('POST', '/apps/from-template', { template: 'pump-card', name: 'pump' });
  await gateway.send('POST', '/apps/pump/adopt', { version: '0.0.1', appId: 'pump', name: '水泵' });
  // An account without any service, so signing in works and publishing doesn't yet.
  const { user } = await market.person('li@example.com');

  const page = await openPage(t, address('shell.html?view=apps'));
  // The list lives in a frame of the shell while the sign-in form belongs to the page around it,
  // hence the two locators.
  const apps = page.frameLocator('#frame');
  const submit = apps.getByRole('button', { name: '提交发布申请' });
  await apps.getByText('账号：未登录').waitFor();
  await submit.click();
  await page.getByLabel('邮箱或账号').fill('li@example.com');
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await button(page, '登录').click();
  await apps.getByText('li@example.com · 发布未同步').waitFor();
  await submit.click();
  await apps.getByRole('heading', { name: '无法同步发布会话' }).waitFor();
  // More than one button may bear this name; the last one is taken.
  await apps.getByRole('button', { name: '关闭', exact: true }).last().click();

  // The right is granted in the market while the client is signed in, and the client learns of it
  // by syncing again, without a new sign-in.
  await setServices(market.dataRoot, user.id, { services: { market: 'developer' } });
  await apps.getByRole('button', { name: '重新同步' }).click();
  await apps.getByText('li@example.com · 开发者 · 已同步').waitFor();
  // Two quick clicks may open one dialog, not two. The count below waits for the form, so it
  // doesn't run before anything has opened.
  await submit.dblclick();
  await apps.getByLabel('更新说明').waitFor();
  assert.equal(await apps.getByRole('dialog').count(), 1);
});

test('apps of one template are told apart, and a card stands still while it is pressed', async (t) => {
  const { gateway, page: address } = await startPlainClient(t);
  const make = (name: string) => gateway.send('POST', '/apps/from-template', { template: 'cs-station-panel', name });
  await make('east');
  await make('west');
  const page = await openPage(t, address('apps.html'));
  await page.getByText('会话草稿（未纳管）').click();
  await page.getByLabel('显示模板示例').check();
  const east = page.getByRole('article', { name: /（east）$/ });
  // The s flag lets the dot run across line breaks, since the number of abilities stands some
  // lines below the name.
  assert.match(await east.innerText(), /^CS 泵站值守台 east\n.*3 个能力/s);

  await east.getByRole('button', { name: '详情' }).hover();
  // The button is held down while a new list arrives. A browser gives a click just where press and
  // release meet, so a card that was moved or replaced in between would lose it.
  await page.mouse.down();
  await make('north'); // comes before the others
  const read = page.waitForResponse((reply) => reply.url().endsWith('/apps'));
  // Clicked by script, because the mouse is busy holding the other button down.
  await page.evaluate(`document.getElementById('reload').click()`);
  await read;
  // The reply alone doesn't mean that the page has used it; two frames give it time to draw.
  await page.evaluate('new Promise((next) => requestAnimationFrame(() => requestAnimationFrame(next)))');
  await page.mouse.up();
  await page.getByRole('dialog', { name: '应用详情' }).waitFor();
  await page.keyboard.press('Escape');
  // The new list was held back, not dropped: the third app appears after the press is over.
  await page.getByRole('article', { name: /（north）$/ }).waitFor();
});

test('the templates come later when the gateway was away at first', async (t) => {
  const { page: address } = await startPlainClient(t);
  const page = await openPage(t, 'about:blank');
  // The clock has to be replaced before the app's page loads, so that the timers it sets are the
  // ones moved on below.
  await page.clock.install();
  await page.route('**/apps/templates', (route) => route.abort(), { times: 1 });
  // Listening starts before the visit, or the failed request could be over before anybody waits
  // for it.
  const missed = page.waitForEvent('requestfailed');
  await page.goto(address('apps.html'));
  await missed;
  // Twenty seconds pass at once and make the next attempt due; the route failed one request, so
  // this one gets through.
  await page.clock.fastForward(20_000);
  await button(page, '＋ 水泵监控卡片').waitFor();
});
