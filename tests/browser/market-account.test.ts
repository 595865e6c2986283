/*
 * Drives the market's sign-in pages in a real browser against a market started for each test. The
 * first test follows one account from request to sign-out, the second follows the redirects
 * between market and client, and the third covers the approvers' own form. Steps within a test
 * depend on each other: approval, grants and password changes alter the state that the next page
 * reads. Where the page alone can't prove the result, the store or the API is used directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { putArtifact } from '../../services/market/src/store.ts';
import * as users from '../../services/market/src/users.ts';
import { PASSWORD, startMarket } from '../market/market.ts';
import { newVersion } from '../market/versions.ts';
import { serve } from '../support.ts';
import { openPage } from './browser.ts';

/**
 * Exact, so that a longer button name containing the same words doesn't match.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Waits for the text and fails on timeout, so a call works as an assertion. The first match is
 * enough, because a message may appear more than once.
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

async function signIn(page: Page, name: string, password = PASSWORD): Promise<void> {
  await page.getByLabel('邮箱或账号').fill(name);
  await page.getByLabel('密码', { exact: true }).fill(password);
  await button(page, '登录').click();
}

test('a person asks for an account, signs in and finds the granted apps', async (t) => {
  const market = await startMarket(t);
  const page = await openPage(t, `${market.url}/market/user/`);
  await button(page, '立即注册').click();
  await page.getByLabel('邮箱').fill('li@example.com');
  // Seven characters, one short of the minimum. The confirmation already holds the right password,
  // so only the first field has to be corrected.
  await page.getByLabel('密码', { exact: true }).fill('1234567');
  await page.getByLabel('确认密码').fill(PASSWORD);
  await button(page, '注册').click();
  await says(page, '密码至少 8 位');
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await button(page, '显示密码').first().click();
  assert.equal(await page.getByLabel('密码', { exact: true }).getAttribute('type'), 'text');
  await button(page, '注册').click();
  await says(page, '注册申请已提交，等管理员审批');
  // After the request the focus must be in a password field, ready for signing in.
  await page.locator('input[name=password]:focus').waitFor();

  await signIn(page, 'li@example.com');
  await says(page, '账号还在审批中，等管理员通过后再登录');
  // The approval is made directly in the store, without an administrator's page.
  const [user] = await users.listUsers(market.dataRoot);
  await users.decide(market.dataRoot, user!.id, { decision: 'approve' });
  await signIn(page, 'li', 'wrong password');
  await says(page, '邮箱/账号或密码不正确');
  // The part before the @ is accepted as the account name, as the full address was above.
  await signIn(page, 'li');
  await says(page, '管理员还没有给你授权任何应用');
  await says(page, 'li@example.com · 使用者 · 用户');

  await putArtifact(
    market.dataRoot,
    newVersion({ status: 'published', manifest: { name: '三号泵房' } }),
    Buffer.from('x'),
  );
  // Storing the app is not enough for it to be listed: the person also needs a grant. The reload
  // then asks the server again.
  await users.setGrants(market.dataRoot, user!.id, { appIds: ['pump-a'] });
  await page.reload();
  await says(page, '三号泵房');
  assert.equal(await page.getByRole('link', { name: '打开' }).getAttribute('href'), '/market/run/pump-a/');
  await button(page, '修改密码').click();
  const dialog = page.getByRole('dialog', { name: '修改密码' });
  // Two mistakes at once: the old password has the wrong case and the new ones differ. The
  // mismatch is reported first, and only when it is mended does the old password get its answer.
  const typed = [PASSWORD.toUpperCase(), 'only mine 1', 'only mine 2'];
  for (const [at, label] of ['原密码', '新密码', '确认新密码'].entries())
    await dialog.getByLabel(label, { exact: true }).fill(typed[at]!);
  const change = dialog.getByRole('button', { name: '修改密码' });
  await change.click();
  await dialog.getByText('两次输入的密码不一致').waitFor();
  await dialog.getByLabel('确认新密码').fill('only mine 1');
  await change.click();
  await dialog.getByText('原密码不对').waitFor();
  await dialog.getByLabel('原密码', { exact: true }).fill(PASSWORD);
  await change.click();
  await says(page, '密码已修改');
  await page.reload();
  await says(page, '三号泵房');

  // The request fails in the browser and never reaches the market, so the page has to report that
  // instead of pretending to be signed out.
  await page.route('**/users/logout', (route) => route.abort());
  await button(page, '退出').click();
  await says(page, '应用市场暂时连不上'); // and the session still stands
  // Without this the second attempt would be aborted as well.
  await page.unroute('**/users/logout');
  await button(page, '退出').click();
  await says(page, '已退出');
  await button(page, '忘记密码？').click();
  await says(page, '请联系项目管理员获取密码。');
  await button(page, '返回登录').click();
  await page.locator('input[name=password]:focus').waitFor();
  // Requests made through the page share its cookies, so 401 shows that the session has really
  // ended.
  assert.equal((await page.request.get(`${market.url}/market/api/v1/users/me`)).status(), 401);
});

test('the client gets a code and its way back, other addresses get nothing', async (t) => {
  const market = await startMarket(t);
  await market.person('li@example.com');
  const asked: string[] = [];
  const client = await serve(t, ({ url = '' }, res) => {
    asked.push(url);
    res.setHeader('content-type', 'text/html; charset=utf-8').end('<title>x</title>欢迎回来');
  });
  // Encoded here and once more as part of the callback, so that the inner address, with its own
  // query, survives as a single parameter when the outer one is decoded.
  const back = encodeURIComponent(`${client}/shell.html?view=chat`);
  const callback = encodeURIComponent(`${client}/auth/market-callback?return=${back}`);
  const page = await openPage(t, `${market.url}/market/user/?client=tarnello&redirect=${callback}`);
  // The link back leads to the inner return address, not to the callback, which is of use only
  // with a code.
  assert.equal(
    await page.getByRole('link', { name: '返回Tarnello客户端' }).getAttribute('href'),
    `${client}/shell.html?view=chat`,
  );
  await signIn(page, 'li');
  await says(page, '欢迎回来');
  const landed = new URL(page.url());
  assert.equal(landed.searchParams.get('return'), `${client}/shell.html?view=chat`);
  const code = landed.searchParams.get('code');
  // The code from the address is exchanged for the person, which proves that it belongs to whoever
  // signed in.
  const { body } = await market.send('POST', '/market/api/v1/sso/exchange', { code });
  assert.equal(body.user.email, 'li@example.com');

  // Two leading slashes name another host; the signed-in person must stay on the list of apps.
  await page.goto(`${market.url}/market/user/?redirect=${encodeURIComponent('//evil.example/')}`);
  await says(page, '我能用的应用');
  await page.goto(`${market.url}/market/user/?logout=1&return=${back}`);
  await says(page, '欢迎回来');
  // The greeting is the same everywhere on the client, so the log has to show that the return
  // address was the one visited.
  assert.ok(asked.includes('/shell.html?view=chat'));
  await page.goto(`${market.url}/market/user/?switch=1&redirect=%2Fenv%2Fadmin%2F&denied=env`);
  await says(page, '当前账号没有环境管理权限');
  // The notice is shown, and only the redirect stays in the address; the other two parameters are
  // gone.
  assert.equal(new URL(page.url()).search, '?redirect=%2Fenv%2Fadmin%2F');
});

test('approvers sign in without a script, and read why they may not enter', async (t) => {
  const market = await startMarket(t);
  await market.person('li@example.com');
  const place = '/data/admin/#/approvals?tab=write'; // the chat leads there
  const page = await openPage(t, market.url + place);
  await page.getByLabel('账号').fill('li');
  await page.getByLabel('密码').fill('wrong');
  await button(page, '登录').click();
  await says(page, '账号或密码不对');
  // Only the password is filled in again, so the account name must have outlived the refusal.
  await page.getByLabel('密码').fill(PASSWORD);
  await button(page, '登录').click();
  await page.getByRole('heading', { name: '没有数据资产审批权限' }).waitFor();
  // The fragment never reaches the server, yet it must still be there after two submissions.
  assert.equal(page.url(), market.url + place);
});
