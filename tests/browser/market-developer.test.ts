/*
 * Follows one developer in the browser from registration through a first upload and its rejection
 * to a request for a larger quota. What a developer can't do alone, such as approving the account,
 * granting the right to publish and reviewing the version, is done through the API between the
 * page's steps. Packages are built from the demo app and sent through the upload form. The order
 * matters: approval comes before the sign-in, the right before the upload, and the first app uses
 * up the quota that the second one then lacks.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { buildZip } from '#artifact';
import { codeRoot } from '#common';
import { API, admin, PASSWORD, startMarket } from '../market/market.ts';
import { openPage } from './browser.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

/** The example app, under another name or version. */
function example(about: Record<string, unknown> = {}): Buffer {
  const folder = path.join(codeRoot, 'services/market/demo/pump-card');
  // The later spread wins: { appId: 'fan-card' } replaces that one field and keeps the rest of the
  // demo's manifest.
  const manifest = { ...JSON.parse(fs.readFileSync(path.join(folder, 'manifest.json'), 'utf8')), ...about };
  return buildZip([
    { name: 'manifest.json', data: Buffer.from(JSON.stringify(manifest)) },
    { name: 'index.html', data: fs.readFileSync(path.join(folder, 'index.html')) },
  ]);
}

/**
 * Returns after the click without waiting for an answer, so it serves refused uploads too. The
 * default file name has a capital extension and no MIME type, and the page has to accept it all
 * the same.
 */
async function upload(page: Page, appId: string, version: string, bytes: Buffer, name = 'card.ZIP'): Promise<void> {
  await page.getByLabel('应用标识 appId').fill(appId);
  await page.getByLabel('版本号').fill(version);
  await page.locator('dialog input[type=file]').setInputFiles({ name, mimeType: '', buffer: bytes });
  await button(page, '上传').click();
}

test('a developer registers, signs in, publishes an app and asks for more', async (t) => {
  // The packages built here hold just a manifest and a page, with no signature, so the market has
  // to be told to take them.
  const market = await startMarket(t, { MARKET_ALLOW_UNSIGNED: '1' });
  const page = await openPage(t, `${market.url}/market/dev/`);
  await says(page, '请先在Tarnello 账号登录');
  await page.getByRole('link', { name: '去登录 / 注册Tarnello 账号' }).click();
  await page.getByRole('tab', { name: '注册' }).click();
  await page.getByLabel('邮箱').fill('li@example.com');
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await page.getByLabel('确认密码').fill(PASSWORD);
  await button(page, '注册').click();
  await says(page, '注册申请已提交');
  const { users } = (await market.get(`${API}/users`, admin)).body;
  const { id } = users.find(({ email }: { email: string }) => email === 'li@example.com');
  // The account is approved twice, as ops and as admin, before the sign-in is tried.
  for (const as of ['ops', 'admin']) await market.send('POST', `${API}/users/${id}/approve`, { as }, admin);
  // The address isn't typed again, so the form must have kept it from the registration.
  await page.getByLabel('密码', { exact: true }).fill(PASSWORD);
  await button(page, '登录').click();
  await page.getByRole('heading', { name: '还没有开发者权限' }).waitFor();
  assert.equal(new URL(page.url()).search, '', 'the code for the client is gone from the address');

  await market.send('POST', `${API}/users/${id}/services`, { services: { market: 'developer' } }, admin);
  await page.reload();
  await says(page, '已用 0/1 个应用 · 环境 公共环境（默认）');
  await button(page, '上传 .vapp').last().click();
  // Three faults in one click: a capital in the appId, a version with two parts, and a .tar that
  // doesn't count as a chosen package. The messages must all appear together.
  await upload(page, 'Ab', '1.0', Buffer.from(''), 'card.tar');
  for (const text of ['appId 只能是小写字母开头、含 a-z0-9-，2–39 位', '版本号要形如 1.0.1', '先选一个 .vapp 文件']) {
    await says(page, text);
  }
  // The form says 1.0.1 while the demo's manifest says 1.0.0, so the upload is refused. With 1.0.0
  // in the form the same package passes.
  await upload(page, 'pump-card', '1.0.1', example());
  await says(page, /^上传失败：.*（.*manifest_version_mismatch.*）$/);
  await button(page, '移除').click();
  await upload(page, 'pump-card', '1.0.0', example());
  await says(page, '上传成功：pump-card@1.0.0（开发版，接着点「提交审核」）');
  const row = page.getByRole('row', { name: /水泵运行卡片/ });
  await row.getByText(/^\d\.\d KB$/).waitFor();
  const [{ updatedAt }] = (await market.get(`${API}/admin/apps`, admin)).body.apps;
  // The 'sv' locale writes 2026-11-01 08:00:00, and the first 16 characters keep it down to the
  // minute. The fixed time zone makes the result independent of the machine that runs the test.
  await row.getByText(new Date(updatedAt).toLocaleString('sv', { timeZone: 'Asia/Shanghai' }).slice(0, 16)).waitFor();
  await page.context().clearCookies({ name: 'qz_dev' }); // the account's session lasts longer
  // With that cookie gone the submission must still succeed without a sign-in, and the double
  // click must leave the version waiting with no button to submit it again.
  await row.getByRole('button', { name: '提交审核' }).dblclick();
  await row.getByText('等待审核').waitFor();
  assert.equal(await row.getByRole('button', { name: '提交审核' }).count(), 0);

  // The reviewer's markup has to appear literally, both in the row and in the list of versions.
  const comment = '<b>水位</b>没有单位';
  const review = { appId: 'pump-card', version: '1.0.0', decision: 'reject', comment };
  assert.equal((await market.send('POST', `${API}/review`, review, admin)).status, 200);
  await page.reload();
  await row.getByText(`驳回：${comment}`).waitFor();
  await row.getByRole('button', { name: '版本' }).click();
  await page.getByRole('dialog', { name: '版本列表' }).getByText(`reject：${comment}`).waitFor();
  await page.keyboard.press('Escape');

  await says(page, '额度已用完，可申请更多');
  await button(page, '上传 .vapp').click();
  await upload(page, 'fan-card', '1.0.0', example({ appId: 'fan-card' }));
  // pump-card takes up the single place, so an app with another id is refused.
  await says(page, /（已占 1\/1）$/);
  await button(page, '取消').click();
  const wanted = page.getByLabel('需要的应用数');
  // The form suggests one more than the present quota of 1.
  assert.equal(await wanted.inputValue(), '2');
  // 2.5 is no whole number and 51 is above the limit of 50; 4 is accepted.
  for (const [number, text] of [
    ['2.5', '申请数量至少 2 个'],
    ['51', '申请应用数需为 2–50 的整数'],
    ['4', '已提交，等管理员审批（通过后额度与环境 ID 会更新）'],
  ] as const) {
    await wanted.fill(number);
    await button(page, '提交申请').click();
    await says(page, text);
  }
  await says(page, /申请 4 个 → 待审批/);
  await button(page, '退出').click();
  await says(page, '已退出开发者后台');
});
