import type { ChildProcess } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import path from 'node:path';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

/** Only what hangs takes so long, on the busiest machine. */
const TEST_LIMIT_MS = 20 * 60_000;
const FILE_LIMIT_MS = 3 * TEST_LIMIT_MS;

/**
 * Runs test files, so many at once, and says whether all went well. It always ends, names what didn't, and leaves nothing
 * running that a test has started.
 */
export async function runTests(files: string[], concurrency: number, fileLimitMs = FILE_LIMIT_MS): Promise<boolean> {
  subscribe('child_process', (message) => limit((message as { process: ChildProcess }).process, fileLimitMs));
  const stop = new AbortController();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => stop.abort());
  const events = run({
    files,
    concurrency,
    timeout: TEST_LIMIT_MS,
    forceExit: true,
    signal: stop.signal,
    execArgv: ['--import', path.join(import.meta.dirname, 'end-with-test.ts')],
  });
  let passed = false;
  events.on('test:summary', ({ file, success }) => {
    if (!file) passed = success;
  });
  for await (const text of events.compose(new spec())) process.stdout.write(text);
  return passed;
}

/** A test that never lets go of its processor notices no limit of its own, and a file runs while anything has its output. */
function limit(file: ChildProcess, ms: number): void {
  const timer = setTimeout(() => {
    console.error(`${file.spawnargs.at(-1)} doesn't end, or something that it left running doesn't.`);
    file.kill('SIGKILL');
    file.stdout?.destroy();
    file.stderr?.destroy();
  }, ms);
  file.once('close', () => clearTimeout(timer));
}
