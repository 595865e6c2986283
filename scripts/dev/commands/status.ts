import { print, printLine } from '../print.ts';
import { portFree } from '../slot/ports.ts';
import { isRunning, waitService } from '../slot/processes.ts';
import { ALL_SERVICES, SERVICES } from '../slot/services.ts';
import { parseSlot, SLOTS } from '../slot/slots.ts';
import { readState } from '../slot/state.ts';
import type { Options } from './options.ts';

const HEALTH_LIMIT_MS = 3000;

/** Shows what listens on the slot's ports. It changes nothing. */
export async function cmdStatus(options: Options): Promise<void> {
  const slot = parseSlot(options.slot);
  const state = readState(slot);
  print(`\n[dev status] slot ${slot} · ${state ? `记录于 ${state.startedAt}` : '无启动记录'}\n`);
  let shown = 0;
  for (const name of ALL_SERVICES) {
    const port = SLOTS[slot]![SERVICES[name].port];
    const record = state?.services[name];
    const isBusy = !(await portFree(port));
    if (!record && !isBusy) continue;
    const runs = record && (await isRunning(record));
    const isHealthy = isBusy && (await waitService(slot, name, HEALTH_LIMIT_MS));
    const who = runs ? `PID ${record.pid}` : isBusy ? '外部进程' : '未运行';
    const health = isHealthy ? 'health=OK' : isBusy ? 'health=FAIL' : '';
    const line = `${name.padEnd(8)} :${String(port).padEnd(6)} ${who} ${health}`;
    printLine(isHealthy ? 'ok' : isBusy ? 'warn' : '--', line);
    shown++;
  }
  if (!shown) print('  槽位没有任何服务在监听。');
  print();
}
