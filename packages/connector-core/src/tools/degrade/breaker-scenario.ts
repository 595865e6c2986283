/*
 * Drives one endpoint through the life of its breaker: failures open it, calls during the cooldown
 * are turned away, and a trial call afterwards closes it again. The steps share one connector and
 * depend on their order and timing.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Logger } from '../../invoke.ts';
import { breakerConnector } from './connectors.ts';
import type { FakeServer } from './fake-server.ts';
import { line, open } from './scenarios.ts';

/**
 * Must be longer than the 300 ms cooldown of `breakerConnector`.
 */
const AFTER_COOLDOWN_MS = 350;

export async function breakerOpensAndRecovers(fake: FakeServer, logger?: Logger): Promise<void> {
  open('C. 熔断：连续失败 2 次 → 冷却 300ms 内直接跳过（不发请求）→ 半开后一次成功恢复');
  const connector = await breakerConnector(fake.base, logger);
  const call = async () => {
    // The server's count is taken before and after the call; a difference of 0 shows that nothing
    // was sent.
    const before = fake.hits;
    const result = await connector.invoke('iot.event.statistics');
    const [health] = connector.health();
    return { code: result.ok ? '' : result.error.code, requests: fake.hits - before, health: health! };
  };
  fake.setMode('boom');
  // The threshold is 2, so calls 1 and 2 reach the server and the third finds the breaker open.
  for (const n of [1, 2, 3]) {
    const { code, requests, health } = await call();
    const breaker = `熔断状态=${health.state}  累计失败=${health.consecutiveFailures}`;
    console.log(`调用 #${n}  ${code || 'ok'}  服务端收到 ${requests} 个请求  ${breaker}`);
  }
  console.log('  说明：第 3 次服务端收到 0 个请求 —— 熔断生效，请求根本没发出去，避免继续打一个坏端点。');
  fake.setMode('ok');
  // The server is well again by now, so a refusal here comes from the breaker alone.
  const early = await call();
  console.log(`冷却期内再调：${early.code || '成功（异常）'}（预期 circuit_open）`);
  await pause(AFTER_COOLDOWN_MS);
  const late = await call();
  const outcome = late.code ? `✘ ${late.code}` : `✔ 半开试探成功（服务端收到 ${late.requests} 个请求）`;
  console.log(`冷却结束再调：${outcome}\u3000熔断状态=${late.health.state}`);
  line('结论', '失败计数→熔断→冷却→半开试探→恢复，全程自动，路由表不用改。');
}
