/*
 * Works the environments' back office as an administrator would, against a market and an
 * environment service started for each test. `market.person` supplies a session, whose token
 * becomes a browser cookie, and the page then talks to the market's address. The tests cover the
 * list and its actions, the console in its frame, and the ways a session or a pass can fall short.
 * Several steps kill or restart the environment service while the page stays open, so their order
 * matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { signEnvPass } from '../../services/market/src/envpass.ts';
import * as users from '../../services/market/src/users.ts';
import { startProduction } from '../market/production.ts';
import { setEnv } from '../support.ts';
import { openBackOffice } from './back-office.ts';
import { openPage } from './browser.ts';

/**
 * The exact name keeps a short label from also matching a longer one that contains it.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const go = (page: Page, view: string) => page.getByRole('link', { name: view, exact: true }).click();
/**
 * A text may stand in several places at once, such as a message and a row; without `first`
 * Playwright would refuse the ambiguous match.
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

test('an administrator finds environments, runs them, and deletes one only by its name', async (t) => {
  const { market, environments } = await startProduction(t, { simulated: true });
  await environments.create({ name: '联调', appId: 'pump' });
  await environments.create({ name: '正式', appId: 'fan', envType: 'prod', confirmProd: true });
  const { headers } = await market.person('keeper@example.com', { env: 'admin', market: 'developer' });
  const page = await openBackOffice(t, market, headers['x-davudov-token']!, 'Hosts');
  const row = page.getByRole('row', { name: /正式/ });
  await row.waitFor();
  // The address asked for a view called 'Hosts' and ends at the list. It is read after the row has
  // appeared, when the page has settled on a view.
  assert.match(page.url(), /#\/envs$/);
  await page.getByLabel('筛选环境').fill('VM_');
  await page.getByLabel('类型').selectOption('prod');
  await says(page, '共 1 / 2 条');
  // The filters add up: the one production environment has not been started, so asking for running
  // ones leaves nothing.
  await page.getByLabel('状态').selectOption('running');
  await says(page, '没有匹配的环境');
  // Taken off again, because the row that the next steps click is hidden while the filter holds.
  await page.getByLabel('状态').selectOption('');

  // The second click of the pair must neither start it twice nor hit the button that takes this
  // one's place.
  await row.getByRole('button', { name: '启动' }).dblclick();
  await says(page, '已启动');
  await row.getByRole('button', { name: '停止' }).waitFor();
  await row.getByRole('button', { name: '回滚' }).click();
  await page.keyboard.press('Enter');
  await says(page, '回滚失败：没有可用快照');
  await row.getByRole('button', { name: '删除' }).click();
  const dialog = page.getByRole('dialog', { name: '删除环境' });
  const remove = dialog.getByRole('button', { name: '删除环境' });
  // Typed without clicking a field first: the dialog has to put the focus there itself. One
  // character of two is not the name, so Enter must do nothing.
  await page.keyboard.type('正');
  await page.keyboard.press('Enter');
  assert.ok(await remove.isDisabled());
  await page.keyboard.press('Escape');
  await says(page, '已取消删除');
  await row.getByRole('button', { name: '删除' }).click();
  // Spaces around the name are forgiven.
  await page.keyboard.type(' 正式 ');
  await page.keyboard.press('Enter');
  await says(page, '已删除');
  await row.waitFor({ state: 'detached' });
  await button(page, '回填归属').click();
  // Two environments were made and one deleted, which leaves one to check. It has an appId but
  // still counts as unowned.
  await says(page, /^回填完成：检查 1，回填 0，未归属 1，失败 0$/);
});

test('the environment service’s console is part of the page, and one goes back and forth in it', async (t) => {
  const { market, environments } = await startProduction(t, { simulated: true });
  const { headers } = await market.person('keeper@example.com', { env: 'admin' });
  const page = await openBackOffice(t, market, headers['x-davudov-token']!, 'hosts/abc');
  const inside = page.frameLocator('iframe');
  await inside.getByText('共 1 台 · 在线 1 · 离线 0').waitFor();
  // Counting starts after the console has shown its text, so its first loading is left out.
  let loads = 0;
  page.on('request', (request) => {
    if (request.url().includes('/env/console/')) loads++;
  });
  await go(page, '历史');
  await inside.getByText('还没有发布记录。到「发布」页发起一次发布。').waitFor();
  // The hash changes inside the frame alone; the outer address has to follow it, or a reload would
  // lose the place.
  await page.evaluate("document.querySelector('iframe').contentWindow.location.hash = '#/canary'"); // a link in there
  await page.waitForURL(/#\/canary$/);
  await go(page, '全局环境');
  await says(page, '没有匹配的环境');
  await go(page, '灰度');
  await inside.getByRole('heading', { name: '灰度发布计划' }).waitFor();
  // The console was left for the list and entered again without a request: the frame is kept, not
  // loaded anew.
  assert.equal(loads, 0);

  await environments.kill();
  await page.reload();
  await says(page, '环境服务的运维台现在打不开');
  await environments.restart();
  await button(page, '重试').click();
  // The outer address still ends in canary after the reload, so the retry leads back to the same
  // view.
  await inside.getByRole('heading', { name: '灰度发布计划' }).waitFor();
});

test('nobody is sent round in circles: who may not list environments is told so, who was signed out signs in', async (t) => {
  const settings = { MARKET_ENV_PASS_SECRET: 'pass' };
  // The pass below is signed in the test's own process, so the secret must be set here as well as
  // in the services.
  setEnv(t, settings);
  const { market, environments } = await startProduction(t, { simulated: true, settings });
  await environments.create({ name: '联调' });
  const pass = signEnvPass({ sub: 'guest', env: 'admin' }); // opens the page, and is sent nowhere else
  const { headers } = await market.person('keeper@example.com', { env: 'admin' });
  const token = headers['x-davudov-token']!;
  const page = await openPage(t, `${market.url}/market/user/`);
  const cookie = (name: string, value: string, path: string) =>
    page.context().addCookies([{ name, value, path, domain: '127.0.0.1' }]);
  // The result of signing may carry no token, hence the check. The path keeps this cookie to the
  // addresses under /env/.
  await cookie('qz_env_admin', 'token' in pass ? pass.token : '', '/env/');
  await page.goto(`${market.url}/env/admin/`);
  await says(page, '登录有环境权限的统一账号后，这里才有环境清单。');
  assert.equal(await page.locator('.stat-tiles').getByText('0', { exact: true }).count(), 0, 'nobody has counted them');

  // The session cookie arrives while the page is open, and a refresh within the page is enough to
  // use it.
  await cookie('qz_user', token, '/');
  await button(page, '刷新').click();
  await says(page, '联调');
  // The service comes back expecting a token that the market was not given, so reading fails; the
  // list read before must stay beside the message.
  await environments.restart({ ENV_TOKEN: 'another' });
  await button(page, '刷新').click();
  await says(page, /^读取失败：/);
  await says(page, '联调');
  // The session ends at the market while the browser keeps its cookie. The refresh must lead to
  // the sign-in page, with the way back in `redirect`.
  await users.logout(market.dataRoot, token);
  await button(page, '刷新').click();
  await page.waitForURL(/\/market\/user\/\?redirect=%2Fenv%2Fadmin%2F$/);
});
