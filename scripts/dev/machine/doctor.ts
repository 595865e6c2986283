/*
 * Runs the checks in turn, prints a line for each and closes with the counts. The checks share
 * nothing but the form of their result, and its level alone decides the outcome: a `warn` is
 * shown, but only a `fail` makes the answer false.
 */
import { installRoot } from '#common';
import type { Options } from '../commands/options.ts';
import { type Level, print, printLine } from '../print.ts';
import { parseSlot } from '../slot/slots.ts';
import { checkDsh, checkExecutable, checkModelKey } from './agent.ts';
import type { DoctorCheck } from './check.ts';
import { checkClient, checkPorts } from './slot-ports.ts';
import { checkVersions } from './versions.ts';
import {
  checkIntegrity,
  checkPathLength,
  checkRuntime,
  checkServices,
  checkTree,
  checkWorkingCopy,
} from './working-copy.ts';

/** Looks over the machine and the working copy, and starts nothing. Gives whether work can go on. */
export async function cmdDoctor(options: Options): Promise<boolean> {
  // Throws on a wrong slot, so it stands before the first output.
  const slot = parseSlot(options.slot);
  print(`\n[dev doctor] 工作区 ${installRoot()}\n`);
  // Printed in this order. `icacls` belongs to Windows, so the list is one entry longer there.
  const checks: DoctorCheck[] = [
    checkRuntime(),
    checkWorkingCopy(),
    checkVersions(),
    checkTree(),
    checkDsh(),
    checkExecutable(),
    checkModelKey(),
    await checkPorts(slot),
    await checkClient(),
    ...(process.platform === 'win32' ? [await checkIntegrity()] : []),
    checkPathLength(),
    checkServices(),
  ];
  for (const { level, name, detail, hint } of checks) {
    printLine(level, `${name}：${detail}`);
    // Many checks fill in their hint even when all is well, so the level has to be tested here.
    if (level !== 'ok' && hint) print(`           → ${hint}`);
  }
  const count = (level: Level) => checks.filter((check) => check.level === level).length;
  print(`\n[dev doctor] ${checks.length} 项：${count('fail')} 阻断 / ${count('warn')} 提醒\n`);
  return count('fail') === 0;
}
