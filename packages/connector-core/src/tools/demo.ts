/*
 * Runs the demonstration from the arguments to the exit code. One connector is made, its
 * configuration and health are printed, and the scenarios then run on it, adding to a shared
 * tally. The failover show comes after them with a connector of its own and leaves the tally
 * alone. The summary is written from the tally, which also decides between exit code 0 and 1.
 */
import { type Connector, createConnector } from '../connector.ts';
import { ConnectorError } from '../errors.ts';
import { readDemoOptions, USAGE } from './demo/options.ts';
import { printHealth, printOverview } from './demo/overview.ts';
import { line, runScenario, type Tally, WIDTH } from './demo/scenario.ts';
import { scenariosOf, showFailover } from './demo/scenarios.ts';

/** Calls real endpoints through the routes file and prints which way each call took. */
export async function demo(args: string[]): Promise<number> {
  const options = readDemoOptions(args);
  // An unknown option sets `help` as well, so it ends here with code 0 before a connector is made.
  if (options.help) {
    console.log(USAGE);
    return 0;
  }
  const { routes, env, logger } = options;
  const connector = await createConnector({ routesPath: routes, env, logger });
  printOverview(connector);
  await printHealth(connector);
  const tally: Tally = { successes: 0, failures: 0, failovers: 0 };
  // The calls are awaited one by one, which keeps the printed blocks from mixing.
  for (const scenario of scenariosOf(options)) await runScenario(connector, scenario, tally);
  await showFailover(options);
  printSummary(connector, tally);
  return tally.failures > 0 ? 1 : 0;
}

function printSummary(connector: Connector, tally: Tally): void {
  const { successes, failures, failovers } = tally;
  const rule = '═'.repeat(WIDTH);
  console.log(`${rule}\n汇总：成功 ${successes} 次 / 失败 ${failures} 次 / 真实降级 ${failovers} 次`);
  for (const text of remarks(tally)) console.log(text);
  console.log('      切代理/直连只改环境变量或 routes.json，代码一行不动；写操作默认不降级（防重复下发）。');
  const unmapped = connector.unmapped().map(({ id }) => id);
  if (unmapped.length > 0) {
    console.log();
    line('待接能力', `${unmapped.join('、')}（已声明、无路由 → 探测工具会列进“未映射能力”）`);
  }
  console.log(rule);
}

/**
 * Failovers take precedence: with 2 failovers and 1 failure only the failover remark is given.
 */
function remarks({ failures, failovers }: Tally): string[] {
  if (failovers > 0) {
    return [
      '说明：本次首选端点不可用，调用在端点之间自动降级（业务代码无感）——',
      '      上面调用链路里每一次「fail 尝试」都是一次降级。',
    ];
  }
  return [
    failures > 0
      ? '说明：有调用失败，原因见上面各场景的“调用失败”。'
      : '说明：本次首选端点（iot-proxy）可用，调用直落首选、未发生降级；',
    '      想看降级：见场景五（上面那个已关闭的端口），或运行 davudov-degrade-demo。',
  ];
}

/**
 * Adds the details to an error message printed elsewhere; other errors and empty details print
 * nothing.
 */
export function tellDetails(error: unknown): void {
  if (!(error instanceof ConnectorError) || Object.keys(error.details).length === 0) return;
  console.error(`[demo] 细节： ${JSON.stringify(error.details, null, 2)}`);
}
