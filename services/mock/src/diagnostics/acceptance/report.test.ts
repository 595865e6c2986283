/*
 * Runs the acceptance report through a gateway whose audit log, usage log, accounts and apps are
 * written as files beforehand. The cases are a used installation, one with a data service
 * configured, and one with nothing in it. The first two read the report both as JSON and as
 * Markdown, so that counting and wording are checked on the same data.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { replaceFile } from '#common';
import { startGateway, type TestGateway } from '#tests/gateway';

const DAY = 86_400_000;

function write(gateway: TestGateway, file: string, text: string): void {
  // A relative path lands in the install folder, while an absolute one, such as an app in the
  // workspace, is taken as it stands.
  replaceFile(path.resolve(gateway.install, file), text);
}

test('the acceptance report says what ran, who used it and what was delivered', async (t) => {
  const gateway = await startGateway(t);
  const now = Date.now();
  // Three of the four calls count: the last is eight days old and the window has seven. The second
  // carries its time in ts alone, and neither it nor the third names an actor, so both fall under
  // the caller who is not logged in. Two successes in three calls give 66.7.
  const calls = [
    { tsMs: now, outcome: 'success', capabilityId: 'device.list', actor: 'li' },
    { ts: new Date(now - DAY).toISOString(), outcome: 'denied', capabilityId: 'device.set_property', actor: '' },
    { tsMs: now, outcome: 'success', capabilityId: 'device.set_property' },
    { tsMs: now - 8 * DAY, outcome: 'error', capabilityId: 'device.list' },
  ];
  // The log ends in a half-written record, which must neither stop the report nor be counted.
  write(gateway, 'var/audit/audit.jsonl', `${calls.map((call) => JSON.stringify(call)).join('\n')}\n{"tsMs":`);
  // The third request has no time, so it falls outside the window and leaves two requests with one
  // failure.
  write(gateway, 'var/usage/requests.jsonl', `{"at":${now},"ok":false}\n{"at":${now},"ok":true}\n{"ok":false}\n`);
  write(gateway, 'version.json', '\uFEFF{"version":"1.2.3"}');
  write(gateway, 'config/auth.json', '{"mode":"local"}');
  // The account has no role and is reported as operator. Its hash and salt must not reach the
  // report.
  write(gateway, 'var/users/users.json', '{"users":[{"username":"li","hash":"secret-hash","salt":"s"}]}');
  const apps = path.join(gateway.workspace, 'apps');
  write(gateway, path.join(apps, 'pumps/app.json'), '{"name":"水泵","type":"cs","capabilities":["device.list"]}');
  // A folder without a manifest is still an app, of type web and titled by its folder name; the
  // plain file beside it is none.
  write(gateway, path.join(apps, 'bare/index.html'), '');
  write(gateway, path.join(apps, 'note.txt'), '');

  const report = (await gateway.get('/report/acceptance?format=json')).body;
  assert.deepEqual([report.version, report.mode, report.window.days], ['1.2.3', 'local', 7]);
  assert.deepEqual(report.users, [{ username: 'li', role: 'operator' }]);
  assert.deepEqual(report.capability, {
    total: 3,
    success: 2,
    rate: '66.7',
    byOutcome: { success: 2, denied: 1 },
    byCapability: { 'device.list': 1, 'device.set_property': 2 },
    byActor: { li: 1, '（未登录）': 2 },
  });
  assert.deepEqual(report.usage, { requests: 2, failures: 1 });

  const today = () => `attachment; filename="davudov-acceptance-${new Date().toISOString().slice(0, 10)}.md"`;
  const before = today();
  const download = await fetch(`${gateway.url}/report/acceptance`);
  assert.ok([before, today()].includes(download.headers.get('content-disposition')!)); // midnight may lie between
  const text = await download.text();
  // The capabilities are sorted by count here, so device.set_property leads although device.list
  // was called first.
  const parts = [
    '- 软件版本：v1.2.3\n',
    '- 使用模式：本机账号\n',
    '- 调用总数：**3**\n- 成功：2（成功率 66.7%）\n- success：2\n- denied：1\n',
    '| 能力 | 调用次数 |\n|---|---|\n| device.set_property | 2 |\n| device.list | 1 |\n',
    '- 对话请求数：2（失败 1）\n',
    '## 三、应用交付物（2 个）\n',
    '| pumps | cs | 水泵 | device.list | — |\n',
    '| bare | web | bare | — | — |\n',
    '| li | operator |\n',
  ];
  for (const part of parts) assert.ok(text.includes(part), part);
  assert.ok(!text.includes('数据资产服务'));
  assert.ok(text.endsWith('未上传任何数据。') && !text.includes('secret-hash'));
});

test('callers stand in the order in which they first came, and a data service counts its calls itself', async (t) => {
  const gateway = await startGateway(t, { DATA_BASE: 'http://127.0.0.1:9' });
  const calls = ['zhang', '1001', 'zhang', '1001', '7'].map((actor) => ({
    tsMs: Date.now(),
    outcome: 'success',
    actor,
  }));
  write(gateway, 'var/audit/audit.jsonl', `${calls.map((call) => JSON.stringify(call)).join('\n')}\n`);
  // Compared as text, because parsing would lose what is tested: a JavaScript object puts keys
  // that look like whole numbers first, so 7 and 1001 would move ahead of zhang.
  const json = await (await fetch(`${gateway.url}/report/acceptance?format=json`)).text();
  assert.ok(json.includes('"byActor":{"zhang":2,"1001":2,"7":1}}'), json);
  const text: string = (await gateway.get('/report/acceptance')).body;
  assert.ok(text.includes('| zhang | 2 |\n| 1001 | 2 |\n| 7 | 1 |\n'), text);
  assert.match(text, /^- 已接入数据资产服务：设备数据的调用由它统计/m);
});

test('an unused installation gives an empty report', async (t) => {
  const gateway = await startGateway(t);
  // A broken accounts file must read as no accounts. The 1000 days asked for below are cut to 365.
  write(gateway, 'var/users/users.json', '{"users":');
  const text: string = (await gateway.get('/report/acceptance?days=1000')).body;
  for (const part of [
    '近 365 天',
    'v0.0.0',
    '免登录（Key 模式）',
    '成功：0（成功率 —%）',
    '（暂无应用）',
    '（免登录模式，无本机账号）',
  ]) {
    assert.ok(text.includes(part), part);
  }
});
