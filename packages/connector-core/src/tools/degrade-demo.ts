/*
 * Runs the failover scenarios one after another and prints what happens. Reads, writes and the
 * case where all endpoints are down work with a closed address, while the breaker and the write
 * that may move on use a local fake server. One builder is shared by the scenarios, and each
 * connector it makes starts from a fresh copy of the routes file.
 */
import type { Logger } from '../invoke.ts';
import { findClosedBase } from './closed-base.ts';
import { breakerOpensAndRecovers } from './degrade/breaker-scenario.ts';
import { buildConnector, DIRECT } from './degrade/connectors.ts';
import { startFakeServer } from './degrade/fake-server.ts';
import { allDown, readMovesOn, WIDTH, writeMovesOnWhenNothingRan, writeStops } from './degrade/scenarios.ts';
import { heading, labelled } from './lines.ts';
import { readOptions } from './options.ts';

const verboseLogger: Logger = {
  debug: (message) => console.log(`   · [debug] ${message}`),
  warn: (message) => console.log(`   ! ${message}`),
};

/** Shows what happens to calls when endpoints fail. The breaker and the dead endpoints need no outside service. */
export async function degradeDemo(args: string[]): Promise<number> {
  const { values, flags } = readOptions(args, { values: ['base', 'dead-base'], flags: ['verbose'] });
  const build = buildConnector(values.base);
  // A closed port is looked for only when no address was given.
  const deadBase = values['dead-base'] || (await findClosedBase());
  const line = labelled(11);
  heading('连接器降级演示 · 读降级 / 写不重试 / 熔断半开 / 全挂报错', WIDTH, '═');
  line('在线直连', (await build()).config.endpoints.get(DIRECT)?.base);
  line('死端点', `${deadBase}（端口已关闭，用来稳定复现“连不上”；可用 --dead-base 覆盖）`);
  line('设计依据', '设计结论 v9 §1.3 + 根 README 硬约束 5：写操作不跨端点自动重试（避免重复下发）');
  const fake = await startFakeServer();
  // The fake server is closed even if a scenario throws; left listening, it would keep the process
  // alive.
  try {
    line('可控假服务', `${fake.origin}（用于精确制造 5xx / 404 未覆盖 / 正常三种状态）`);
    await readMovesOn(build, deadBase);
    await writeStops(build, deadBase);
    await writeMovesOnWhenNothingRan(build, fake);
    await breakerOpensAndRecovers(fake, flags.verbose ? verboseLogger : undefined);
    await allDown(build, deadBase);
  } finally {
    await fake.close();
  }
  console.log();
  heading('演示结束。以上场景全部可重复执行：davudov-degrade-demo', WIDTH, '═');
  return 0;
}
