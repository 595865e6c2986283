/*
 * Runs the command-line tools under bin as child processes and judges them by what a user gets:
 * exit code, stdout and stderr. The platform behind them is either the simulated service, a small
 * server written in the test, or a port where nobody listens. Settings reach a tool through its
 * arguments and environment, so a case decides by these which endpoint works and which secret is
 * known. The tests share no state and may run their tools side by side.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { startService } from '#tests/service';
import { freePort, serve, tempDir } from '#tests/support';
import type { RoutesFile } from '../types.ts';

const PREFIX = '/qx-hmi-service/v2';
const TOKEN = { DAVUDOV_APP_TOKEN: 'northbound-token' };

/**
 * The environment handed over is PATH plus what the case names, so settings of the machine that
 * runs the tests don't have to be reckoned with.
 */
function run(tool: string, args: string[] = [], env: Record<string, string> = {}) {
  const program = path.join(codeRoot, 'packages/connector-core/bin', `${tool}.ts`);
  return runChild(process.execPath, [program, ...args], { env: { PATH: process.env.PATH, ...env }, timeoutMs: 60_000 });
}

/**
 * A free port has no listener, so connecting is refused at once with ECONNREFUSED and no timeout
 * has to be waited for.
 */
const closedBase = async () => `http://127.0.0.1:${await freePort()}${PREFIX}`;

test('the demonstrations show real calls, and where each went', async (t) => {
  const base = (await startService(t, 'sim')).url + PREFIX;
  // The preferred endpoint refuses connections while the direct one works, which forces a real
  // failover.
  const env = { ...TOKEN, DAVUDOV_PROXY_BASE: await closedBase() };
  const [away, near, secretless, degraded] = await Promise.all([
    run('demo', ['--base', base, '--project', 'PJ01', '--page-size=1'], env),
    run('demo', ['--base', base, '--proxy-base', base], env),
    run('demo', ['--base', base]),
    run('degrade-demo', ['--base', base], env),
  ]);
  // Without a token every call of the demo fails, hence the 1 in third place; a failover that
  // succeeds still counts as 0.
  assert.deepEqual([away.code, near.code, secretless.code, degraded.code], [0, 0, 1, 0]);
  for (const text of [
    /^调用链路 +① iot-proxy → endpoint_unavailable（端点不可达（ECONNREFUSED））\S+ {3}② iot-engine-direct → HTTP 200 ✔ \S+$/m,
    /^线路 PJ01 一号线\n {4}└ 车站 STA 示范站（在线）\n {7}└ 系统 BAS 环境与设备监控\n {10}└ 子系统 给排水\n {13}├ 设备 PUMP01 1 号潜污泵 ●在线［潜污泵］$/m,
    /^设备合计 +2 台/m,
    /^时间 .*\n─.*\n.* (严重|重要|次要|提示) .*\n\n/m,
    /^摄像头 +3 路：CAM-STA-001\(示范站站厅\)、/m,
    /^调用链路 +① iot-proxy → 跳过（circuit_open） {3}② iot-engine-direct → HTTP 200/m,
    /^汇总：成功 4 次 \/ 失败 0 次 \/ 真实降级 2 次$/m,
  ]) {
    // The patterns follow one story: the proxy is refused first, and a later call skips it with
    // circuit_open because its breaker has opened by then.
    assert.match(away.stdout, text);
  }
  // Here the proxy base is the live service as well, so no real failover takes place.
  assert.match(near.stdout, /真实降级 0 次\n说明：本次首选端点（iot-proxy）可用/);
  assert.match(near.stdout, /^结果 +✔ 降级到 iot-engine-direct 成功/m);
  assert.match(secretless.stdout, /^汇总：成功 0 次 \/ 失败 4 次 .*\n说明：有调用失败/m);
  for (const text of [
    /^数据 +线路 1 条 \/ 车站 1 个$/m,
    /^结果 +✘ 结构化失败：error\.code=endpoint_unavailable，writeNoRetry=true$/m,
    /^假服务命中 1 次.*\n结果 +✔ 成功降级到 iot-engine-direct（/m,
    /^调用 #2 {2}upstream_error {2}服务端收到 1 个请求 {2}熔断状态=open {2}累计失败=2$/m,
    /^冷却结束再调：✔ .*熔断状态=closed$/m,
    /^熔断状态 +iot-proxy=closed（累计失败 1），video-gw=closed（累计失败 0），iot-engine-direct=closed（累计失败 1）$/m,
  ]) {
    assert.match(degraded.stdout, text);
  }
});

test('the probe agrees with a platform that serves every route, and sends no write unasked', async (t) => {
  const sim = await startService(t, 'sim');
  const env = { ...TOKEN, DAVUDOV_DIRECT_BASE: sim.url + PREFIX };
  // The base names only a host, so the probe puts the default prefix behind it. That makes it
  // equal to DAVUDOV_DIRECT_BASE, and iot-engine-direct is matched.
  const { code, stdout } = await run('probe', ['--base', sim.url, '--json', '--strict', '--timeout', '10000'], env);
  const report = JSON.parse(stdout);
  // Nothing is dead here; with --strict the one unmapped capability is enough for exit code 1.
  assert.equal(code, 1, 'a capability without a route');
  assert.deepEqual([report.dead, report.endpoints.matched], [[], ['iot-engine-direct']]);
  assert.deepEqual(report.unmappedCapabilities, [
    { id: 'video.stream.webrtc', title: '申请 WebRTC 实时流（待接）', access: 'read' },
  ]);
  assert.deepEqual([report.probe.total, report.probe.skipped, report.skipped.length], [50, 18, 18]);
  assert.ok(!stdout.includes(TOKEN.DAVUDOV_APP_TOKEN));
  // The service's own audit list stays empty, which shows from the other side that no write
  // arrived.
  assert.deepEqual((await sim.get('/__state')).body.data.audits, []);
});

test('the probe tells what is new, what is gone and what it cannot know', async (t) => {
  const asked: string[] = [];
  const statuses: Record<string, number> = {
    '/v2/engine/catalog': 403,
    '/v2/event/query': 302,
    '/v2/video/ptz/control': 400,
  };
  const origin = await serve(t, ({ method, url = '', headers }, response) => {
    // Both runs below write into this one list, so a count over it covers them together.
    asked.push(`${method} ${url} ${headers.authorization}`);
    if (url === '/api-docs') return response.end('{"paths":{"/v2/extra":{"put":{}},"/v2/event/query":{"get":{}}}}');
    response.writeHead(statuses[url] ?? 404, { location: '/gone' }).end('<html>');
  });
  const route = (capabilityId: string, method: 'GET' | 'POST', path: string) => {
    return { capabilityId, method, path, endpointCandidates: ['e'] };
  };
  // The only endpoint lies at another address than the probed one. Nothing is matched, so all four
  // routes are expected and the token falls back to the first secret.
  const file: RoutesFile = {
    secrets: { FIRST: 'first-secret' },
    endpoints: [{ id: 'e', kind: 'direct', base: 'http://elsewhere.invalid', priority: 1 }],
    routes: [
      route('a', 'GET', '/event/query'),
      route('b', 'POST', '/engine/properties'),
      route('c', 'GET', '/own/path'),
      route('d', 'POST', '/video/ptz/control'),
    ],
  };
  const routes = path.join(tempDir(t), 'routes.json');
  fs.writeFileSync(routes, JSON.stringify(file));
  const args = ['--routes', routes, '--base', origin.slice('http://'.length), '--prefix=/v2'];
  const [plain, withWrites] = await Promise.all([run('probe', args), run('probe', [...args, '--include-writes'])]);
  assert.equal(plain.code, 0);
  for (const text of [
    `目标 base    ${origin}/v2   （自动补前缀，可用 --prefix 覆盖）\n`,
    '鉴权         AppToken firs…et\n',
    `openapi 文档 ${origin}/api-docs\n`,
    'POST  /engine/catalog  403       probe\nPUT   /extra           spec      openapi\n',
    'POST  /engine/properties  b     HTTP 404\nGET   /own/path           c     probe_table_miss\n',
    '结论：需要处理\u3000新增 2 / 失效 2 / 未映射 0\n提示：写端点未探测',
  ]) {
    // New are /engine/catalog, whose 403 proves that it exists, and /extra from the api-docs. Gone
    // are /engine/properties with its 404 and /own/path, which the probe doesn't know. The 302
    // doesn't make route a count as gone.
    assert.ok(plain.stdout.includes(text), text);
  }
  assert.match(withWrites.stdout, /结论：需要处理\u3000新增 2 \/ 失效 2 \/ 未映射 0\n─+\n$/);
  // Exactly one request in both runs together: the plain run must not send it, the one with
  // --include-writes must.
  assert.equal(asked.filter((line) => line === 'POST /v2/plan/start AppToken first-secret').length, 1);
  assert.ok(!asked.some((line) => line.includes('/gone')), 'redirects are not followed');
});

test('nobody at the base: every route of that endpoint is gone', async () => {
  // Without --base the first registered endpoint is probed, and its base comes from
  // DAVUDOV_PROXY_BASE.
  const { code, stdout } = await run('probe', [], { DAVUDOV_PROXY_BASE: await closedBase() });
  assert.equal(code, 0);
  // The 32 unreachable and 18 skipped make up the same 50 probes as in the test against the
  // simulated service.
  assert.match(stdout, /活着 0 \/ 不存在 0 \/ 不可达 32 \/ 跳过 18/);
  assert.match(stdout, /新增 0 \/ 失效 7 \/ 未映射 1/);
});

test('the catalogue is there for people, models and programs', async () => {
  const [table, model, json] = await Promise.all([
    run('catalog', ['--verbose']),
    run('catalog', ['--model']),
    run('catalog', ['--json', '--model'], TOKEN),
  ]);
  assert.match(table.stdout, /^概览 +能力 14 条（读 13 \/ 写 1），已映射 13 条，未映射 1 条，路由 13 条$/m);
  assert.match(table.stdout, /\n\n配置告警：\n {2}- 能力 video\.stream\.webrtc.*\n$/);
  assert.match(
    model.stdout,
    /^- video\.ptz\.control（云台控制，写）\n {2}说明：.+\n {2}入参：cameraId\*:string、command\*:string$/m,
  );
  // Of the 14 capabilities only the one without a route may carry this warning.
  assert.equal(model.stdout.match(/状态：未映射路由（模型可见但调用会失败）/g)?.length, 1);
  const { summary, catalog } = JSON.parse(json.stdout);
  assert.deepEqual([summary.stats.declared, catalog.length], [14, 14]);
  // This run alone was given the token, so a leak into the JSON would show.
  assert.ok(!json.stdout.includes(TOKEN.DAVUDOV_APP_TOKEN));
});

test('a tool that cannot do its work says why and ends with 2', async (t) => {
  const broken = path.join(tempDir(t), 'routes.json');
  // The route lacks its path, method and candidates, so the table is read but fails validation,
  // and the demo adds the details.
  fs.writeFileSync(broken, JSON.stringify({ routes: [{ capabilityId: 'a' }] }));
  // An address that can't be parsed throws and ends with 2, whereas a misspelt option is only
  // reported: the probe goes on and ends with 0.
  const cases: [tool: string, args: string[], code: number, stderr: RegExp][] = [
    ['catalog', ['--routes', '/nowhere.json'], 2, /^\[catalog\] 失败： ConnectorError: 读不到路由表：\/nowhere\.json/],
    ['demo', [`--routes=${broken}`], 2, /^\[demo\] 失败： .*路由表校验失败[\s\S]*\[demo\] 细节： \{\n {2}"errors": \[/],
    ['probe', ['--endpoint', 'x'], 2, /^未注册的端点：x（可用：iot-proxy、video-gw、iot-engine-direct）\n$/],
    ['probe', ['--base', 'http://:x'], 2, /^\[probe\] 失败： TypeError/],
    ['probe', ['--bsae', 'x'], 0, /^未知参数：--bsae\n$/],
  ];
  const results = await Promise.all(cases.map(([tool, args]) => run(tool, args)));
  // Promise.all keeps the order of its input, so a result belongs to the case at the same index.
  for (const [at, [tool, args, code, stderr]] of cases.entries()) {
    assert.equal(results[at]!.code, code, `${tool} ${args}`);
    assert.match(results[at]!.stderr, stderr);
  }
});
