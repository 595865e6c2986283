import fs from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { print, printLine } from '../print.ts';
import { busyPorts } from '../slot/ports.ts';
import { endService, isRunning } from '../slot/processes.ts';
import { parseSlot } from '../slot/slots.ts';
import { readState, recordsOf, stateFile } from '../slot/state.ts';
import { claimSlot } from './claim.ts';
import type { Options } from './options.ts';

const RELEASE_MS = 600;

/** Ends what the slot's record names, and nothing else: whoever holds a port without a record is left alone. */
export async function cmdStop(options: Options): Promise<void> {
  const slot = parseSlot(options.slot);
  if (recordsOf(readState(slot)).length === 0) {
    print(`[dev stop] slot ${slot} 没有记录在案的进程。`);
    return;
  }
  claimSlot(slot);
  const records = recordsOf(readState(slot));
  const running = [];
  for (const [name, record] of records) {
    if (!(await isRunning(record))) continue;
    print(`  - 停止 ${name}（PID ${record.pid}，:${record.port}）`);
    running.push(endService(record.pid));
  }
  await Promise.all(running);
  const ports = records.map(([, { port }]) => port);
  if ((await busyPorts(ports)).length) await wait(RELEASE_MS);
  const busy = await busyPorts(ports);
  fs.rmSync(stateFile(slot), { force: true });
  if (busy.length) {
    printLine('warn', `端口仍被占用：${busy.join(', ')}（可能有其他进程，或 taskkill 权限不足）`);
  } else print(`[dev stop] slot ${slot} 已停止。`);
}
