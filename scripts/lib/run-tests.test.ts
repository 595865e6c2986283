/*
 * Checks the test runner from outside: each test writes small test files into a temporary folder,
 * has a separate Node process run them, and judges by its exit code and output. The separate
 * process keeps the runner's signal handlers and subscriptions out of this one.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { isAlive, runChild } from '#common';
import { tempDir, until } from '#tests/support';

/** Runs test files as `npm test` does. */
function run(folder: string, texts: Record<string, string>, limitMs?: number, more: NodeJS.ProcessEnv = {}) {
  const files = Object.entries(texts).map(([name, text]) => {
    const file = path.join(folder, `${name}.test.ts`);
    fs.writeFileSync(file, `import { test } from 'node:test';\n${text}`);
    return file;
  });
  const script = path.join(folder, 'run.ts');
  const runner = path.join(import.meta.dirname, 'run-tests.ts');
  // An omitted limit is written as the word `undefined`, which makes the default of `runTests`
  // apply.
  const call = `runTests(${JSON.stringify(files)}, 2, ${limitMs})`;
  // Turns the answer into an exit code, 0 for success and 1 for failure, which the tests below
  // compare.
  fs.writeFileSync(script, `import { runTests } from '${runner}';\nprocess.exit((await ${call}) ? 0 : 1);`);
  const { NODE_TEST_CONTEXT, ...env } = process.env; // within a test file, the runner would run nothing
  return runChild(process.execPath, [script], { env: { ...env, ...more }, timeoutMs: 240_000 });
}

test('a test file without an end is ended and named', async (t) => {
  // The loop blocks the event loop of its own process, so a timer in there can't fire; only the
  // 500 ms limit in the runner's process ends it.
  const { code, stderr } = await run(tempDir(t), { endless: 'for (;;);' }, 500);
  assert.equal(code, 1);
  assert.match(stderr, /endless\.test\.ts doesn't end/);
});

test('what a failed test leaves running ends with its file, and the others go on', async (t) => {
  const folder = tempDir(t);
  const left = path.join(folder, 'left');
  // The throwing hook makes the test fail. The program it leaves is detached, so it outlives its
  // parent, and it inherits the output, which keeps that open. Its process id goes to a file for
  // the check below.
  const leaves = `
    import { spawn } from 'node:child_process';
    import fs from 'node:fs';
    test('leaves something', (t) => {
      t.after(() => { throw new Error('a hook'); });
      const { pid } = spawn('${process.execPath}', ['-e', 'setInterval(Object, 1e6)'], { detached: true, stdio: 'inherit' });
      fs.writeFileSync('${left}', String(pid));
    });`;
  const { code, stdout } = await run(folder, { leaves, sound: "test('goes on', () => {});" });
  assert.equal(code, 1);
  // The dot doesn't match a line break, so the sound test must be reported on the very next line.
  assert.match(stdout, /✖ leaves something.*\n✔ goes on/);
  // A killed process may take a moment to vanish, hence the wait instead of a single look.
  await until('its end', () => !isAlive(Number(fs.readFileSync(left, 'utf8'))));
});

test('what programs print reaches a test without colours, also where the runner has them', async (t) => {
  const prints = `
    import assert from 'node:assert';
    import { execFileSync } from 'node:child_process';
    test('reads', () => assert.equal(String(execFileSync(process.execPath, ['-p', '1'])), '1\\n'));`;
  // With forced colours, Node would print the 1 between escape codes and the comparison in the
  // inner test would fail.
  const { code, stdout } = await run(tempDir(t), { prints }, undefined, { FORCE_COLOR: '1' });
  assert.equal(code, 0, stdout);
});
