/*
 * Reads the probe's command line and holds its usage text. An unknown option is reported and sets
 * `help`, which ends the run before anything is probed.
 */
import { countWithin } from '#common';
import { PROBE_PATHS } from '../../probe-table.ts';
import { timeLimit } from '../../time-limit.ts';
import { readOptions, tellUnknown } from '../options.ts';

export interface ProbeOptions {
  base?: string;
  prefix?: string;
  routes?: string;
  endpoint?: string;
  token?: string;
  timeoutMs: number;
  concurrency: number;
  includeWrites: boolean;
  openapi: boolean;
  strict: boolean;
  json: boolean;
  help: boolean;
}

/**
 * This table feeds the usage text alone. The names that are accepted stand in `readProbeOptions`,
 * so a new option has to be entered in both.
 */
const OPTIONS = [
  ['--base <url>', '要探测的 base（含 /qx-hmi-service/v2 前缀；只给 origin 时自动补前缀）'],
  ['--prefix <path>', '覆盖自动补的前缀，默认 /qx-hmi-service/v2'],
  ['--routes <file>', '路由表路径，默认本包 routes.json'],
  ['--endpoint <id>', '限定视角：只按该已注册端点的路由做差异'],
  ['--token <token>', '覆盖鉴权 token（默认取匹配端点的 secretRef）'],
  ['--timeout <ms>', '单次探测超时，默认 2000'],
  ['--concurrency <n>', '并发数，默认 6'],
  ['--include-writes', '连写端点一起探（默认跳过，避免误下发）'],
  ['--no-openapi', '不尝试 openapi/swagger 文档探测'],
  ['--strict', '有失效接口或未映射能力时返回码 1（给 CI 用）'],
  ['--json', '机器可读输出'],
] as const;

/**
 * The longest option has 17 characters, so padding to 20 leaves three blanks; one of 20 or more
 * would run into its text.
 */
export const USAGE = [
  'davudov-probe · 接口探测与差异工具',
  '',
  '用法：davudov-probe --base <base> [选项]',
  '',
  '选项：',
  ...OPTIONS.map(([option, text]) => `  ${option.padEnd(20)}${text}`),
].join('\n');

export function readProbeOptions(args: readonly string[]): ProbeOptions {
  const { values, flags, unknown } = readOptions(args, {
    values: ['base', 'prefix', 'routes', 'endpoint', 'token', 'timeout', 'concurrency'],
    flags: ['include-writes', 'no-openapi', 'strict', 'json', 'help'],
  });
  // These two are taken out because they become numbers; the remaining texts are passed on as
  // written, and those not given stay undefined.
  const { timeout, concurrency, ...texts } = values;
  // The length of the table goes in with the concurrency, as workers beyond one per path would
  // find nothing to do. `openapi` is on unless `--no-openapi` turns it off.
  return {
    ...texts,
    timeoutMs: timeLimit(timeout, 2000),
    concurrency: countWithin(concurrency, 6, PROBE_PATHS.length),
    includeWrites: Boolean(flags['include-writes']),
    openapi: !flags['no-openapi'],
    strict: Boolean(flags.strict),
    json: Boolean(flags.json),
    help: tellUnknown(unknown) || Boolean(flags.help),
  };
}
