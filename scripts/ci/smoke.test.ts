/*
 * Runs the smoke script as a child process against gateways in different states and compares the
 * names of the failed checks with those expected. The last test covers the wrapper that starts its
 * own gateway, both on a free port and on one already in use.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';
import { freePort, serve } from '#tests/support';
import { runScript } from '../lib/run.fixture.ts';

const SIMULATED = { SIM_ENABLED: '1' };
/**
 * The first name is kept apart because it fails on its own when a token is required, whereas a
 * wrong token fails the other six and not this one.
 */
const [OPEN, ...REST] = [
  '无 token 回环放行（B1：前端不持有平台令牌）',
  'engine/catalog 返回车站',
  '目录包含 PUMP01',
  'engine/properties 返回属性',
  'event/query 有事件',
  'video/catalog 有摄像头',
  'video/stream/realtime 返回 streamUrl',
];

test('the smoke checks tell a working gateway from one that isn’t', async (t) => {
  // Each case gives a name, the gateway's settings, the arguments after its address, and the
  // checks that must fail.
  const cases: [string, Record<string, string>, string[], string[]][] = [
    ['works, and lists no token', SIMULATED, [], []],
    ['lists the token', { ...SIMULATED, MOCK_TOKENS: 'of-this-run' }, ['of-this-run'], []],
    ['another token', SIMULATED, ['wrong'], REST],
    ['without the simulated systems', {}, [], [OPEN!, ...REST]],
    ['lets nobody in without a token', { ...SIMULATED, AUTH_LOCAL_LOOPBACK: '0', MOCK_TOKENS: 'a' }, ['a'], [OPEN!]],
  ];
  await Promise.all(
    cases.map(async ([name, settings, args, expected]) => {
      const gateway = await startGateway(t, settings);
      const { code, output, failed } = await runScript('smoke.ts', [gateway.url, ...args]);
      assert.deepEqual([failed, code], [expected, expected.length ? 1 : 0], `${name}:\n${output.join('\n')}`);
      // The script makes nine checks, so a wrong token leaves 9 - 6 = 3 passed, and a gateway
      // without simulated systems 9 - 7 = 2.
      assert.ok(output.includes(`结果：${9 - expected.length} 通过，${expected.length} 失败`), name);
    }),
  );
});

test('a gateway that doesn’t answer ends the run with the reason', async () => {
  const { code, output } = await runScript('smoke.ts', [`http://127.0.0.1:${await freePort()}`]);
  assert.equal(code, 1);
  assert.match(output.at(-1)!, /^冒烟中断：GET http.*ECONNREFUSED/);
});

test('where no gateway runs, the smoke checks bring their own, and never take another for it', async (t) => {
  const port = await freePort();
  // The foreign `MOCK_TOKEN` must not reach the checks; the wrapper blanks it for its child.
  const settings = { CI_SMOKE_PORT: String(port), MOCK_TOKEN: 'of-another-gateway', DATA_BASE: 'http://127.0.0.1:9' };
  const { code, output } = await runScript('ci/smoke-with-mock.ts', [], settings);
  assert.equal(code, 0, output.join('\n'));

  // This server answers every request, so a wrapper that merely waited for an answer on the port
  // would take it for its own gateway.
  const other = await serve(t, (_req, res) => res.end('{}'));
  const taken = await runScript('ci/smoke-with-mock.ts', [], { CI_SMOKE_PORT: new URL(other).port });
  assert.equal(taken.code, 1);
  assert.match(taken.output.join('\n'), /EADDRINUSE.*\n\[smoke\] mock 未在 .* 起来，冒烟无法执行：它已退出$/);
});
