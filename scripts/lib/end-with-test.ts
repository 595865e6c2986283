// Loaded into each test file: ends with it what its tests have started. They do so themselves, unless a hook fails, which
// keeps those after it from their work, or somebody presses Ctrl+C.
import type { ChildProcess } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import { killTree } from '#common/processes';

const running = new Set<ChildProcess>();

// A program that a test forks is given the same options.
if (process.argv[1]?.endsWith('.test.ts')) {
  delete process.env.FORCE_COLOR; // in a terminal the runner sets it, and tests read what their programs print
  subscribe('child_process', (message) => {
    const { process: child } = message as { process: ChildProcess };
    running.add(child);
    child.once('exit', () => running.delete(child));
  });
  process.on('exit', () => {
    for (const child of running) killTree(child);
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1));
}
