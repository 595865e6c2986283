/*
 * Walks through the workbench as administrator, developer, reviewer and stranger, each with the
 * session cookies that decide what is shown. Every test starts its own market together with an
 * environment service, and a view often combines both, which is why the tests change, restart or
 * kill the environment service between steps. Results are checked on the page first and then,
 * where it matters, in the store or the service. Double clicks are deliberate: a repeated press
 * must not act twice.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { putArtifact, readMeta } from '../../services/market/src/store.ts';
import type { TestMarket } from '../market/market.ts';
import { developer } from '../market/people.ts';
import { startProduction } from '../market/production.ts';
import { packed } from '../market/uploads.ts';
import { newVersion } from '../market/versions.ts';
import { openPage } from './browser.ts';

const OPS = { user: 'ops', password: 'ops pass 1' };
const settings = { MARKET_OPS_PASS: OPS.password, MARKET_ALLOW_UNSIGNED: '1' };

/** The workbench, with the sessions that these cookies stand for. */
async function openCenter(t: TestContext, market: TestMarket, cookies: string, place = ''): Promise<Page> {
  const page = await openPage(t, `${market.url}/market/enter/`);
  // Expects the form of a Cookie header, name=value pairs parted by a semicolon and a space, so
  // several sessions can be joined into one string.
  const all = cookies.split('; ').map((cookie) => cookie.split('=') as [string, string]);
  // The cookies must be in place before the workbench is opened below, because it asks who is
  // there as it loads.
  await page.context().addCookies(all.map(([name, value]) => ({ name, value, url: market.url })));
  await page.goto(`${market.url}/market/assets/center/index.html${place}`);
  return page;
}

async function operator(market: TestMarket): Promise<string> {
  const { headers } = await market.send('POST', '/market/api/v1/console/login', OPS);
  // Keeps only name=value of the first cookie; its attributes, after the semicolon, don't belong
  // in a Cookie header.
  return headers.getSetCookie()[0]!.split(';')[0]!;
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const link = (page: Page, name: string) => page.getByRole('link', { name, exact: true }).first();
/**
 * Hidden matches are filtered out before the first is taken; otherwise the wait could hang on text
 * that is in the page but not shown.
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();
/**
 * Changes only the fragment, so the running page has to follow without being loaded again.
 */
const go = (page: Page, hash: string) => page.evaluate((to) => location.assign(to), hash);

test('an administrator finds an app among a thousand, sees what blocks it, and settles that', async (t) => {
  const { market, environments, publish, produce } = await startProduction(t, { simulated: true, settings });
  await publish('1.0.0');
  const envId = await produce('城西站-水泵-01');
  // Together with the pump this makes the 1000 apps that the list must count.
  const fans = Array.from({ length: 999 }, (_, at) =>
    newVersion({ appId: `fan-${at}`, manifest: { name: `风机 ${at}` } }),
  );
  await Promise.all(fans.map((fan) => putArtifact(market.dataRoot, fan, Buffer.from('x'))));
  // as environments are that were made before they had types
  const file = path.join(environments.folder, 'services/var/envsvc/vms.json');
  // A string pattern replaces only its first occurrence, and there is just one environment at this
  // point. The restart that follows makes the service start from the edited file.
  fs.writeFileSync(file, fs.readFileSync(file, 'utf8').replace('"envType": "prod"', '"envType": null'));
  await environments.restart();

  const page = await openCenter(t, market, await operator(market));
  await says(page, '应用总数');
  await link(page, '应用管理').click();
  await says(page, '共 1000 个应用 · 四类状态分列，互不合并');
  // The spaces are trimmed: the address holds q=pump.
  await page.getByPlaceholder('搜索 appId / 名称').fill(' pump ');
  await page.keyboard.press('Enter');
  await says(page, '共 1 个应用 · 四类状态分列，互不合并');
  assert.equal(new URL(page.url()).hash, '#/apps?q=pump');
  await page.getByRole('row', { name: '泵', exact: true }).press('Enter');

  await says(page, /^· 有环境还没分类/);
  await link(page, '去环境总览设置类型').click();
  await says(page, /^有 1 个环境未分类/);
  await button(page, '设置类型').click();
  const dialog = page.getByRole('dialog', { name: '设置环境类型 · 城西站-水泵-01' });
  const save = dialog.getByRole('button', { name: '保存' });
  // Matches only while the button is disabled, so waiting for it means locked, and waiting for it
  // to be detached means that saving is possible.
  const locked = dialog.getByRole('button', { name: '保存', disabled: true });
  const sure = dialog.getByLabel('我确认这是生产环境（prod 必须二次确认）');
  assert.equal(await sure.isVisible(), false);
  await dialog.getByLabel('环境类型').selectOption('prod');
  await locked.waitFor();
  // Any type but production needs no confirmation, so the lock must open without the box being
  // ticked.
  await dialog.getByLabel('环境类型').selectOption('test');
  await locked.waitFor({ state: 'detached' });
  await dialog.getByLabel('环境类型').selectOption('prod');
  await sure.check();
  // Taking the tick away locks the button again, so the confirmation counts as it stands at the
  // moment of saving.
  await sure.uncheck();
  await locked.waitFor();
  await sure.check();
  await save.click();
  await says(page, '已设为 prod 生产');
  // The button is offered for environments without a type, and none is left.
  await button(page, '设置类型').waitFor({ state: 'detached' });
  assert.equal(new URL(page.url()).hash, '#/env');
  assert.equal((await environments.ask('GET', `/env/vms/${envId}`)).body.data.envType, 'prod');

  await button(page, '新建环境').click();
  await page.getByLabel('环境类型（手选，系统不推断）').selectOption('staging');
  // A row is clicked by name right after this, and such a click fails if two rows match, so a
  // second environment from the double click would be noticed.
  await button(page, '创建').dblclick();
  await says(page, '已创建环境（staging 预发）');
  await page.getByRole('row', { name: '未命名环境' }).click();
  await says(page, '还没有发布');

  await go(page, '#/apps/pump');
  // With the type settled, the earlier obstacle gives way to the next: production isn't running
  // the latest version.
  await says(page, /^· 生产环境没有在跑最新版本/);
  await go(page, '#/my');
  await says(page, '当前是管理员会话');
  await go(page, '#/nowhere/else');
  // An unknown address is repeated to the visitor, without its leading slash.
  await says(page, '#nowhere/else');
});

test('a developer learns why a version came back, uploads the next one and sends it in', async (t) => {
  const { market, publish } = await startProduction(t, { simulated: true, settings });
  const { id, cookie } = await developer(market, 'li@example.com');
  const rejected = { at: '2027-01-01T00:00:00Z', by: 'ops', action: 'reject', comment: '请补上车站' } as const;
  // Back in development, with the rejection as its only review, so the reason has to be found
  // there.
  await publish('1.0.0', '', { status: 'dev', publishedAt: null, ownerId: id, reviews: [rejected] });
  const page = await openCenter(t, market, cookie);
  await link(page, '去处理').click();
  await says(page, '请补上车站');
  assert.equal(new URL(page.url()).hash, '#/my/pump?tab=review');
  await link(page, '看怎么申请环境').click();
  await says(page, '算力环境请在客户端的「我的算力」里查看与申请');

  await go(page, '#/my/pump?tab=versions');
  const upload = button(page, '上传');
  const version = page.getByLabel('版本号');
  // Each text gets past the check before it: 1.1 is malformed, 1.0.0 is well formed but not newer,
  // and 1.0.1 is right but has no file yet.
  for (const [text, answer] of [
    ['1.1', '版本号不合法：需要 x.y.z'],
    ['1.0.0', '版本号必须大于当前最新 1.0.0'],
    ['1.0.1', '请选择 .vapp / .zip 文件'],
  ] as const) {
    await version.fill(text);
    await upload.click();
    await page.getByText(answer, { exact: true }).waitFor();
  }
  const buffer = packed('pump', '1.0.1');
  await page.locator('input[type=file]').setInputFiles({ name: 'pump.vapp', mimeType: 'application/zip', buffer });
  // Leaves the tab and comes back. Version and file must both survive, since the upload that
  // follows works without choosing the file again.
  await link(page, '审核').click();
  await link(page, '版本').click();
  assert.equal(await version.inputValue(), '1.0.1');
  await upload.click();
  await says(page, '已上传 v1.0.1');
  await page.getByRole('cell', { name: 'v1.0.1' }).waitFor();
  await link(page, '概览').click();
  await button(page, '提交审核').dblclick();
  await says(page, '已送审 v1.0.1');
  await says(page, '已有版本在审核中，等结论后再送审');
  // The double click has sent the version in once: a second submission would have left a second
  // entry.
  assert.equal((await readMeta(market.dataRoot, 'pump', '1.0.1'))?.reviews?.length, 1);

  await go(page, '#/reviews');
  // The review centre is closed to a developer, who is led back to their own apps.
  await says(page, '需要更高权限');
  await link(page, '去我的应用 →').click();
  await says(page, /^开发者 li/);
});

test('a reviewer begins with what waits, and sends a version back with a comment', async (t) => {
  const { market, publish } = await startProduction(t, { simulated: true, settings });
  const submitted = { at: '2027-01-01T00:00:00Z', by: 'li', action: 'submit', comment: '' } as const;
  // Two versions wait, so the test can tell whether rejecting one touches the other.
  for (const version of ['1.0.0', '1.1.0']) await publish(version, '', { status: 'review', reviews: [submitted] });
  const { headers } = await market.person('wang@example.com', { market: 'reviewer' });
  const page = await openCenter(t, market, `qz_user=${headers['x-davudov-token']}`);
  await page.getByRole('link', { name: /pump@1\.0\.0/ }).click();
  const comment = page.getByLabel('审核意见');
  // A single space counts as no comment; the refusal then puts the focus into the box that has to
  // be filled.
  await comment.fill(' ');
  await button(page, '驳回').click();
  await says(page, '驳回必须写审核意见');
  assert.ok(await comment.evaluate((box) => box.matches(':focus')));
  await comment.fill('请补上车站');
  await button(page, '驳回').dblclick();
  await says(page, '已驳回，意见已回写开发者');
  // One is left of two, so the second click did not reject the next version in line.
  await says(page, '待审 1 个 · 审核员/管理员可操作');
  await page.getByRole('link', { name: /pump@1\.0\.0/ }).waitFor({ state: 'detached' });
  assert.equal((await readMeta(market.dataRoot, 'pump', '1.0.0'))?.reviews?.at(-1)?.comment, '请补上车站');
  // The link names an app but no version, so there is no review to open.
  await go(page, '#/reviews?open=pump');
  await says(page, /^审核详情不可用：/);
  await go(page, '#/env');
  await says(page, '审核员视图只开放总览与审核中心');
});

test('without the environment service nobody is told that something is not deployed', async (t) => {
  const { market, environments, publish, produce } = await startProduction(t, { simulated: true, settings });
  const { id, cookie } = await developer(market, 'li@example.com');
  await publish('1.0.0', '', { ownerId: id });
  // The app is really deployed before the service goes down, so a claim that it isn't would be
  // false and not merely early.
  const envId = await produce('城西站-水泵-01');
  await environments.kill();
  // Both sessions in one browser, so that the administrator's and the developer's views can be
  // visited in turn.
  const page = await openCenter(t, market, `${await operator(market)}; ${cookie}`);
  const views: [hash: string, text: string | RegExp][] = [
    ['#/overview', /^环境段不可达（stale）/],
    ['#/apps', '部署 状态未知'],
    ['#/apps/pump', '环境不可达（不猜）'],
    ['#/apps/pump?tab=deploy', /^部署状态未知：环境服务不可达/],
    ['#/my', '部署 状态未知'],
    ['#/my/pump?tab=deploy', /^部署状态未知：环境服务不可达/],
    ['#/env', /^环境服务不可达（env_unreachable）/],
    [`#/env/${envId}`, /^这不是"环境不存在"/],
  ];
  for (const [hash, text] of views) {
    await go(page, hash);
    // The expected text comes first, because the count below doesn't wait and would be zero on a
    // page still loading.
    await says(page, text);
    assert.equal(await page.getByText('部署 未部署').count(), 0, hash);
  }
  await environments.restart();
  await go(page, '#/apps/pump');
  // Once the service answers again the true state returns, without a reload of the page.
  await says(page, '部署 已部署');
});

test('whoever is not signed in is shown where to do so', async (t) => {
  const { market } = await startProduction(t, { simulated: true });
  // Opened without any cookies, so the page has no session to go by and must point to the existing
  // sign-in.
  const page = await openPage(t, `${market.url}/market/assets/center/index.html#/apps`);
  await says(page, '应用中心复用现有身份（管理员 /market/console/，开发者 /market/dev/），不另设登录。');
  assert.equal(await link(page, '去管理员登录 →').getAttribute('href'), '/market/console/');
});
