/*
 * Drives the environment console in a browser against an environments service started for each
 * test. The tests act through the page and wait for the message each step should bring, while
 * direct calls to the service prepare state or confirm what the page claims. Steps within a test
 * build on one another: environments, snapshots, registered packages and form values left by one
 * step are used by later ones. Two tests also restart the service, one to add a setting and one to
 * bring it back after a kill.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { startUpstream } from '../doubles/upstream.ts';
import { packApp, startEnvironments, type TestEnvironments, TOKEN } from '../environments.ts';
import { openPage } from './browser.ts';

/** The console as the market's door shows it, which adds the token. */
const openConsole = (t: TestContext, { url }: TestEnvironments, place = '') =>
  openPage(t, `${url}/env/console/${place}`, { extraHTTPHeaders: { 'x-env-token': TOKEN } });

const go = (page: Page, view: string) => page.getByRole('link', { name: view, exact: true }).click();
const part = (page: Page, name: string) => page.getByRole('region', { name, exact: true });
/**
 * The exact match matters: a loose search for 确认 would also find 确认回滚.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * A text may occur several times on the page, and waiting on a locator with more than one match
 * would throw without first().
 */
const says = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

test('an operator creates environments, runs them, goes back and removes them', async (t) => {
  const service = await startEnvironments(t);
  const page = await openConsole(t, service, '#/env');
  assert.equal(await page.title(), '环境 · 环境管理台');
  await says(page, '还没有环境。点击右上角「创建环境」创建第一台。');
  await button(page, '创建环境').click();
  // A locator is looked up anew at each use, so this one serves the create, snapshot and delete
  // dialogs in turn.
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('内存（MB）').fill('');
  await dialog.getByRole('button', { name: '创建环境' }).click();
  await says(page, 'CPU、内存、磁盘必须是正数');
  // This value is a valid number, so it passes the form's own check and is refused for exceeding
  // the quota. The dialog has to stay open after both refusals, as the next step fills the same
  // field.
  await dialog.getByLabel('内存（MB）').fill('9999999');
  await dialog.getByRole('button', { name: '创建环境' }).click();
  await says(page, /^创建失败：超额：memMB/);
  await dialog.getByLabel('内存（MB）').fill('256');
  // A double click must still create a single environment, which the total of 1 below confirms.
  await dialog.getByRole('button', { name: '创建环境' }).dblclick();
  await says(page, /^环境已创建：vm_/);
  await says(page, '共 1 台 · 运行 0 · 停止 1');

  const row = page.getByRole('row', { name: '未命名环境' });
  const act = (name: string) => row.getByRole('button', { name }).click();
  assert.ok(await row.getByRole('button', { name: '停止' }).isDisabled());
  await act('启动');
  await says(page, '环境已启动');
  await says(page, '共 1 台 · 运行 1 · 停止 0');
  assert.ok(await row.getByRole('button', { name: '启动' }).isDisabled());
  // No snapshot exists yet, so this first rollback has to fail; the same action succeeds once a
  // snapshot has been made.
  await act('回滚');
  await button(page, '确认回滚').click();
  await says(page, '回滚失败：没有可用快照');
  await act('快照');
  assert.equal(await dialog.getByLabel('备注').inputValue(), '运维台手动快照');
  await dialog.getByRole('button', { name: '创建快照' }).click();
  await says(page, /^已创建快照 snap_/);
  await act('回滚');
  await button(page, '确认回滚').click();
  await says(page, '已回滚到最近快照');

  await act('删除');
  // The delete dialog opens with the focus on cancel, so a stray Enter deletes nothing, and Escape
  // gives the focus back to the button that opened it.
  assert.equal(await page.locator(':focus').innerText(), '取消');
  await page.keyboard.press('Escape');
  assert.equal(await page.locator(':focus').innerText(), '删除');
  // Asks the service itself, since the page alone could not prove that cancelling left the
  // environment in place.
  assert.equal((await service.ask('GET', '/env/vms')).body.data.count, 1);
  await act('删除');
  await dialog.getByRole('button', { name: '删除环境' }).click();
  await says(page, '环境已删除');
  await says(page, '还没有环境。点击右上角「创建环境」创建第一台。');
});

test('a registered package is released, and a release that fails says at which step and why', async (t) => {
  const service = await startEnvironments(t, { ENV_ENVIRONMENT_ID: 'station' });
  await service.create({ name: '第一台' });
  // The release goes to the second environment, so a list that falls back to its first entry after
  // reloading would be noticed below.
  const second = await service.create({ name: '第二台' });
  const page = await openConsole(t, service, '#/builds');
  const builds = part(page, '登记制品');
  await button(page, '登记制品').click();
  await says(page, '请填写制品文件路径或远程 URL');
  await builds.getByLabel('制品文件路径').fill(packApp(t, '1.2.0'));
  await button(page, '登记制品').click();
  await builds.getByText(/^已登记：bld_/).waitFor();
  // Registering the same package again has to return the existing entry rather than fail or add
  // another.
  await button(page, '登记制品').click();
  await builds.getByText(/（已存在，幂等返回）$/).waitFor();
  await button(page, '填入发布').click();

  const order = part(page, '发布表单');
  const vm = order.getByLabel('环境');
  // Focus in a select shows that the release form has opened, so the address and the filled-in
  // appId can be read at once.
  await page.locator('select:focus').waitFor();
  assert.match(page.url(), /#\/release$/);
  assert.equal(await order.getByLabel('appId').inputValue(), 'pump');
  await vm.selectOption(second.id);
  await button(page, '开始发布').click();
  await says(page, /^发布成功，五步流水线完成。入口 http:\/\/127\.0\.0\.1:\d+\/$/);
  const steps = part(page, '五步发布流水线').getByRole('listitem');
  // The third line of a step's text is its outcome; a good release leaves the fifth step skipped.
  assert.deepEqual(
    (await steps.allInnerTexts()).map((text) => text.split('\n')[2]),
    [...['成功', '成功', '成功', '成功'], '跳过'],
  );
  // Options of a closed select do not count as visible, so the wait is only for the option to be
  // attached. Both texts must be in the same option: the second environment, now listed as
  // running.
  await vm.getByText('第二台 · ').and(page.getByText('（运行中）')).waitFor({ state: 'attached' });
  assert.equal(await vm.inputValue(), second.id, 'the choice outlives the new list');

  await order.getByLabel('buildId').fill('');
  await order.getByLabel('appId').fill('');
  await button(page, '开始发布').click();
  await says(page, 'appId 必填；也可以填写 buildId 由制品登记带入');
  await order.getByLabel('appId').fill('pump');
  // The address is one where no package can be fetched, so the release stops at its first step.
  // The tag in it must reach the log as plain text.
  await order.getByLabel('制品文件路径或 URL').fill('https://127.0.0.1:1/<b>.vapp');
  await button(page, '开始发布').click();
  await says(page, /^发布失败：发布失败于「预检」，未回滚$/);
  const log = await page.getByLabel('release.log').innerText();
  // The version filled in earlier is still sent, while the emptied buildId is left out of the
  // request.
  assert.match(log, /\[request\] \{"appId":"pump","version":"1\.2\.0","artifactUrl":"https:.*<b>\.vapp"\}/);
  assert.match(log, /\[1\] 预检 FAIL \d+ms\n\[error\] .+\n\[result\] FAILURE status=409\n\[message\] 发布失败于/);

  await go(page, '历史');
  const failed = page.getByRole('row', { name: /pump @ 1\.2\.0 station 失败/ });
  await failed.getByText('1 步 · 展开明细').click();
  await failed.getByText('预检').waitFor();
  await page.getByText('环境 station').waitFor();
});

test('a canary plan shows where it stopped and what went back', async (t) => {
  const service = await startEnvironments(t);
  const vms = [];
  for (const name of ['一', '二', '三']) vms.push(await service.create({ name, appId: 'pump' }));
  // The id to fail is known only after creation, so the service is restarted with it, and the page
  // is opened on the restarted service.
  const failing = await service.restart({ ENV_PLAN_SIMULATE_FAIL_VM: vms[2]!.id });
  const page = await openConsole(t, failing, '#/canary');
  await says(page, '尚未执行灰度发布。成功后这里会展示 canary、批次与回滚结果。');
  const run = part(page, '灰度发布计划');
  await button(page, '执行灰度发布').click();
  await says(page, 'appId 必填');
  await run.getByLabel('appId').fill('pump');
  // Asks for 50 per batch, while the plan is expected to show 20.
  await run.getByLabel('每批台数').fill('50');
  await run.getByLabel('制品文件路径').fill(packApp(t, '1.0.0'));
  await button(page, '执行灰度发布').click();
  await says(page, /^灰度计划失败 · plan_/);
  // This message says only that the run came to its end; it appears although the plan itself
  // failed.
  await says(page, '灰度计划执行完成');
  await run.getByText('20', { exact: true }).waitFor();
  await says(page, `${vms[1]!.id} 成功`);
  await says(page, `${vms[2]!.id} 失败于 模拟失败`);
  assert.equal(await run.getByText('已回滚').count(), 2);

  // A package that does not exist fails on the canary already, so no batch is left to run.
  await run.getByLabel('制品文件路径').fill('/none.vapp');
  await button(page, '执行灰度发布').click();
  await says(page, '灰度失败：灰度实例发布失败，已停止扩散');
  await says(page, '没有需要扩散的批次。');
  await run.getByText('制品不存在：/none.vapp').waitFor();
  await run.getByLabel('appId').fill('other');
  await button(page, '执行灰度发布').click();
  await run.getByRole('alert').getByText('没有匹配的环境（检查 appId / vmIds）', { exact: true }).waitFor();

  const metrics = part(page, '指标');
  // Neither plan that ran succeeded, so the ok counter still has to read 0.
  await metrics.getByRole('row', { name: /davudov_env_plans_total counter .* result="ok" 0/ }).waitFor();
  await button(page, '显示原始文本').click();
  await metrics.getByLabel('metrics.txt').getByText('# TYPE davudov_env_up gauge').waitFor();
});

test('an operator sees to alerts, and to hosts that are away', async (t) => {
  // The webhook answers 500, so that pushing an alert again fails in a known way.
  const hook = await startUpstream(t, { 'POST /': { status: 500 } });
  const hosts = [
    { id: 'local', cpu: 2, memMB: 1024, diskGB: 20, maxVms: 2 },
    { id: 'station-2', name: '二号站', cpu: 2, memMB: 1024, diskGB: 20, maxVms: 2, executable: true },
  ];
  // With a quota of one environment, the single one created below fills it to 1/1, or 100%, which
  // is enough to raise the alert.
  const service = await startEnvironments(t, {
    ENV_HOSTS: JSON.stringify(hosts),
    ENV_QUOTA: '{"vms":1}',
    ENV_ALERT_WEBHOOK: hook.url,
    ENV_AGENT_TOKEN: 'agent',
  });
  await service.create();
  const page = await openConsole(t, service, '#/hosts');
  await says(page, '共 2 台 · 在线 1 · 离线 1');
  await page.getByRole('row', { name: /station-2 二号站 .* 离线 0\/2C · 0\/1024MB · 0\/20GB 0\/2 台$/ }).waitFor();
  const report = { hostId: 'station-2', version: '0.1.0' };
  // The test plays the host's agent here: station-2 counts as offline until a heartbeat arrives
  // with the agent token.
  await service.send('POST', '/env/agent/heartbeat', report, { 'x-agent-token': 'agent' });
  await button(page, '刷新').click();
  await says(page, /^Agent 0\.1\.0 · 最近心跳 /);
  await page.setViewportSize({ width: 900, height: 800 });
  const frame = page.getByRole('table').locator('..');
  // The table's frame must not need sideways scrolling at a width of 900.
  assert.ok(await frame.evaluate((box) => box.scrollWidth <= box.clientWidth), 'all columns can be seen');

  await go(page, '告警');
  await says(page, '当前无告警。');
  await button(page, '立即评估').click();
  await says(page, '评估完成：新增 1，当前未恢复 1');
  await page.getByRole('row', { name: /quota_high warn 配额接近上限：vms 1\/1（100%） 告警中/ }).waitFor();
  await button(page, '确认').click();
  await page.getByRole('row', { name: /已确认/ }).waitFor();
  assert.equal(await button(page, '确认').count(), 0);
  await button(page, '重推').click();
  await says(page, '重推结果：{"ok":false,"status":500,"error":"HTTP 500"}');
  await says(page, '重推失败（详见告警）');
});

test('each view has an address, loads once, and says what to do while the service is away', async (t) => {
  const service = await startEnvironments(t);
  // Seven is one more than the overview lists, hence its note about 1 further environment. Their 7
  // × 129 = 903 cores give the 90% of the quota.
  for (let n = 0; n < 7; n++) await service.create({ name: `环境 ${n}`, cpu: 129 });
  const page = await openConsole(t, service);
  const asked: string[] = [];
  page.on('request', (request) => asked.push(new URL(request.url()).pathname));
  // View names are case-sensitive: an unknown one leads to the overview, and the address is
  // rewritten to match.
  await page.goto(`${service.url}/env/console/?embed=2#/History`);
  await page.reload();
  assert.match(page.url(), /#\/overview$/);
  await says(page, '另有 1 个环境，见「环境」页。');
  await says(page, '核 · 占配额 90%');
  // Forgets the requests made so far, so that the list holds only what the following view changes
  // ask for.
  asked.length = 0;
  await page.evaluate("location.hash = '#/history/old?x=1'");
  await says(page, '还没有发布记录。到「发布」页发起一次发布。');
  assert.match(page.url(), /#\/history$/);
  await go(page, '环境');
  await says(page, '共 7 台 · 运行 0 · 停止 7');
  await go(page, '历史');
  // One request covers two visits to the history and one to the environments, so views must reuse
  // what is already loaded, and rewriting the address must not load again.
  assert.deepEqual(asked, ['/env/releases']);

  await service.kill();
  await go(page, '宿主');
  await part(page, '宿主清单').getByText('服务没有应答，请稍后再试').waitFor();
  await go(page, '概览');
  await part(page, '概览').getByRole('button', { name: '刷新' }).click();
  await says(page, '/env/health：服务没有应答，请稍后再试；/env/overview：服务没有应答，请稍后再试');
  // The open page keeps using its old address, so the service has to come back on the same one.
  await service.restart();
  await button(page, '重试').click();
  await page.getByRole('alert').waitFor({ state: 'hidden' });
  await go(page, '宿主');
  await button(page, '重试').click();
  await says(page, '共 1 台 · 在线 1 · 离线 0');

  // Only embed=1 hides the navigation; with embed=2 above, its links were still there to click.
  await page.goto(`${service.url}/env/console?embed=1#/alerts`);
  await says(page, '当前无告警。');
  assert.equal(await page.getByRole('navigation').isVisible(), false);
});
