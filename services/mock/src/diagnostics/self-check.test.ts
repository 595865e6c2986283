/*
 * Asks a running gateway for its self-check under different environments and compares the rows of
 * the report. Local doubles stand in for the data service, the model endpoint and the engine, so
 * replies can be chosen and the requests sent can be looked at. The shared helper starts the
 * gateway, prepares its install folder and pins the order of the rows before a test looks at
 * single ones.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { SelfCheckItem, SelfCheckReport } from '#contracts/diagnostics';
import { startEngine } from '#tests/doubles/engine';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway } from '#tests/gateway';

/**
 * The order counts as well: a later test takes the capability row by its index, 3.
 */
const IDS = ['service', 'runtime', 'workspace', 'capability', 'model', 'ocr', 'disk'];

async function check(t: TestContext, env: Record<string, string>, prepare = (_install: string) => {}) {
  const gateway = await startGateway(t, env);
  // Runs after the start but before the request, so the files it writes must be picked up when the
  // check is asked for.
  prepare(gateway.install);
  const { status, body } = await gateway.get('/selfcheck');
  assert.equal(status, 200);
  const report: SelfCheckReport = body.data;
  assert.deepEqual(
    report.items.map(({ id }) => id),
    IDS,
  );
  const row = (id: string): SelfCheckItem => report.items.find((item) => item.id === id)!;
  return { report, row, gateway };
}

test('an installation with nothing set up says what is missing, and goes on after each fault', async (t) => {
  // The development key is switched off, so the capability check has no key at all and stops
  // before sending a request.
  const { report, row } = await check(t, { DATA_DISABLE_DEVKEY: '1' });
  assert.deepEqual(
    report.items.map(({ level }) => level),
    ['ok', 'error', 'ok', 'error', 'warn', 'ok', 'ok'],
  );
  assert.deepEqual([report.verdict, report.summary], ['存在阻断项', { total: 7, ok: 4, failed: 2, warned: 1 }]);
  assert.match(row('runtime').detail, /^未找到：.+dsh\.js$/);
  assert.equal(row('capability').detail, '未配置 DataAPIKEY（到「设置 → 工程与服务」填 KEY）');
  // The finding brings no hint of its own here, so this one comes from the entry in the list of
  // checks.
  assert.equal(row('capability').hint, '检查数据服务是否运行、DataAPIKEY 是否有效');
  assert.deepEqual([row('model').detail, row('model').hint], ['没有可用的 API Key', '到「设置 → 模型与密钥」填写']);
  // A row that passed must not advise anything.
  assert.ok(report.items.every(({ ok, hint }) => !ok || hint === ''));
});

test('capabilities are asked for at the data service, and the model at its endpoint', async (t) => {
  // The data service answers with three devices, while the model endpoint refuses and repeats the
  // key in its message, to see that the report masks it.
  const upstream = await startUpstream(t, {
    'POST /data/v1/capabilities/device.list/invoke': { body: { code: 0, data: { devices: [{}, {}, {}] } } },
    'GET /models': { body: { data: [] } },
    'POST /v1/messages': { status: 401, body: { error: 'bad key sk-secret' } },
  });
  const { report, row, gateway } = await check(
    t,
    { DATA_BASE: upstream.url, DATA_APIKEY: 'qzkey_a_b_0', DEEPSEEK_API_KEY: 'sk-secret' },
    (install) => {
      fs.mkdirSync(path.join(install, 'config'));
      // The slash at the end of the base address must be gone in the detail expected below.
      fs.writeFileSync(path.join(install, 'config/model.json'), JSON.stringify({ baseUrl: `${upstream.url}/` }));
      fs.writeFileSync(path.join(install, 'version.json'), '\uFEFF{"version":"1.2.3"}');
      fs.mkdirSync(path.join(install, 'dsh/bin'), { recursive: true });
      // An empty file will do, since the runtime check asks whether it exists and does not start
      // it.
      fs.writeFileSync(path.join(install, 'dsh/bin/dsh.js'), '');
    },
  );
  assert.equal(row('service').detail, '已监听（版本 1.2.3）');
  assert.equal(row('runtime').detail, '随包：dsh.js');
  assert.equal(row('capability').detail, '返回 3 台设备 · 经数据资产服务');
  assert.equal(row('model').detail, `deepseek-flash · ${upstream.url}：bad key ****（HTTP 401）`);
  // The model was the one check to fail, and its failure is a warning, so the delivery is not
  // blocked.
  assert.equal(report.verdict, '可交付（有提示项）');
  // The checks run one after the other, so the capability request arrives first and the model
  // request second.
  assert.equal(upstream.requests[0]?.headers['x-data-api-key'], 'qzkey_a_b_0');
  assert.equal(upstream.requests[1]?.headers.authorization, 'Bearer sk-secret');
  assert.ok(!JSON.stringify(report).includes('secret'));

  const invoke = 'POST /data/v1/capabilities/device.list/invoke';
  const refused = '检查数据服务与授权（设置 → 工程与服务）';
  const broken = '检查数据服务是否运行、DataAPIKEY 是否有效';
  // An answer with a code other than 0 shows the service's own message, or a general one if it has
  // none, and points to the authorisation. An answer that is not JSON points to the service and
  // its key instead.
  for (const [reply, detail, hint] of [
    [{ status: 403, body: { code: 403, message: 'KEY 已被吊销' } }, 'KEY 已被吊销', refused],
    [{ body: { code: 1 } }, '调用失败', refused],
    [{ status: 502, body: '<h1>Bad gateway</h1>' }, '返回的不是 JSON（HTTP 502）', broken],
  ] as const) {
    upstream.replies[invoke] = reply;
    const { items } = (await gateway.get('/selfcheck')).body.data as SelfCheckReport;
    assert.deepEqual([items[3]?.detail, items[3]?.hint], [detail, hint]);
  }
});

test('without a data service the gateway asks itself, on whichever port it listens', async (t) => {
  const { url } = await startEngine(t);
  // No data service is configured, so the call goes to the gateway's own port and from there to
  // the engine. The detail then names no other road.
  const { row } = await check(t, { ENGINE_BASE: url });
  assert.equal(row('capability').detail, '返回 4 台设备');
});

test('a workspace that cannot be written blocks the delivery', async (t) => {
  // Files cannot be created in /proc, so the probe file fails there.
  const { report, row } = await check(t, { DAVUDOV_WORKSPACE: '/proc' });
  assert.deepEqual([row('workspace').level, row('workspace').hint], ['error', '到「设置 → 工作区」换一个普通用户目录']);
  assert.equal(report.verdict, '存在阻断项');
});
