import { describeError } from '#common';
import { open } from '../../../apps/desktop/platform/system/open.ts';
import { buildPages } from '../../build-pages.ts';
import { DEV, fail, print, printLine } from '../print.ts';
import { withKnownKey } from '../slot/data-key.ts';
import { makeEnv, makeFolders } from '../slot/environment.ts';
import { busyPorts, CLIENT_PORTS, portFree, portOwner } from '../slot/ports.ts';
import { endService, healthUrl, isRunning, spawnService, waitService } from '../slot/processes.ts';
import { addressOf, resolveTargets, SERVICES, type ServiceName } from '../slot/services.ts';
import { fromRoot, parseSlot, SLOTS } from '../slot/slots.ts';
import { readState, recordsOf, type SlotState, writeState } from '../slot/state.ts';
import { claimSlot } from './claim.ts';
import type { Options } from './options.ts';
import { lastLines } from './tail.ts';

export async function cmdStart(options: Options): Promise<void> {
  const slot = parseSlot(options.slot);
  const names = resolveTargets(options.only);
  makeFolders(slot);
  claimSlot(slot);
  const state = await standing(slot);
  const active = new Set([...names, ...recordsOf(state).map(([name]) => name)]);
  await leaveClientAlone(slot, names, state);
  const env = await withKnownKey(makeEnv(slot, active));
  await buildPages();
  print(`\n[dev start] slot ${slot} · ${names.join(', ')}`);
  for (const name of names) await bringUp(name, state, env, Boolean(options.force));
  writeState(slot, state);
  greet(slot, state);
  if (options.open && state.services.web) {
    const page = `${addressOf(SLOTS[slot]!.web)}/shell.html`;
    open(page).catch((fault) => printLine('warn', `打不开浏览器：${describeError(fault)}`));
  }
}

/** What still runs of the slot. */
async function standing(slot: number): Promise<SlotState> {
  const state = readState(slot) ?? { slot, startedAt: new Date().toISOString(), services: {} };
  for (const [name, record] of recordsOf(state)) {
    if (!(await isRunning(record))) delete state.services[name];
  }
  return state;
}

async function leaveClientAlone(slot: number, names: ServiceName[], state: SlotState): Promise<void> {
  if (slot !== 0 || !names.some((name) => name === 'mock' || name === 'web')) return;
  const own = recordsOf(state).map(([, { port }]) => port);
  if ((await busyPorts(CLIENT_PORTS.filter((port) => !own.includes(port)))).length === 0) return;
  fail('slot 0 的 18080/18090 正被已安装客户端占用。\n  开发请用 --slot 1（默认），或先退出客户端。');
}

async function bringUp(name: ServiceName, state: SlotState, env: NodeJS.ProcessEnv, force: boolean): Promise<void> {
  const { slot, services } = state;
  const port = SLOTS[slot]![SERVICES[name].port];
  const running = services[name];
  if (running && !force) {
    print(`  - ${name} 已在运行（PID ${running.pid}，:${running.port}）`);
    return;
  }
  if (running) {
    await endService(running.pid);
    delete services[name];
    writeState(slot, state);
  }
  if (!(await portFree(port))) {
    const owner = await portOwner(port);
    const held = `端口 ${port}（${name}）已被占用${owner && `：${owner}`}。`;
    fail(`${held}\n  换槽位 --slot 2/3，或先 ${DEV} stop --slot ${slot}`);
  }
  const { pid, log } = await spawnService(slot, name, env);
  const startedAt = new Date().toISOString();
  services[name] = { pid, port, script: SERVICES[name].entry, log: fromRoot(log), startedAt };
  writeState(slot, state);
  print(`  - ${name} 启动 PID ${pid}，等待健康检查 …`);
  const health = healthUrl(slot, name);
  if (!(await waitService(slot, name, undefined, pid))) {
    const last = lastLines(log, 40);
    await endService(pid);
    delete services[name];
    writeState(slot, state);
    fail(`${name} 未通过健康检查（${health}）。日志：${fromRoot(log)}\n${last}`);
  }
  print(`  - ${name} 就绪 ${health}`);
}

function greet(slot: number, { services }: SlotState): void {
  const { web, mock } = SLOTS[slot]!;
  print(`\n[dev start] 完成。槽位 ${slot}：`);
  if (services.web) {
    print(`  主界面   ${addressOf(web)}/shell.html`);
    print(`  对话     ${addressOf(web)}/chat.html`);
  }
  if (services.mock) {
    print(`  本机网关 ${addressOf(mock)}/health`);
    print(`  自检     ${addressOf(mock)}/selfcheck`);
  }
  print(`  日志     var/dev/slot-${slot}/`);
  print(`\n提示：改 apps/web/public 下文件 → 刷新浏览器；改 services/** → ${DEV} stop && start（或只重启单个服务）。`);
}
