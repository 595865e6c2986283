// Tries the client for Windows under Wine: the tests of what meets the system, then the client as its user starts it.
// node scripts/run.mjs scripts/ci/windows.ts [test file …]
import '../lib/test-env.ts';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codeRoot, runChild } from '#common';
import { makeLab, openedLab } from './windows/lab.ts';

/**
 * This is the number of machines for the test files and also the divisor that shares the files
 * out.
 */
const WORKERS = 4;
/** A free machine takes three minutes for everything. */
const LONGEST_MS = 30 * 60_000;
/** They show the client in a browser of this system. */
const ELSEWHERE = /^apps\/desktop\/host-tests\//;

// This comes before the folder is made, because it ends the process when Wine can't be installed.
installWine();
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarnello-windows-'));
// An `exit` handler can't wait for asynchronous work, so the folder is removed synchronously;
// `process.exit` below still triggers it.
process.on('exit', () => fs.rmSync(folder, { recursive: true, force: true }));
const begun = performance.now();
const say = (what: string) => console.log(`\n── ${what} (${Math.round((performance.now() - begun) / 1000)} s)`);
await makeLab(folder);
say('the client is installed');
process.env.WINDOWS_LAB = folder;

const given = process.argv.slice(2);
const usual = fs.globSync('{packages/{common,runtime,profile},apps/{agent,desktop},scripts/launch}/**/*.test.ts', {
  cwd: codeRoot,
});
/**
 * The filter holds for named files too. Sorting keeps the shares the same from run to run.
 */
const files = (given.length ? given : usual).filter((file) => !ELSEWHERE.test(file)).sort();
/**
 * Files are dealt out by their index: of ten, worker 0 gets numbers 0, 4 and 8, and the four
 * shares are 3, 3, 2 and 2. The client itself is tried at the same time, but not when single files
 * were named.
 */
const results = await Promise.all([
  ...Array.from({ length: WORKERS }, (_, worker) =>
    runTests(
      worker,
      files.filter((_, at) => at % WORKERS === worker),
    ),
  ),
  given.length ? true : useClient(),
]);
process.exit(results.every(Boolean) ? 0 : 1);

function installWine(): void {
  // If there is no `wine` program, `status` is null, and the installation goes on.
  if (spawnSync('wine', ['--version']).status === 0) return;
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const apt = (...args: string[]) =>
    spawnSync('apt-get', ['-qq', '-o', 'DPkg::Lock::Timeout=600', ...args], { env, encoding: 'utf8' });
  // The result of the update isn't looked at; whether the installation works decides.
  apt('update');
  const { status, stderr } = apt('install', '-y', '--no-install-recommends', 'wine');
  if (status === 0) return;
  console.error(`Wine can't be had, so nobody knows whether the client runs on Windows.\n${stderr}`);
  process.exit(1);
}

/** One after the other, on a machine of their own. */
async function runTests(worker: number, tests: string[]): Promise<boolean> {
  // With fewer files than workers some shares are empty, and `--test` without files would search
  // for tests itself.
  if (!tests.length) return true;
  const machine = openedLab()!.machine(`tests-${worker}`);
  const output = path.join(folder, `tests-${worker}.log`);
  const args = [
    '--import=./scripts/lib/test-env.ts',
    '--test',
    '--test-concurrency=1',
    '--test-reporter=spec',
    ...tests,
  ];
  // Ending the machine is meant to bring about the `exit` awaited below. An end by signal gives
  // the code null, which counts as failed.
  const tooLate = setTimeout(machine.end, LONGEST_MS);
  const [code] = await once(machine.start(args, { output }), 'exit');
  clearTimeout(tooLate);
  await machine.end();
  say(`tests, part ${worker + 1} of ${WORKERS}`);
  // The log is printed in one piece after the run, so the output of the parallel workers doesn't
  // mix.
  console.log(fs.readFileSync(output, 'utf8'));
  return code === 0;
}

async function useClient(): Promise<boolean> {
  const test = path.join(import.meta.dirname, 'windows/client.test.ts');
  const { ok, stdout } = await runChild(process.execPath, ['--test', '--test-reporter=spec', test], {
    timeoutMs: LONGEST_MS,
  });
  say('the client in use');
  console.log(stdout);
  return ok;
}
