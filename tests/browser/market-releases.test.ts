/*
 * Drives the market's console in a real browser against a market started for each test, and
 * compares what the page says with what the environments or the market's API answer. The first
 * test carries one page through a whole life of releases, so its steps build on each other: each
 * starts from the version the step before left online. The second starts without any production
 * environment and takes the other way, where a version is made public and deployed nowhere.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { PASSWORD } from '../market/market.ts';
import { slowApp } from '../market/people.ts';
import { type Production, startProduction } from '../market/production.ts';
import { openPage } from './browser.ts';

const button = (at: Page | Locator, name: string) => at.getByRole('button', { name, exact: true });
/**
 * Several places may show the same text, and Playwright refuses to wait on a locator that matches
 * more than one, hence the first.
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

/** The versions of the app `pump`, as an administrator finds them. */
async function openVersions(t: TestContext, { market }: Production): Promise<Page> {
  const page = await openPage(t, `${market.url}/market/console/#/apps?open=pump&tab=versions`);
  await page.getByLabel('账号', { exact: true }).fill('ops');
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await page.keyboard.press('Enter');
  return page;
}

/** From now on an hour is over in 3.6 s for whatever the page sets a limit to; gives the way back. */
async function hurry(page: Page): Promise<() => Promise<void>> {
  // A function can't be handed from the page to the test, so the original stays in the page behind
  // a handle, which the way back passes in again. Limits set before the swap keep their length; a
  // later one of 30,000 ms ends after 30 ms.
  const usual = await page.evaluateHandle(() => {
    const { timeout } = AbortSignal;
    AbortSignal.timeout = (ms) => timeout.call(AbortSignal, ms / 1000);
    return timeout;
  });
  return () => page.evaluate((timeout) => void Object.assign(AbortSignal, { timeout }), usual);
}

test('a version goes to production environment by environment, comes back, and is taken offline', async (t) => {
  const production = await startProduction(t, { settings: { MARKET_OPS_PASS: PASSWORD } });
  const { produce, publish, answers } = production;
  for (const name of ['东', '西', '北']) await produce(name);
  const slow = await slowApp(t);
  await publish('1.0.0');
  await publish('1.1.0', slow.code);
  await publish('2.0.0', 'process.exit(1);');
  const page = await openVersions(t, production);
  const version = (name: string) => page.getByRole('row', { name: new RegExp(`^v${name}`) });
  const release = async (name: string, gray: boolean) => {
    await button(version(name), '发布到线上').click();
    const plan = page.getByRole('dialog', { name: '发布到线上' });
    // The count of environments must have arrived before the plan is filled in and confirmed.
    await plan.getByText('该应用有 3 台运行中的 prod 环境').waitFor();
    await plan.getByLabel('按环境分批（灰度）').setChecked(gray);
    await plan.getByLabel(/^每批环境数/).fill('25');
    await button(plan, '确认发布').click();
  };

  await release('1.0.0', false);
  await says(page, '已发布 v1.0.0 到线上');
  await says(page, 'prod 3 台（2 台漂移）');
  // The limits shrink before the release is sent, so a page that set one for it would have given
  // up by the time the slow version has begun.
  const takeTime = await hurry(page);
  await release('1.1.0', true);
  await slow.begun();
  assert.equal(await page.getByText(/发布失败|连接中断/).count(), 0, 'the page gave up on it');
  await takeTime();
  await page.keyboard.press('Escape');
  await page.getByRole('row', { name: '查看 泵 应用详情' }).click();
  await page.getByRole('tab', { name: '版本' }).click();
  await says(page, '正在发布 v1.1.0');
  slow.go();
  await says(page, '已按环境灰度发布 v1.1.0');
  await version('1.1.0').getByText('当前线上').waitFor();
  // Counting doesn't wait, so this has to come after the row is marked as the one online.
  assert.equal(await page.getByText('正在发布').count(), 0);
  assert.deepEqual(await answers(), ['1.1.0', '1.1.0', '1.1.0']);

  await release('2.0.0', true);
  await says(page, /^发布失败：灰度发布失败：.*线上指针未变$/);
  const place = '**/apps/pump/release';
  // Reads of the same address go on; the loss hits just the request that starts a release.
  await page.route(place, (route) => (route.request().method() === 'POST' ? route.abort() : route.continue()));
  await release('2.0.0', true);
  await says(page, '与市场的连接中断，发布可能仍在进行'); // which is not to say that it failed
  await page.unroute(place);
  await button(version('1.0.0'), '回退到该版本').click();
  await button(page.getByRole('dialog', { name: '回退线上版本' }), '确认回退').click();
  await says(page, '已回退到 v1.0.0');
  // Neither the version that exits at once nor the broken connection may leave an environment
  // behind on something else.
  assert.deepEqual(await answers(), ['1.0.0', '1.0.0', '1.0.0']);

  await button(version('2.0.0'), '设为体验版').click();
  await says(page, '已设为体验版：pump@2.0.0');
  await button(version('2.0.0'), '取消体验版').click();
  await says(page, '已取消体验版');
  await button(version('2.0.0'), '下架').click();
  await button(page.getByRole('dialog', { name: '下架版本' }), '下架').click();
  await version('2.0.0').getByText('已下架').waitFor();
});

test('an app that needs no environment is shown to the public without one', async (t) => {
  // No environment is produced here, which is what leads to the dialog below.
  const production = await startProduction(t, { settings: { MARKET_OPS_PASS: PASSWORD } });
  await production.publish('1.0.0');
  const page = await openVersions(t, production);
  await button(page, '发布到线上').click();
  await button(page, '确认发布').click();
  await page.getByRole('dialog', { name: '没有可以部署的 prod 环境' }).waitFor();
  await button(page, '只公开，不部署').click();
  await says(page, '已在应用市场公开 v1.0.0');
  const { apps } = (await production.market.get('/market/api/v1/apps')).body;
  assert.equal(apps[0].publishedVersion, '1.0.0');
});
