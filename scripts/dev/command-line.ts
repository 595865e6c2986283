import { describeError } from '#common';
import { cmdLogs } from './commands/logs.ts';
import { type Options, parseArgs } from './commands/options.ts';
import { cmdStart } from './commands/start.ts';
import { cmdStatus } from './commands/status.ts';
import { cmdStop } from './commands/stop.ts';
import { cmdDoctor } from './machine/doctor.ts';
import { cmdPrepare } from './machine/prepare.ts';
import { DEV, DevFailure, fail, print } from './print.ts';
import { ALL_SERVICES } from './slot/services.ts';
import { DEFAULT_SLOT, SLOTS } from './slot/slots.ts';

/** A command that gives false has found what must be mended first. */
type Command = (options: Options) => unknown;

const COMMANDS: Record<string, Command> = {
  doctor: cmdDoctor,
  prepare: cmdPrepare,
  start: cmdStart,
  stop: cmdStop,
  status: cmdStatus,
  logs: cmdLogs,
  help: printHelp,
  '--help': printHelp,
  '-h': printHelp,
};

/** Runs one command line and gives the exit code. */
export async function runDev([name = 'help', ...args]: string[]): Promise<number> {
  try {
    const command = Object.hasOwn(COMMANDS, name) && COMMANDS[name];
    if (!command) return fail(`未知命令：${name}（用 ${DEV} help 查看）`);
    return (await command(parseArgs(args).options)) === false ? 1 : 0;
  } catch (error) {
    const trace = error instanceof Error && error.stack;
    console.error(`\n[dev] ${error instanceof DevFailure ? error.message : trace || describeError(error)}\n`);
    return 1;
  }
}

function printHelp(): void {
  const { mock, web, data, sim, bff, relay, market, release, envsvc } = SLOTS[DEFAULT_SLOT]!;
  const client = `mock ${mock} · web ${web} · data ${data} · sim ${sim} · bff ${bff} · relay ${relay}`;
  print(`Tarnello 本机开发模式（dev slot）

  ${DEV} doctor  [--slot <n>]                                         体检（不启动任何服务）
  ${DEV} prepare [--link] [--force]                                   从已安装客户端补 dsh / runtime / dsh-home
  ${DEV} start   [--slot <n>] [--only <服务,…>] [--open] [--force]    启动服务
  ${DEV} stop    [--slot <n>]                                         停止本槽位启动的服务
  ${DEV} status  [--slot <n>]                                         查看端口和健康状态
  ${DEV} logs    [--slot <n>] [--service <服务>] [--tail <行数>]      查看日志末尾
  ${DEV} help                                                         显示本帮助

服务名：${ALL_SERVICES.join(', ')}（--only all 全起）

槽位端口（slot 0 预留给已安装客户端）：
slot ${DEFAULT_SLOT}  ${client} · market ${market} · release ${release} · env ${envsvc}`);
}
