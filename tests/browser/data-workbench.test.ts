/*
 * Drives the data service's admin page in a browser: approvals, keys, logs, connectors and the
 * catalogue. The tests prepare their state through the service's own interface, act on the page,
 * and check what it shows or what the service then answers. The page doesn't learn of such changes
 * by itself here, so a focus event, the refresh button or a change of view makes it load again.
 * Three tests use the service's own port and an administrator's token; the last goes through
 * `startDoor`, which plays the market and adds the token on the way.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import type { AppKeyRequest } from '#contracts/app-keys';
import { readJsonBody, replyJson } from '#server';
import {
  admin,
  PUMP,
  READ_ALL,
  startData,
  type TestDataService,
  writePackage,
} from '../../services/data/src/data-service.fixture.ts';
import { serve, until } from '../support.ts';
import { openPage } from './browser.ts';

const WRITE = { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 };
/**
 * Looked for in full in the name of a card and of a table row, so an id cut short would not be
 * found.
 */
const LONG = 'station-energy-and-ventilation-overview';

/** The workbench on the service's own port, with the token given. */
async function openWorkbench(t: TestContext, { url }: TestDataService): Promise<Page> {
  // Returns right after the click, without waiting for the data; callers wait for what they need.
  const page = await openPage(t, `${url}/data/admin/`);
  await page.getByLabel('管理员令牌').fill('admin-token');
  await page.getByRole('button', { name: '加载', exact: true }).click();
  return page;
}

/**
 * Exact, because 驳回 would otherwise match the button 确认驳回 too.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Not exact, because a tab's name may end with the number of things waiting, as in 写操作审批 1.
 */
const tab = (page: Page, name: string) => page.getByRole('tab', { name }).click();
/**
 * The same words may stand in several places, and a Playwright locator that matches more than one
 * element refuses to wait, hence `first`.
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

test('an administrator decides who gets which data, and which write is carried out', async (t) => {
  const service = await startData(t);
  // This key serves twice: it files the requests below, and its write access lets it ask for the
  // device writes that are held for approval.
  const { app } = await service.issue('operator-desk', {
    dataScopes: [{ system: 'BAS', deviceType: 'pump', dataDomains: ['controlCommand'], access: 'write' }],
  });
  // The app in the body is the one the data is for; it need not be the app whose key files the
  // request.
  const ask = (appId: string, purpose: string, category = 'attributes') => {
    const body = { appId, system: 'BAS', category, purpose, days: 30 };
    return service.send('POST', '/data/v1/requests', body, { ...app, 'x-user-email': 'li@station.example' });
  };
  await ask('pump-watch', '巡检时核对型号');
  // The markup in the purpose has to appear on the card as plain characters.
  await ask(LONG, '<b>统计</b>');

  // Opened without the helper, because entering the token is tested here too: none, a wrong one,
  // the right one.
  const page = await openPage(t, `${service.url}/data/admin/`);
  await says(page, '先填管理令牌并点「加载」');
  await page.getByLabel('管理员令牌').fill('wrong');
  await button(page, '加载').click();
  await page.locator('[data-state=forbidden]').waitFor();
  await page.getByLabel('管理员令牌').fill('admin-token');
  await button(page, '加载').click();
  assert.equal(await page.title(), '数据资产审批 · 工作台');

  const card = (name: string) => page.getByRole('article', { name });
  await card(LONG).getByText('<b>统计</b>').waitFor();
  // The request named no device type, so the card speaks of all devices.
  await card(LONG).getByText('设备特性（楼宇自动化 / 全部设备，只读）').waitFor();
  await card(LONG).getByRole('button', { name: '驳回' }).click();
  // Three characters, but one after trimming, so the minimum of two must be counted without the
  // spaces.
  await page.getByLabel('驳回原因').fill(' x ');
  await button(page, '确认驳回').click();
  await says(page, '至少填 2 个字');
  await page.getByLabel('驳回原因').fill('范围太大');
  await button(page, '确认驳回').click();
  await says(page, '已驳回');
  await card('pump-watch').getByRole('button', { name: '通过' }).click();
  await says(page, '已通过，数据权限已自动并入授权台账');
  await says(page, '没有待审批的申请');

  // Leaves the page with an outdated card: the request is filed and shown, then somebody else
  // decides it through the interface. The card must be visible before that decision, or the page
  // would never offer the buttons pressed next.
  const decidedElsewhere = async (appId: string, decision: string) => {
    const { id } = (await ask(appId, '换班时看一眼')).body.data;
    await page.evaluate(`dispatchEvent(new Event('focus'))`);
    await card(appId).waitFor();
    await service.send('POST', `/data/v1/requests/${id}/${decision}`, { actor: '王工' }, admin);
  };
  await decidedElsewhere('fan-watch', 'reject');
  await card('fan-watch').getByRole('button', { name: '通过' }).click();
  // The earlier decision stands, and the message names who made it and how it went. The opposite
  // pair, approved there and rejected here, follows.
  await says(page, '操作失败：王工 已处理这张申请单（已驳回）');
  await card('fan-watch').waitFor({ state: 'detached' });
  await decidedElsewhere('lift-watch', 'approve');
  await card('lift-watch').getByRole('button', { name: '驳回' }).click();
  await page.getByLabel('驳回原因').fill('用不到');
  await button(page, '确认驳回').click();
  await says(page, '驳回失败：王工 已处理这张申请单（已通过）');
  await card('lift-watch').waitFor({ state: 'detached' });

  await tab(page, '已处理');
  await page.getByRole('row', { name: /fan-watch .* 驳回 王工/ }).waitFor();
  await page.getByRole('row', { name: /lift-watch .* 通过 王工/ }).waitFor();
  // Whoever comes with just the token has no name of their own, so the log gives this general one.
  await page.getByRole('row', { name: `${LONG} · 楼宇自动化 / 设备特性 驳回 直连管理员` }).waitFor();
  await tab(page, '授权台账');
  await page.getByRole('row', { name: /pump-watch .*attributes/ }).waitFor();

  // A write through this capability is not carried out at once; it waits in the page's queue for
  // writes.
  const hold = (write: object = WRITE) =>
    service.send('POST', '/data/v1/capabilities/device.set_property/invoke', write, app);
  await hold();
  // The category is free text with two wishes in it. The page's warning names only the second as
  // unknown, so the first was understood.
  await ask('pump-watch', '看看抖不抖', '水位/液位、水泵振动数据');
  await page.evaluate(`dispatchEvent(new Event('focus'))`); // somebody comes back to the window
  await page.getByRole('tab', { name: /^写操作审批 ?1$/ }).waitFor();
  await tab(page, '待审批');
  await card('pump-watch').getByText('没有能力认得「水泵振动数据」：通过后也读不到任何数据。').waitFor();
  await card('pump-watch').getByRole('button', { name: '通过' }).click();
  await tab(page, '写操作审批');
  // The readable name comes first, then the capability with the raw code and value, so an approver
  // sees exactly what will be sent.
  await page.getByRole('cell', { name: 'A泵启停控制 → 1 device.set_property APumpStartStopControl = 1' }).waitFor();
  await page.getByRole('cell', { name: `示例站 潜污泵01-02 ${PUMP}` }).waitFor();
  // A double click must still send one write, which the count of the engine's writes confirms
  // below.
  await button(page, '批准并执行').dblclick();
  // An answer from the engine is not yet proof that the device has acted, and the page has to keep
  // the two apart.
  await says(page, /已下发，但引擎答复设备还没有执行：\{[\s\S]*"executed": false/);
  await says(page, '没有待审批');
  // The exact name shows that the number has gone from the tab along with the last entry.
  await page.getByRole('tab', { name: '写操作审批', exact: true }).waitFor();
  assert.equal(service.engine.writes().length, 1);
  await hold({ ...WRITE, value: '0\u202E1' });
  // Leaving the view and coming back makes the page fetch the queue again.
  await page.getByRole('link', { name: '连接器' }).click();
  await page.getByRole('link', { name: '数据权限审批' }).click();
  await says(page, 'APumpStartStopControl = 0\uFFFD1'); // not turned around, as 1 before 0
  // Stays set for the rest of the test, which also affects the rejection further down.
  service.engine.failing = 500;
  await button(page, '批准并执行').click();
  await says(page, /^失败：/);
  await hold();
  await button(page, '刷新').click();
  // The click needs a single matching button, so the write that failed has left the queue and only
  // the new one is there.
  await button(page, '驳回').click();
  await page.getByLabel('驳回原因').fill('现场有人');
  await button(page, '确认驳回').click();
  await says(page, `已驳回：${PUMP}`); // the engine that knows its name is away

  await hold();
  await button(page, '刷新').click();
  // The entry must be on the page before the service goes away, for nothing can be loaded
  // afterwards.
  await button(page, '批准并执行').waitFor();
  await service.kill();
  await button(page, '批准并执行').click();
  // With no answer, the page can't tell whether the write was done, so it asks for a look at the
  // device before anybody tries again.
  await says(page, /^失败：.*；写入可能已生效，请先核对设备状态$/);
});

test('a key is issued, used and revoked, and both logs tell of it', async (t) => {
  const service = await startData(t);
  const page = await openWorkbench(t, service);
  await tab(page, 'KEY 清单');
  await says(page, '没有生效中的 KEY（可勾选「显示已吊销」）');
  const issue = button(page, '签发 KEY');
  await issue.click();
  await says(page, '填应用 ID');
  await page.getByLabel('应用 ID').fill('pump-app');
  const scopes = page.getByLabel('数据范围 dataScopes');
  // The first text is not JSON and is caught as such. The second is JSON, but an empty list of
  // scopes is refused. Only the third leads to a key.
  for (const [text, answer] of [
    ['[{', 'dataScopes 不是合法 JSON'],
    ['[]', '签发失败：'],
    [JSON.stringify(READ_ALL), '已签发。明文只显示这一次。'],
  ] as const) {
    await scopes.fill(text);
    await issue.click();
    await says(page, answer);
  }
  const output = await page.locator('.output').innerText();
  // The plain key is shown this once, so it is taken from the output now; with the `m` flag the
  // pattern finds the line that consists of it alone.
  const app = { 'x-data-api-key': /^qzkey_\S+$/m.exec(output)![0] };
  assert.equal((await service.get('/data/v1/me', app)).body.data.appId, 'pump-app');
  await page.getByRole('row', { name: /pump-app 生效 .* 长期 不限 不限/ }).waitFor();

  await button(page, '吊销').click();
  // The dialog's button has the same name as the one in the table, so it is looked for inside the
  // dialog.
  await page.getByRole('dialog').getByRole('button', { name: '吊销' }).click();
  await says(page, 'KEY 已吊销');
  await page.getByLabel('显示已吊销').check();
  await page.getByRole('row', { name: /pump-app revoked/ }).waitFor();
  // A millionth of a day is about 86 milliseconds, so this key ends by itself almost at once. The
  // service's own check is awaited before the page is refreshed.
  const { keyId } = await service.issue('fan-app', { ttlDays: 1e-6 });
  const isOver = async () => (await service.get(`/data/v1/keys/${keyId}`, admin)).body.data.checks.expired;
  await until('the key has ended', isOver);
  await button(page, '刷新').click();
  await page.getByRole('row', { name: /fan-app 已到期/ }).waitFor();
  // The revoked key is refused, and this call leaves the one log entry with 403 that the filter
  // below must find. The earlier call to the same path succeeded.
  assert.equal((await service.get('/data/v1/me', app)).status, 403);

  // These calls come after the refused one, so its entry is no longer among the newest when the
  // log is opened.
  await Promise.all(Array.from({ length: 100 }, () => service.get('/data/v1/health')));
  await tab(page, '接口访问日志');
  await says(page, '最近 100 条');
  await page.getByLabel('路径含').fill('/me');
  await page.getByLabel('状态码').fill('403');
  await page.keyboard.press('Enter');
  await says(page, '共 1 条');
  await page.getByRole('row', { name: 'GET /data/v1/me 403' }).waitFor();
  // Waiting starts together with the click; begun after it, the wait could miss the download.
  const [file] = await Promise.all([page.waitForEvent('download'), button(page, '导出 CSV').click()]);
  assert.match(file.suggestedFilename(), /^access-log-\d{4}-\d\d-\d{8}\.csv$/);
  // The heading and one entry: the export keeps to the filter that is set.
  assert.equal(
    fs
      .readFileSync(await file.path(), 'utf8')
      .trim()
      .split('\n').length,
    2,
  );
  await tab(page, '能力审计');
  await button(page, '校验完整性').click();
  await says(page, /链完整 ✔\n记录 \d+ 条/);

  // A second key for the same app with a narrower scope. The ledger then shows the grant for
  // everything as replaced and the one for BAS as in force.
  await service.issue('pump-app', { dataScopes: [{ ...READ_ALL[0], system: 'BAS' }] });
  await tab(page, '授权台账');
  await page.getByRole('row', { name: /pump-app \*\/\* .* 已被替换$/ }).waitFor();
  await page.getByRole('row', { name: /pump-app BAS\/\* .* 生效$/ }).waitFor();

  await service.kill();
  await tab(page, '接口访问日志');
  await says(page, /^访问日志加载失败：/);
  // Rows loaded earlier stay on the page after a failed load, marked as older content.
  await says(page, /上面是之前的内容/);
});

test('connectors are looked at and tested, and the catalogue is kept', async (t) => {
  const bare = await startData(t);
  const packages = path.join(bare.folder, 'connectors/packages');
  // `health` is source text that becomes part of the written module, so each connector can answer
  // differently while both have the same catalogue.
  const driver = (health: string) => `export const createDriver = () => ({
    health: () => (${health}), catalog: () => ({ count: 3, online: 2, asOf: '2026-01-01' }) });`;
  writePackage(packages, 'bas-rest', driver('{ ok: true, status: 200 }'));
  writePackage(packages, 'far-away', driver("{ ok: false, code: 'upstream_down', error: '上游不可达' }"));
  // The packages are there only for a service started after they were written. What the restart
  // returns replaces the old values, and the rest, such as the folder, is kept.
  const service = { ...bare, ...(await bare.restart()) };
  const page = await openWorkbench(t, service);
  await page.getByRole('link', { name: '连接器' }).click();
  await says(page, /个连接器 · 正常 1\/2 · 探测于/);
  const row = (name: string | RegExp) => page.getByRole('row', { name });
  // The `\1` repeats the first number, so every probe has succeeded, however many there were.
  await row(/bas-rest@1.0.0 lconn（子进程） 已接入 HTTP 200 .* 成功率 (\d+)\/\1/).waitFor();
  await row(/far-away.* 失败 upstream_down · \d+ ms · 上游不可达/).waitFor();
  await row(/bas-rest/)
    .getByRole('button', { name: '测试连接' })
    .click();
  await says(page, '最近一次测试连接：bas-rest');
  // The same check, now with at least two probes, such as 2/2 or 10/10: the test of the connection
  // was counted.
  await row(/bas-rest.* 成功率 ([2-9]|\d\d)\/\1/).waitFor();
  await row(/bas-rest/)
    .getByRole('button', { name: '查看配置' })
    .click();
  await says(page, '3 台设备 · 在线 2');
  await page.keyboard.press('Escape');

  await page.getByRole('link', { name: '数据接入' }).click();
  await page.getByRole('table', { name: '接入源清单' }).getByText('bas-rest').first().waitFor();
  await page.getByLabel('系统').fill('GPS');
  await button(page, '新建草稿').click();
  await says(page, '系统和名称必填');
  await page.getByLabel('名称').fill('一号泵');
  // Three parts, of which readers of the catalogue get the connector and the device code, as the
  // comparison after publishing shows.
  await page.getByLabel('引用设备').fill(`far-away:${PUMP}:rest`);
  await button(page, '新建草稿').click();
  await says(page, '目录草稿已创建');
  // Reads the catalogue with an ordinary app's key, not as administrator, so it tells what apps
  // can see: a published entry, but no draft.
  const shown = async () => {
    const { entries } = (await service.get('/catalog/v1/entries', await keyOf(service))).body.data;
    return entries.map(({ name, refs }: { name: string; refs: object[] }) => [name, refs]);
  };
  const entries = page.getByRole('table', { name: '目录管理' });
  await entries.getByRole('button', { name: '发布' }).click();
  await entries.getByText('已发布').waitFor();
  assert.deepEqual(await shown(), [['一号泵', [{ connectorId: 'far-away', deviceCode: PUMP }]]]);
  await button(page, '刷新').first().click();
  // The entry is listed as failed because the connector it refers to reports itself as down.
  await page
    .getByRole('table', { name: '接入源清单' })
    .getByRole('row', { name: /一号泵 .* 失败/ })
    .waitFor();
  await entries.getByRole('button', { name: '下架' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '下架' }).click();
  await entries.getByText('草稿').waitFor();
  assert.deepEqual(await shown(), []);
});

/**
 * Issues a new key at each call and returns it as the headers to send.
 */
async function keyOf(service: TestDataService) {
  return (await service.issue('reader')).app;
}

test('through the market nobody handles a token, and apps ask for keys in the same queue', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('desk');
  // The same app as in the market's own request for a key, so two cards with one name will stand
  // in the queue.
  const wish = { appId: 'pump-watch', system: 'BAS', category: 'level', purpose: '看水位' };
  await service.send('POST', '/data/v1/requests', wish, { ...app, 'x-user-email': 'li@station.example' });
  const door = await startDoor(t, service);
  const page = await openPage(t, `${door.url}/data/admin/`);
  await says(page, '已登录：王工（数据审批人）');
  assert.equal(await page.getByText('管理员令牌').count(), 0);
  const card = page.getByRole('article', { name: '水泵看板' });
  await card.getByText('控制下发（楼宇自动化 / 潜污泵，可控制（需审批））').waitFor();
  await card.getByText('应用现有的授权（2030-01-09 到期）也改为这个期限：').waitFor();
  await card.getByText('实时点位（楼宇自动化 / 潜污泵，只读）').waitFor();
  await card.getByText('应用数据授权').waitFor();
  assert.equal(await card.count(), 2);
  // Both cards are there, so the one for the key is picked by its text. Once it is gone, the bare
  // name is enough for the other.
  await card.filter({ hasText: '应用数据授权' }).getByRole('button', { name: '通过' }).click();
  await says(page, '已通过，KEY 已自动签发（k_012345…）');
  await card.getByRole('button', { name: '通过' }).click();
  await says(page, '没有待审批的申请');
  await tab(page, '已处理');
  // This is the request kept by the data service. The page sent no name with its approval; the
  // door put it in.
  await page.getByRole('row', { name: /水泵看板 · 楼宇自动化 \/ 实时点位 通过 王工/ }).waitFor();
  // The door refuses the list of connectors, so the page falls back to those that catalogue
  // entries refer to. This entry gives it one.
  const entry = { system: 'BAS', name: '一号泵', kind: 'device', refs: [{ connectorId: 'duv-pump' }] };
  await service.send('POST', '/data/v1/catalog/entries', entry, admin);
  await page.getByRole('link', { name: '连接器' }).click();
  await says(page, '1 个连接器（目录引用）');
  await button(page, '查看配置').click();
  await says(page, '一号泵（BAS · 设备 · draft）');
  await page.keyboard.press('Escape');

  // The door checks this at each request, so the next thing the page loads is refused and it goes
  // to the login.
  door.signedIn = false;
  await page.getByRole('link', { name: '数据权限审批' }).click();
  await page.waitForURL('**/data/admin/login');
});

/** The market as this page sees it: it knows who is signed in, and adds the service's token to each call. */
async function startDoor(t: TestContext, service: TestDataService) {
  const level = { system: 'BAS', deviceType: 'pump', dataDomains: ['level'], access: 'read' };
  // Shared by the answers below and changed by the approval, after which the list of pending
  // requests is empty while the full one still has it.
  const wish: Partial<AppKeyRequest> = {
    id: 'req_1',
    appId: 'pump-watch',
    requester: 'dev@station.example',
    purpose: '远程启停',
    days: 30,
    status: 'pending',
    createdAt: new Date().toISOString(),
    dataScopes: [{ system: 'BAS', deviceType: 'pump', dataDomains: ['controlCommand'], access: 'write' }],
    kept: { dataScopes: [level], expiresAt: '2030-01-09T08:00:00.000Z' },
  };
  // Keyed by method and path without the market's prefix. The values are functions, so each call
  // sees the current state of the request.
  const api: Record<string, () => object> = {
    'GET data-approval/me': () => ({ ok: true, actor: { name: '王工', roleLabel: '数据审批人' } }),
    'GET apps/pump-watch': () => ({ name: '水泵看板' }),
    'GET app-key-requests?status=pending': () => ({ requests: wish.status === 'pending' ? [wish] : [] }),
    'GET app-key-requests?status=all': () => ({ requests: [wish] }),
    'POST app-key-requests/req_1/approve': () => {
      const decidedAt = new Date().toISOString();
      Object.assign(wish, { status: 'approved', decidedAt, decidedBy: '王工' });
      return { ok: true, keyId: 'k_0123456789' };
    },
  };
  const door = { url: '', signedIn: true };
  door.url = await serve(t, async (req, res) => {
    const address = req.url!;
    // Has to come before the check of the session, or somebody signed out could not reach the
    // login either.
    if (address === '/data/admin/login') return res.end('login');
    if (!door.signedIn) return replyJson(res, 401, { error: 'login_required' });
    // The browser must not send an administrator's token itself; it is added further down, on the
    // way to the service.
    assert.equal(req.headers['x-data-admin'], undefined);
    if (address === '/data/admin/') return res.end(throughMarket((await service.get(address)).body));
    // An older data service lets only keys look at connectors.
    if (address === '/market/data-admin/v1/connectors') return replyJson(res, 401, { reason: 'data_key_missing' });
    // The market's own answers go first. `data-approval/me` would otherwise fit the second form of
    // the rewriting below and be sent on to the service.
    const known = api[`${req.method} ${address.replace('/market/api/v1/', '')}`];
    if (known) return replyJson(res, 200, known());
    // Two forms lead to the service: `/market/data-admin/v1/requests` and
    // `/market/api/v1/data-requests` both become `/data/v1/requests`. The second form uses up the
    // text before the name, slash included, so its replacement ends with one.
    const target = address.replace(/^\/market\/(data-admin\/v1|api\/v1\/data-)/, (_, way) =>
      way.endsWith('-') ? '/data/v1/' : '/data/v1',
    );
    const sent = req.method === 'GET' ? undefined : await readJsonBody(req, 1 << 20);
    // The name is spread last and so replaces any the page may send: who decides follows from the
    // session, not from the body.
    const body = sent?.ok ? { ...(sent.value as object), actor: '王工' } : undefined;
    const reply = await service.send(req.method!, target, body, admin);
    replyJson(res, reply.status, reply.body);
  });
  return door;
}

/** What the market makes of the page: without the entry for tokens, and told that somebody has signed in. */
function throughMarket(page: string): string {
  // Both patterns are lazy, so the cut ends at the first closing marker and keeps the page behind
  // it.
  const bare = page.replace(/<!--\s*LEGACY_TOKEN_UI_START\b[\s\S]*?<!--\s*LEGACY_TOKEN_UI_END\s*-->/, '');
  const snippet = '<script>window.__DAVUDOV_SSO__=true;</script>';
  // Fails at once if the markers were not found, since the page would then keep its token entry
  // and the test would prove nothing.
  assert.ok(bare.length < page.length && !page.includes(snippet));
  // Placed just before the end of the head, so the flag is set before any script in the body runs.
  return bare.replace(/<\/head\s*>/i, (end) => snippet + end);
}
