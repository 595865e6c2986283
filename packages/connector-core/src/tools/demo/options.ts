/*
 * Turns the arguments into the demo's options, laying the given bases over a copy of the
 * environment and treating an unknown option as a request for help.
 */
import { countWithin } from '#common';
import type { Logger } from '../../invoke.ts';
import type { Environment } from '../../types.ts';
import { readOptions, tellUnknown } from '../options.ts';

export interface DemoOptions {
  /** Code of a line; empty for all. */
  project: string;
  pageSize: number;
  routes?: string;
  env: Environment;
  logger?: Logger;
  help: boolean;
}

export const USAGE =
  '用法：davudov-connector-demo [--base <直连 base>] [--proxy-base <代理 base>] [--project <线路编码>] [--verbose]';

/** The bases are set for this run alone; the process's own environment stays as it is. */
export function readDemoOptions(args: readonly string[]): DemoOptions {
  const { values, flags, unknown } = readOptions(args, {
    values: ['base', 'proxy-base', 'project', 'page-size', 'routes'],
    flags: ['verbose', 'help'],
  });
  const { base, 'proxy-base': proxy } = values;
  // Spreading a missing or empty base adds nothing, so a value from the environment stands. A
  // given one is spread later and wins; `--base` sets two variables at once. `tellUnknown` runs
  // before the help flag is looked at, so unknown options are reported even with `--help`.
  return {
    project: values.project ?? '',
    pageSize: countWithin(values['page-size'], 3, 200),
    routes: values.routes,
    env: {
      ...process.env,
      ...(base && { DAVUDOV_DIRECT_BASE: base, DAVUDOV_VIDEO_BASE: base }),
      ...(proxy && { DAVUDOV_PROXY_BASE: proxy }),
    },
    logger: flags.verbose ? verboseLogger : undefined,
    help: tellUnknown(unknown) || Boolean(flags.help),
  };
}

/**
 * Warnings go to stderr, the other levels to stdout.
 */
const verboseLogger: Logger = {
  debug: (message) => console.log(`   · [debug] ${message}`),
  info: (message) => console.log(`   · ${message}`),
  warn: (message) => console.error(`   ! ${message}`),
};
