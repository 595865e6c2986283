/*
 * Drives the market's console in a browser against a market started anew in each test. A test sets
 * up people and apps through the HTTP API, opens a page, signs in and works through the screens,
 * and often asks the API at the end what was really stored. The helpers find elements by role,
 * label and visible text, so wording and accessible names are part of what is tested. Steps inside
 * a test build on one another and can't be reordered freely; the module itself keeps no state
 * between tests.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { API, admin, PASSWORD, startMarket } from '../market/market.ts';
import { developer } from '../market/people.ts';
import { publish } from '../market/versions.ts';
import { openPage } from './browser.ts';

/**
 * With a string, exact demands the whole name: '保存' would otherwise also match '保存授权' and
 * '保存服务权限'. Playwright ignores exact for a regular expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * A string matches as a substring. first() is needed because waitFor throws when a locator matches
 * several elements; if nothing becomes visible in time the test fails here.
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();
/**
 * A row takes its accessible name from the text of its cells, so one pattern can check several
 * columns and their order.
 */
const row = (page: Page, name: string | RegExp) => page.getByRole('row', { name });
const goTo = (page: Page, name: string) =>
  page.getByRole('navigation', { name: '导航' }).getByRole('link', { name }).click();
const part = (page: Page, name: string) => page.getByRole('region', { name, exact: true });

/**
 * Both built-in accounts share one password, so signIn can switch from ops to admin by the account
 * name alone.
 */
const startWithConsole = (t: TestContext) => startMarket(t, { MARKET_OPS_PASS: PASSWORD, MARKET_ADMIN_PASS: PASSWORD });

/**
 * Submits with Enter and returns without waiting for an answer, which lets it serve refused
 * sign-ins too. The caller has to wait for what should come next.
 */
async function signIn(page: Page, account = 'ops', password = PASSWORD): Promise<void> {
  await page.getByLabel('账号', { exact: true }).fill(account);
  await page.getByLabel('密码', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
}

test('an administrator approves an account and gives it rights, apps and a new password', async (t) => {
  const market = await startWithConsole(t);
  await publish(market, { appId: 'pump-a', manifest: { name: '水泵看板' } });
  const register = (email: string) => market.send('POST', `${API}/users/register`, { email, password: PASSWORD });
  await register('li@example.com');
  const wang = (await register('wang@example.com')).body.user;
  const page = await openPage(t, `${market.url}/market/console/`);
  // The refused attempt comes first to show that the form stays usable: the next call fills the
  // same fields again.
  await signIn(page, 'ops', 'wrong password');
  await says(page, '账号或密码不对');
  await signIn(page);
  await says(page, '待批 2 位');
  // The link carries the number of people waiting, here li and wang.
  await goTo(page, '使用者与授权 2');
  assert.equal(await row(page, /ops@/).getByRole('button').count(), 0, 'a built-in account can’t be shut out');
  // The list has to be on screen with wang still waiting before the API approves him. Loaded
  // later, it would show him as approved and leave no outdated button to click.
  await button(page, '批准').first().waitFor();
  await market.send('POST', `${API}/users/${wang.id}/approve`, {}, admin);
  await row(page, /wang@/).getByRole('button', { name: '批准' }).click();
  await says(page, '批准失败：当前状态 active，不是待审批');
  // Nothing is reloaded by the test, so the page has to correct the outdated row itself after the
  // refusal.
  await row(page, /wang@.*已通过/).waitFor();

  await row(page, /li@example.com/)
    .getByRole('link', { name: '详情' })
    .click();
  await button(page, '通过（运维）').click();
  await says(page, '已批准使用者');
  await row(page, /li@example.com.*已通过/)
    .getByRole('link', { name: '详情' })
    .click();
  await page.getByLabel('应用市场', { exact: true }).selectOption('developer');
  await page.getByLabel('环境管理', { exact: true }).selectOption('viewer');
  // Rights and apps are saved by separate buttons. The box is ticked before the rights are saved
  // and not touched again, so that first save must not clear it.
  await page.getByRole('checkbox', { name: '水泵看板' }).check();
  await button(page, '保存服务权限').click();
  await says(page, '已保存服务权限');
  await button(page, '保存授权').click();
  await says(page, '已保存（1 个应用）');
  await button(page, '重置密码').click();
  // The button that opens the dialog and the one that confirms have the same name; searching
  // inside the dialog picks the second.
  await page.getByRole('dialog', { name: '重置密码' }).getByRole('button', { name: '重置密码' }).click();
  const password = await page.getByRole('dialog', { name: '新密码' }).locator('code').innerText();
  // Signing in with the password read from the dialog proves that it is in force. The part of the
  // address before the @ is enough as identifier.
  const { status, body } = await market.send('POST', `${API}/users/login`, { identifier: 'li', password });
  assert.equal(status, 200);
  const { services, appIds } = body.user;
  assert.deepEqual([services.market, services.env, appIds], ['developer', 'viewer', ['pump-a']]);

  // Two layers are open, the new password above the account's details. Closing both must also take
  // the account out of the address.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.waitForURL(/#\/users$/);
  await row(page, /li@example.com.*应用市场·开发者 · 环境管理·只读 水泵看板/).waitFor();
});

test('a developer’s quota grows as asked for, and to no impossible number', async (t) => {
  const market = await startWithConsole(t);
  const li = await developer(market, 'li@example.com');
  // These five apps are the 5 in '5 / 12' further down.
  for (const appId of ['a1', 'a2', 'a3', 'a4', 'a5']) await publish(market, { appId, ownerId: li.id });
  await market.send('POST', `${API}/dev/apply`, { wantApps: 8, reason: '新车站' }, { cookie: li.cookie });
  // The address names the developer whose details are to open, and that must still work with a
  // sign-in in between.
  const page = await openPage(t, `${market.url}/market/console/#/devs?drawer=${li.id}`);
  await signIn(page, 'admin');
  await says(page, '申请额度 8 个');
  const quota = page.getByLabel('额度（1–50）');
  // Number('') is 0 in JavaScript, so an emptied field is a case of its own: it has to be refused
  // with the permitted range.
  await quota.fill('');
  await button(page, '保存').click();
  await says(page, '额度需为 1–50 的整数');
  // The developer asked for 8 and 9 covers that, so saving the quota by hand also closes the open
  // request.
  await quota.fill('9');
  await page.getByLabel('环境 ID（可留空 = 公共环境）').fill('env-9');
  await button(page, '保存').click();
  await says(page, '额度 / 环境已保存，1 张申请单已自动结单');
  await part(page, '申请记录').getByText('系统结单', { exact: true }).waitFor();
  await part(page, '最近操作').getByText('开发者额度 / 环境').waitFor();
  await market.send('POST', `${API}/dev/apply`, { wantApps: 12, reason: '又一站' }, { cookie: li.cookie });
  // The second request was filed through the API, so the page needs a reload to learn of it.
  await page.reload();
  await button(page, '按申请批准（12 个）').click();
  await says(page, '已按申请批准 12 个额度，申请单已结单');
  // Approval sets the quota to the 12 asked for and doesn't add it to the 9 already given. The
  // input has to follow as well.
  await part(page, '基本信息').getByText('5 / 12').waitFor();
  assert.equal(await quota.inputValue(), '12');

  await button(page, '停用').last().click();
  await page.getByRole('dialog', { name: '停用开发者' }).getByRole('button', { name: '停用' }).click();
  // Disabling changes the status and leaves the rest alone: the row still reads 5 of 12 and env-9,
  // and the API confirms both below.
  await row(page, /li@example.com 无手机号 已停用 5 \/ 12 env-9 .* \+2/).waitFor();
  const { body } = await market.get(`${API}/devs`, admin);
  assert.deepEqual([body.devs[0].quota, body.devs[0].envId, body.devs[0].status], [12, 'env-9', 'disabled']);
});

test('an administrator arranges the storefront, and the journal tells who did it', async (t) => {
  const market = await startWithConsole(t);
  // Seven apps are one more than the six featured places, which the refusal below depends on.
  for (const appId of ['a1', 'a2', 'a3', 'a4', 'a5', 'a6', 'a7']) await publish(market, { appId });
  const page = await openPage(t, `${market.url}/market/console/#/catalog`);
  await signIn(page);
  await button(page, '新增分类').click();
  // Both fields are wrong at first. The missing name is reported before the capital letter in the
  // identifier.
  await page.getByLabel(/^标识/).fill('Pumps');
  await button(page, '保存').click();
  await says(page, '名称不能为空');
  await page.getByLabel(/^名称/).fill('泵房');
  await button(page, '保存').click();
  await says(page, /^标识需为小写字母开头/);
  await page.getByLabel(/^标识/).fill('pumps');
  // Unlike the quota, an empty sort order is no error: the category is saved, and its row reads
  // 'pumps 泵房 0 0 / 0'.
  await page.getByLabel('排序').fill('');
  await button(page, '保存').click();
  await row(page, /^pumps 泵房 0 0 \/ 0/)
    .getByRole('button', { name: '删除' })
    .click();
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await says(page, '分类已删除');
  assert.equal(
    await row(page, /^other/)
      .getByRole('button', { name: '删除' })
      .count(),
    0,
  );

  await goTo(page, '运营位');
  // a7 is refused, which leaves a1 to a6. Moving a2 up gives a2, a1, a3, a4, a5, a6, and removing
  // a3 gives the five that the API must report at the end.
  for (const appId of ['a1', 'a2', 'a3', 'a4', 'a5', 'a6', 'a7']) await button(page, `添加 ${appId}`).click();
  await says(page, '推荐位最多 6 个，请先移除一个');
  await button(page, '上移 a2').click();
  await button(page, '移除 a3').click();
  // The session ends between arranging and saving. The new order exists just on the page at this
  // point and has to survive the sign-in.
  await page.context().clearCookies();
  await button(page, '保存推荐位').click();
  await signIn(page);
  // Until the sign-in dialog is gone it could cover the button that is clicked next.
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await button(page, '保存推荐位').click();
  await says(page, '推荐位已保存');
  await page.getByLabel('启用').check();
  await button(page, '保存公告').click();
  await says(page, '公告已保存');
  // Both locators have to match the same element, so this waits until the box that was ticked
  // above has been cleared again.
  await page.getByLabel('启用').and(page.locator(':not(:checked)')).waitFor(); // there is nothing to announce
  const { body } = await market.get(`${API}/admin/catalog`, admin);
  assert.deepEqual(
    body.featured.map((slot: { appId: string }) => slot.appId),
    ['a2', 'a1', 'a4', 'a5', 'a6'],
  );

  await goTo(page, '审计日志');
  await row(page, /ops 管理员登录 admin.login console/)
    .first()
    .waitFor();
  // Saving was pressed twice, but the attempt without a session leaves no entry, so one remains.
  await page.getByLabel('动作').selectOption('catalog.featured.update');
  await says(page, '共 1 条');
  // The filter is kept in the address, which is why the reload below still shows a single entry.
  assert.equal(new URL(page.url()).hash, '#/audit?action=catalog.featured.update&limit=100');
  await page.reload();
  await says(page, '共 1 条');
  await page.getByText('详情').last().click();
  await says(page, '"a2"');
  await goTo(page, '系统信息');
  await says(page, 'davudov-market');
});

test('a session that has expired leads back to where one was', async (t) => {
  const market = await startWithConsole(t);
  const { user } = await market.person('li@example.com');
  const page = await openPage(t, `${market.url}/market/console/#/users?drawer=${user.id}`);
  await signIn(page);
  // Chosen before the session ends and not chosen again, so the value stored at the end shows that
  // the form kept it through the sign-in.
  await page.getByLabel('环境管理', { exact: true }).selectOption('admin');
  await page.context().clearCookies();
  await button(page, '保存服务权限').click();
  await says(page, '会话已过期，请重新登录');
  await signIn(page);
  await page.getByRole('dialog', { name: '运维 / 管理员登录' }).waitFor({ state: 'hidden' });
  // count() doesn't wait, hence the wait for the sign-in dialog to go. A count of two would mean
  // that the account had been opened a second time.
  assert.equal(await page.getByRole('dialog').count(), 1, 'the account is still open, once');
  await button(page, '保存服务权限').click();
  await says(page, '已保存服务权限');
  const { body } = await market.get(`${API}/users`, admin);
  assert.equal(body.users.find(({ id }: { id: string }) => id === user.id).services.env, 'admin');
});

test('nobody is asked to sign in again because the market gives no answer', async (t) => {
  const market = await startWithConsole(t);
  const page = await openPage(t, `${market.url}/market/console/`);
  await signIn(page);
  await says(page, '市场版本');
  // A 502 says nothing about the session, so the page must offer a retry and no sign-in dialog.
  await page.route('**/console/me', (route) => route.fulfill({ status: 502, body: '' }));
  // A handler that does nothing leaves the request pending. The rest of the page may not wait for
  // it.
  await page.route('**/env/alerts?*', () => {}); // the environment service hangs
  await page.reload();
  await says(page, '应用市场没有应答，请稍后再试');
  assert.equal(await page.getByRole('dialog').count(), 0);
  // The pending route stays in place, so after the retry the key tile has its number while the
  // alerts tile still shows '…'.
  await page.unroute('**/console/me');
  await button(page, '重试').click();
  await page.getByRole('link', { name: /^KEY 30 天内到期 0 / }).waitFor();
  await page.getByRole('link', { name: /^环境异常 … / }).waitFor();
});

test('another page may send somebody here to sign in, and a program’s token lasts as long as the tab', async (t) => {
  const market = await startWithConsole(t);
  const page = await openPage(
    t,
    `${market.url}/market/console/?redirect=${encodeURIComponent('/market/api/v1/health')}`,
  );
  await signIn(page);
  await page.waitForURL(`${market.url}/market/api/v1/health`);
  await page.context().clearCookies();
  // A browser reads an address that begins with // as another host. After the sign-in the
  // console's own start page has to appear instead.
  await page.goto(`${market.url}/market/console/?redirect=//evil.example/`);
  await page.getByText('高级：用管理令牌').click();
  // The refused token comes first, so the same form must accept a second try.
  for (const [token, answer] of [
    ['wrong', '令牌无效（HTTP 401）'],
    [admin['x-market-token'], '概览'],
  ] as const) {
    await page.getByLabel('管理令牌').fill(token);
    await button(page, '使用令牌').click();
    await says(page, answer);
  }
  await goTo(page, '使用者与授权');
  await row(page, /ops@/).waitFor();
  // A reload is enough to drop the token: the sign-in button is back.
  await page.reload();
  await button(page, '登录').waitFor();
});

test('reviewers enter with their own account and see the reviews alone', async (t) => {
  const market = await startWithConsole(t);
  await market.person('li@example.com', { market: 'reviewer' });
  await market.person('wang@example.com');
  const page = await openPage(t, `${market.url}/market/console/`);
  await page.getByRole('link', { name: '从这里进入审核中心' }).click();
  // The review centre's form has other labels than the console's, so signIn would not find its
  // fields.
  const enter = async (name: string) => {
    await page.getByLabel('邮箱或账号').fill(name);
    await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
    await page.keyboard.press('Enter');
  };
  // wang's password is right but he has no right to review. He gets a message and has to sign out
  // before li can enter.
  await enter('wang');
  await says(page, '当前账号没有审核权限');
  await button(page, '退出登录').click();
  await enter('li');
  await says(page, '审核员');
  await says(page, /^环境 dev$/);
  assert.equal(new URL(page.url()).hash, '#/reviews');
  // allInnerTexts and count read the page as it is without waiting, so they rely on the waits for
  // li's role and environment above.
  const views = page.getByRole('navigation', { name: '导航' }).getByRole('link');
  assert.deepEqual(await views.allInnerTexts(), ['审核中心']);
  const elsewhere = page.getByRole('banner').getByRole('link');
  assert.equal(await elsewhere.count(), 0, 'other consoles turn reviewers away, and one signs them out');
});
