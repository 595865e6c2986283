/*
 * Drives the environments page of the client and the back office in a browser, with both talking
 * to services that startStation brings up for each test. A test first puts accounts, published
 * versions and environments in place through those services, then works the pages by role, label
 * and visible text. Waiting for a text doubles as an assertion, because a text that never shows
 * ends in a timeout. Where the page's word is not enough, the result is read back from the
 * environment service or from the running app. Most tests sign in through the gateway before they
 * open the page; the last two begin signed out on purpose.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { TOKEN } from '../environments.ts';
import type { TestMarket } from '../market/market.ts';
import { developer, signIn, slowApp, type TestDeveloper } from '../market/people.ts';
import { type Production, startProduction } from '../market/production.ts';
import { setEnv, until } from '../support.ts';
import { openBackOffice } from './back-office.ts';
import { openPage } from './browser.ts';
import { startClient, type TestClient } from './client.ts';

/**
 * Exact matching matters here: by default Playwright takes a name as a substring, so '部署' would
 * also find '开始部署' and '再次部署'.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const dialog = (page: Page, name: string) => page.getByRole('dialog', { name, exact: true });
/**
 * A string matches as a substring, and `first` keeps a text that stands in several places from
 * failing as ambiguous.
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();
/**
 * A confirmation can open above another dialog, so the last one in the document is meant. The name
 * is matched loosely: '通过' would also hit '通过并创建', so pass a label that fits one button of that
 * dialog.
 */
const confirm = (page: Page, name: string) => page.getByRole('dialog').last().getByRole('button', { name }).click();

/**
 * `dev` is the account that the tests name as owner of versions and environments. Its token goes
 * to signIn, its cookie to requests sent straight to the market.
 */
interface Station extends Production {
  client: TestClient;
  dev: TestDeveloper;
}

/** The whole client before a real market and a real environment service, with a developer of `pump`. */
async function startStation(t: TestContext, options: { simulated?: boolean } = {}): Promise<Station> {
  // The services must be up first, since the client's settings are made from their addresses.
  const production = await startProduction(t, options);
  const { market, environments } = production;
  const settings = { MARKET_BASE: market.url, ENV_BASE: environments.url, ENV_TOKEN: TOKEN };
  setEnv(t, settings); // the page server runs in this process
  return { ...production, client: await startClient(t, settings), dev: await developer(market, 'dev@example.com') };
}

/** The back office, opened by somebody with that right to environments. */
async function openOffice(t: TestContext, market: TestMarket, env: 'admin' | 'viewer' = 'admin'): Promise<Page> {
  const { headers } = await market.person(`${env}@example.com`, { env });
  return openBackOffice(t, market, headers['x-davudov-token']!, 'requests');
}

test('an environment is asked for, approved, and runs one version after another', async (t) => {
  const { market, environments, publish, client, dev, answers } = await startStation(t);
  // The app's start can be held: `begun` waits until it is under way and `go` lets it finish.
  // Without that a quick deployment could pass through its progress states before the page is
  // looked at.
  const slow = await slowApp(t);
  await publish('1.0.0', slow.code, { ownerId: dev.id });
  // This version exits at once with an error, which is what makes its deployment fail and brings
  // about the rollback further down.
  await publish('1.1.0', 'process.exit(1);', { ownerId: dev.id });
  signIn(client.gateway, dev.token);
  const page = await openPage(t, client.page('env.html'));
  await says(page, '还没有算力环境');
  await page.getByRole('tab', { name: /申请记录/ }).click();
  await says(page, '还没有申请记录');
  await page.getByRole('tab', { name: /我的环境/ }).click();
  await button(page, '+ 申请环境').first().click();
  // Two versions were published, yet the form counts one app, because both belong to `pump`.
  await says(page, '已读取 1 个你的应用（来自市场台账）；appId 必填');
  await page.getByLabel('名称').fill('联调');
  // Both fields are wrong at once: `fan` is not an app of this developer, and the reason has four
  // characters where six are needed. One click must bring up both complaints.
  await page.getByLabel('绑定应用').fill('fan');
  await page.getByLabel('用途 / 申请理由').fill('水泵大屏');
  await button(page, '提交申请').click();
  await says(page, '这不是你的应用：请从下拉列表选择市场上你自己的应用');
  await says(page, '请填写用途/申请理由（至少 6 个字），方便管理员判断');
  await page.getByLabel('绑定应用').fill('pump');
  // Exactly six characters, the smallest length that passes.
  await page.getByLabel('用途 / 申请理由').fill('水泵大屏联调');
  await button(page, '提交申请').click();
  // The double click must still send one request. A second one would be left over after the
  // approval and the back office would not say '没有待审批的申请'.
  await dialog(page, '申请环境').last().getByRole('button', { name: '提交申请' }).dblclick();
  await says(page, '等待环境管理员审批');

  const office = await openOffice(t, market);
  await button(office, '通过').click();
  await confirm(office, '通过并创建');
  await says(office, /^已通过：联调（vm_/);
  await says(office, '没有待审批的申请');
  // The approval was given in the other page, so this one is made to read its requests again.
  await button(page, '刷新').click();
  await button(page, '查看环境').click();
  const card = page.getByRole('article', { name: '联调' });
  // The button in the deploy dialog changes its label after the first run, while the confirmation
  // keeps '开始部署'. That is why just the first click takes the label.
  const deploy = async (label: string) => {
    await button(page, label).click();
    await confirm(page, '开始部署');
  };

  await card.getByRole('button', { name: '部署' }).click();
  const version = page.getByRole('combobox', { name: '选择版本' });
  await version.selectOption('1.0.0');
  await deploy('开始部署');
  // The progress texts are looked for between `begun` and `go`, while the deployment cannot end.
  await slow.begun();
  await says(page, '部署中…');
  await page.getByRole('listitem').filter({ hasText: '部署 进行中' }).waitFor();
  slow.go();
  await says(page, '部署成功：pump@1.0.0');
  await says(page, '运行状态正常，无需回滚');
  await version.selectOption('1.1.0');
  await deploy('再次部署');
  await says(page, /^部署失败，已自动回滚到发布前快照：HTTP 500 · deploy_failed/);
  await says(page, '已回滚到 1.0.0');
  // Checks the page's claim against what really runs: one answer, and it comes from 1.0.0.
  assert.deepEqual(await answers(), ['1.0.0']);
  await dialog(page, '部署').getByRole('button', { name: '关闭' }).last().click();

  await card.getByText('运行中').first().waitFor();
  await card.getByRole('button', { name: '日志' }).click();
  // The `s` flag lets `.*` run over line breaks, so other lines may stand between the current
  // version and the count of snapshots.
  await page
    .getByLabel('日志', { exact: true })
    .getByText(/# 当前部署版本：pump@1\.0\.0\n.*# 快照（2 个）/s)
    .waitFor();
  await page.keyboard.press('Escape');
  await card.getByRole('button', { name: '回滚' }).click();
  // Enter instead of a click: the confirmation has to work from the keyboard as soon as it opens.
  await page.keyboard.press('Enter');
  await says(page, '回滚完成：联调');
  // Deleting is cancelled first. The card must survive that, or the second click on '删除' would
  // find nothing.
  await card.getByRole('button', { name: '删除' }).click();
  await confirm(page, '取消');
  await card.getByRole('button', { name: '删除' }).click();
  await confirm(page, '删除');
  await says(page, '删除完成：联调');
  await says(page, '还没有算力环境');
  assert.equal((await environments.ask('GET', '/env/vms')).body.data.count, 0);
});

test('a version that starts and doesn’t keep running gives way to the one before it', async (t) => {
  const { environments, publish, client, dev } = await startStation(t, { simulated: true });
  for (const version of ['1.0.0', '1.1.0']) await publish(version, '', { ownerId: dev.id });
  const { id } = await environments.create({ name: '联调', appId: 'pump', ownerId: dev.id });
  // 1.0.0 is deployed past the page, to give the later rollback something to return to. The body
  // serves as the assertion's message, so a refusal shows its reason.
  const first = await environments.ask('POST', `/env/vms/${id}/deploy`, { appId: 'pump', version: '1.0.0' });
  assert.equal(first.status, 200, JSON.stringify(first.body));
  signIn(client.gateway, dev.token);
  const page = await openPage(t, client.page('env.html'));
  await page.getByRole('article', { name: '联调' }).getByRole('button', { name: '部署' }).click();
  await page.getByRole('combobox', { name: '选择版本' }).selectOption('1.1.0');
  // From here the test can push the page's timers forward. This has to come before the deployment
  // starts its waiting.
  await page.clock.install();
  // Just the page's question about this one environment gets the false answer. The deployment
  // itself and the check at the end reach the real service.
  const down = { ok: true, env: { envId: id, name: '联调', status: 'failed' } };
  await page.route(`**/env/my-envs/${id}`, (route) => route.fulfill({ json: down }));
  await button(page, '开始部署').click();
  await confirm(page, '开始部署');
  // Each round moves the page's clock on by a second and then looks, so the wait for the status
  // check doesn't take its full time.
  await until('the way back', async () => {
    await page.clock.runFor(1000);
    return page.getByText('运行状态确认失败，已自动回滚到发布前快照。').first().isVisible();
  });
  assert.equal((await environments.ask('GET', `/env/vms/${id}`)).body.data.appVersion, '1.0.0');
});

test('whoever stops watching a deployment takes nothing back', async (t) => {
  const { environments, publish, client, dev, answers } = await startStation(t);
  const slow = await slowApp(t);
  await publish('1.0.0', slow.code, { ownerId: dev.id });
  await environments.create({ name: '联调', appId: 'pump', ownerId: dev.id });
  signIn(client.gateway, dev.token);
  const page = await openPage(t, client.page('env.html'));
  await page.getByRole('article', { name: '联调' }).getByRole('button', { name: '部署' }).click();
  await page.getByRole('combobox', { name: '选择版本' }).waitFor();
  await button(page, '开始部署').click();
  await confirm(page, '开始部署');
  // Watching may stop only once the deployment is under way at the service; earlier, the test
  // would show nothing about a deployment left to itself.
  await slow.begun();
  await button(page, '停止轮询').click();
  await says(page, '部署轮询已停止（页面隐藏或手动停止）；回到页面后可重试。');
  // The rollback step stays at waiting, so giving up the watch was not taken for a failure. Then
  // the app is let go and 1.0.0 has to come up all the same.
  await page.getByRole('listitem').filter({ hasText: '自动回滚 等待' }).waitFor();
  slow.go();
  await until('the version that was begun', async () => (await answers())[0] === '1.0.0');
});

test('a request that was sent back is changed and sent again, or given up', async (t) => {
  const { market, publish, client, dev } = await startStation(t, { simulated: true });
  await publish('1.0.0', '', { ownerId: dev.id });
  // Sent straight to the market, so the test begins with a request that waits for approval. The
  // 1024 comes back later as the old value in the list of changes.
  const wish = { name: '预演', appId: 'pump', reason: '大屏联调用的环境', memMB: 1024 };
  await market.send('POST', '/market/api/v1/center/my-env-requests', wish, { cookie: dev.cookie });
  signIn(client.gateway, dev.token);
  const office = await openOffice(t, market);
  await button(office, '驳回').click();
  const reason = office.getByLabel('驳回理由（必填）');
  // Two characters between blanks are too short a reason and leave the button disabled; the five
  // characters that follow are enough.
  await reason.fill(' 太大 ');
  assert.ok(await button(office, '驳回').last().isDisabled());
  await reason.fill('内存请减半');
  await says(office, /^申请人会在客户端看到这段理由。$/);
  await reason.press('Control+Enter');
  await says(office, '已驳回：预演');

  const page = await openPage(t, client.page('env.html'));
  await button(page, '去处理').click();
  assert.match(page.url(), /#requests$/);
  await button(page, '编辑重提').click();
  await dialog(page, '编辑并重新提交').getByText('内存请减半').waitFor();
  // 500 is above the minimum of 128 but not a multiple of 64 (7 × 64 = 448, 8 × 64 = 512), so it
  // fails on the second half of the rule and 512 passes.
  await page.getByLabel('内存（MB）').fill('500');
  await button(page, '重新提交').click();
  await says(page, '至少 128，且是 64 的倍数');
  await page.getByLabel('内存（MB）').fill('512');
  await button(page, '重新提交').click();
  await confirm(page, '重新提交');
  await says(page, '已重新提交：预演（回到待审批）');
  // The count is still 1: sending again continues the same request as its second submission and
  // doesn't add another.
  await button(page, '全部 1').click();
  await says(page, '第 2 次提交');
  await says(page, /规格 1C\/1024MB\/10G → 1C\/512MB\/10G/);
  await button(page, '撤回').click();
  await confirm(page, '撤回');
  await button(page, '废弃').click();
  await confirm(page, '废弃');
  await says(page, '已关单，只能复制为新申请');
  // '去处理' put `#requests` into the address as a step of its own, so going back leads to the list
  // of environments.
  await page.goBack();
  await says(page, '还没有算力环境');
});

test('viewers can only look, and nobody changes production from the client', async (t) => {
  const { market, environments, client, dev } = await startStation(t, { simulated: true });
  await environments.create({ name: '联调', appId: 'pump', ownerId: dev.id });
  await environments.create({ name: '正式', appId: 'pump', ownerId: dev.id, envType: 'prod', confirmProd: true });
  // Reads at once, without waiting. Call it after something on the page has shown that the cards
  // are there, or it returns an empty list.
  const enabled = (card: string, of: Page) =>
    of.getByRole('article', { name: card }).locator('button:enabled').allInnerTexts();
  signIn(client.gateway, dev.token);
  const page = await openPage(t, client.page('env.html'));
  await says(page, '对外正式环境需在环境管理员后台发布');
  assert.deepEqual(await enabled('正式', page), ['日志']);
  assert.ok((await enabled('联调', page)).includes('删除'));

  const office = await openOffice(t, market, 'viewer');
  await office.getByRole('link', { name: '全局环境' }).click();
  const row = office.getByRole('row', { name: /联调/ });
  // The row has to be there before its buttons are counted, since a page still loading would also
  // give 0.
  await row.waitFor();
  assert.equal(await row.locator('button:enabled').count(), 0);
  assert.ok(await button(office, '回填归属').isDisabled());

  // An account that owns nothing here, yet sees the developer's environment and may open its log.
  const viewer = await market.person('looker@example.com', { env: 'viewer' });
  await client.gateway.send('POST', '/auth/logout', {});
  signIn(client.gateway, viewer.headers['x-davudov-token']!);
  await page.reload();
  await says(page, '只读');
  assert.deepEqual(await enabled('联调', page), ['日志']);
  assert.ok(await button(page, '+ 申请环境').isDisabled());
});

test('what was read stays while the market is away, and whoever is signed out is shown the way in', async (t) => {
  const { market, environments, client, dev } = await startStation(t, { simulated: true });
  await environments.create({ name: '联调', appId: 'pump', ownerId: dev.id });
  const page = await openPage(t, client.page('env.html'));
  await says(page, '请先用开发者账号登录（与应用市场同一账号）；登录后点「重试」。');
  signIn(client.gateway, dev.token);
  await button(page, '重试').click();
  await says(page, '联调');
  await market.kill();
  await page.getByRole('tab', { name: /申请记录/ }).click();
  await button(page, '刷新').click();
  await says(page, '刷新失败：应用中心暂不可达，请稍后重试，显示上次数据');
  await page.getByRole('tab', { name: /我的环境/ }).click();
  await says(page, '联调');
  await page.reload(); // what nobody could read is not the same as nothing
  await says(page, '申请记录暂不可用');
  // Neither a count of zero nor an "还没有" may show while the read has failed. The `^` belongs to
  // the first alternative alone.
  assert.equal(await page.getByText(/^0 个|还没有/).count(), 0);
  await market.restart();
  await button(page, '重试').first().click();
  await page.getByRole('alert').waitFor({ state: 'hidden' });

  await client.gateway.send('POST', '/auth/logout', {});
  const frame = await openPage(t, client.page('shell.html?view=env'));
  // The button sits inside the frame, but it is the outer page that has to move to the market's
  // sign-in.
  await frame.frameLocator('iframe').getByRole('button', { name: '去登录' }).click();
  await frame.waitForURL(/\/market\/user\/\?client=tarnello/);
});

test('in a browser a signed-in developer gets in without another sign-in', async (t) => {
  const { market, environments, client, dev } = await startStation(t, { simulated: true });
  await environments.create({ name: '联调', appId: 'pump', ownerId: dev.id });
  // A page is opened first just to have somewhere to set the route, which must be in place before
  // env.html asks for the services.
  const page = await openPage(t, client.page('help.html'));
  const data = { mode: 'web', configured: true, center: { base: '/market' } };
  await page.route('**/services', (route) => route.fulfill({ json: { code: 0, data } }));
  await page.goto(client.page('env.html'));
  await says(page, '请先用开发者账号登录（与应用市场同一账号）；登录后点「重试」。');
  // This test never signs in at the gateway: who the user is comes from this cookie. Setting it
  // again under the same name replaces the reader with the developer.
  const signInAs = (value: string) => page.context().addCookies([{ name: 'qz_user', value, url: client.page('') }]);
  const reader = await market.person('reader@example.com');
  await signInAs(reader.headers['x-davudov-token']!);
  await button(page, '重试').first().click();
  await says(page, '当前账号没有开发者权限'); // to sign in again would not help
  await signInAs(dev.token);
  // Looks first and clicks after. The button may vanish between the two when the list arrives, so
  // a failed click is dropped and the next round decides.
  await until('the environments show', async () => {
    if (await page.getByText('联调').first().isVisible()) return true;
    await button(page, '重试')
      .first()
      .click({ timeout: 5000 })
      .catch(() => {}); // a busy machine may take longer than the page waits
  });
  const back = page.getByRole('link', { name: '环境管理员后台 ↗' }).first();
  assert.equal(await back.getAttribute('href'), '/env/admin/');
});
