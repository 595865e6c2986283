import path from 'node:path';
import { installPath } from '#common';
import { DEV, fail, print } from '../print.ts';
import { resolveTargets } from '../slot/services.ts';
import { fromRoot, parseSlot, slotDir } from '../slot/slots.ts';
import { readState, recordsOf } from '../slot/state.ts';
import type { Options } from './options.ts';
import { lastLines } from './tail.ts';

const USUAL_LINES = '80';

export function cmdLogs(options: Options): void {
  const slot = parseSlot(options.slot);
  const count = Number(options.tail ?? USUAL_LINES);
  if (options.tail === true || !Number.isInteger(count) || count < 1) fail(`--tail 需为正整数（收到 ${options.tail}）`);
  const state = readState(slot);
  const names = options.service ? resolveTargets(options.service) : recordsOf(state).map(([name]) => name);
  if (names.length === 0) {
    print(`[dev logs] slot ${slot} 没有日志。先 ${DEV} start --slot ${slot}`);
    return;
  }
  for (const name of names) {
    const recorded = state?.services[name]?.log;
    const log = recorded ? installPath(recorded) : path.join(slotDir(slot), `${name}.log`);
    print(`\n──── ${name} (${fromRoot(log)}) ────`);
    print(lastLines(log, count) || '(空)');
  }
  print();
}
