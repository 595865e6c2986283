/*
 * Plays a reviewer in the console's review center, with versions put into the queue through the
 * test market's helpers. Each decision is made on the page and then looked up in what the market
 * stored, since a message alone doesn't prove it. The first test leads one version past a check
 * that a person has to confirm; the second works on a queue of three, sends one back, and then
 * lets the page decide on a version whose state has changed behind its back.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { until } from '#tests/support';
import * as users from '../../services/market/src/users.ts';
import { manifest, type ReviewMarket, startReviews } from '../market/reviews.ts';
import { openPage } from './browser.ts';

const button = (at: Page | ReturnType<Page['getByRole']>, name: string) =>
  at.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

/** Its back end answers only inside a station, so no machine here can tell whether it works. */
const INTRANET = { ...manifest, type: 'cs', backend: { healthUrl: 'http://10.1.2.3/health' } };
/**
 * The entry listens where its environment variables tell it to, so the review environment can run
 * it although the declared health address can't be reached.
 */
const FILES = {
  'index.mjs': `import http from 'node:http';
    http.createServer((_, reply) => reply.end('ok')).listen(process.env.PORT, process.env.HOST);`,
  'index.html': '',
  'levels.html': '',
};

/** The review center, with the account of somebody who may review and nothing else. */
async function openReviews(t: TestContext, { market }: ReviewMarket, open = ''): Promise<Page> {
  const { headers } = await market.person('li@example.com', { market: 'reviewer' });
  const page = await openPage(t, `${market.url}/market/user/`);
  // The session cookie has to be in place before the console loads, so the page visits the market
  // first and goes to the console afterwards.
  await page.context().addCookies([{ name: 'qz_user', value: headers['x-davudov-token']!, url: market.url }]);
  await page.goto(`${market.url}/market/console/?reviewer=1#/reviews${open && `?open=${open}`}`);
  return page;
}

test('a reviewer tries a version out, confirms what no machine can, and publishes it', async (t) => {
  const reviews = await startReviews(t);
  const { upload, submit, stored } = reviews;
  await upload({ type: 'cs', manifest: { ...INTRANET, backend: { ...INTRANET.backend, entry: 'index.mjs' } } }, FILES);
  await submit();
  // The environment comes up some time after the submission, so its id is polled for before the
  // page is opened.
  await until('the environment of the review', async () => (await stored())?.reviewEnv?.envId);
  const page = await openReviews(t, reviews, 'pump-a@1.0.0');
  await says(page, '要由人确认后才能发布：后台可达性');
  await button(page, '通过并发布').click();
  await button(page.getByRole('dialog', { name: '确认通过并发布' }), '通过并发布').click();
  await says(page, /^硬关未过：.*后台可达性/);

  await button(page, '人工确认与审核环境').click();
  const dialog = page.getByRole('dialog', { name: '审核发布' });
  await dialog.getByText('运行中').waitFor();
  const environments = dialog.getByRole('link', { name: '打开环境控制台' });
  // The count is taken once the environment is shown as running, or a missing link would prove
  // nothing.
  assert.equal(await environments.count(), 0, 'it would sign out whoever has no right there');
  const { dataRoot } = reviews.market;
  // Relies on the reviewer being the first user in the list.
  const [reviewer] = await users.listUsers(dataRoot);
  await users.setServices(dataRoot, reviewer!.id, { services: { env: 'viewer' } });
  await page.reload();
  await button(page, '人工确认与审核环境').click();
  await environments.waitFor();
  await dialog.getByText('需确认 1').waitFor();
  await button(dialog, '通过并发布').click();
  await dialog.getByText(/^这一版有一关需要管理员确认/).waitFor();
  const reason = dialog.getByLabel(/^确认理由/);
  await reason.fill('已在现场试'); // one character short
  await button(dialog, '通过并发布').click();
  await dialog.getByText(/^这一版有一关需要管理员确认/).waitFor();
  // Five characters are refused and the version still waits; the sixth, added below, makes the
  // reason long enough.
  assert.equal((await stored())?.status, 'review');
  await reason.fill('已在现场试过');
  await dialog.getByText(/（管理员已确认：已在现场试过）$/).waitFor();
  // The second click must not decide again: the records further down have to be exactly one
  // submission and one approval.
  await button(dialog, '通过并发布').dblclick();
  await says(page, '已发布 pump-a@1.0.0');
  await says(page, 'pump-a 还没有公开：管理员在应用的「版本」里点「发布到线上」后，访客才能看到');
  await says(page, '当前没有待审版本');
  assert.equal(await page.getByText('已不在待审队列').count(), 0);
  assert.equal(new URL(page.url()).hash, '#/reviews');
  const { status, reviews: records } = (await stored())!;
  assert.deepEqual([status, records?.map(({ action }) => action)], ['published', ['submit', 'approve']]);
  assert.equal(records?.at(-1)?.acknowledgements?.[0]?.reason, '已在现场试过');
});

test('a version goes back with a comment, and nobody decides about one that waits no more', async (t) => {
  const reviews = await startReviews(t);
  const { upload, submit, review, stored } = reviews;
  for (const version of ['1.0.0', '1.1.0', '1.2.0']) {
    await upload({ version }, { 'index.html': version });
    await submit(version);
  }
  const page = await openReviews(t, reviews);
  await page.getByPlaceholder(/^搜索应用/).fill('v1.1.0');
  // Filtering takes a moment, so the other version has to be gone before a row is chosen.
  await page.getByRole('button', { name: /v1\.0\.0/ }).waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /v1\.1\.0/ }).click();
  // Without a box the defaults give 800 + 0, which is not below 800, so a button that isn't drawn
  // fails as well.
  const { y = 800, height = 0 } = (await button(page, '驳回退回开发版').boundingBox()) ?? {};
  assert.ok(y + height < 800, 'one has to scroll to decide');
  await button(page, '驳回退回开发版').click();
  await says(page, '驳回必须写意见');
  const comment = page.getByLabel('审核意见', { exact: true });
  assert.ok(await comment.evaluate((box) => box.matches(':focus')));
  await comment.fill('请补上车站');
  // The comment is written but not sent. Refreshing, probing again and clearing the search must
  // all leave it and the chosen version alone, because the rejection below goes through without
  // filling it in again.
  await button(page, '刷新').click();
  await button(page, '重跑探测').click();
  await page.getByPlaceholder(/^搜索应用/).fill('');
  await page.getByRole('button', { name: /v1\.2\.0/ }).waitFor();
  await button(page, '驳回退回开发版').click();
  await says(page, '已驳回 pump-a@1.1.0，退回开发版');
  await page.locator(':focus').getByText('v1.0.0').waitFor(); // who has waited longest
  assert.equal((await stored('1.1.0'))?.reviews?.at(-1)?.comment, '请补上车站');

  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await button(page, '通过并发布').waitFor();
  await page.keyboard.press('Tab');
  assert.ok(
    await button(page, '重跑探测').evaluate((one) => one.matches(':focus')),
    'the rest of the queue is in the way',
  );
  // Decides past the page, which still shows the version as waiting; its own approval then has to
  // be turned down by the state the market holds.
  await review('reject', { comment: '重复' });
  await button(page, '通过并发布').click();
  await button(page.getByRole('dialog'), '通过并发布').click();
  await says(page, '只有 review 状态可审核，当前 dev');
  await button(page, '刷新').click();
  await says(page, '该版本已不在待审队列（可能已审核或状态已变）');
  assert.equal((await stored())?.status, 'dev');
});
