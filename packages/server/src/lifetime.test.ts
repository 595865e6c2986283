/*
 * Runs real child processes, because signals, exit codes and broken pipes belong to a whole
 * process. Each child gets its program as text through `--eval` and prints `ready` once it is set
 * up; the parent waits for that line before it disturbs the child. What the child printed, its
 * exit code or a file it left then shows the outcome.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';

const skip = process.platform === 'win32' && 'Windows sends no signals';

test('a service ends in order when it is told to, or when its terminal closes', { skip }, async () => {
  const script = `
    import { createService, route, runService } from '#server';
    const envelope = { success: (data) => data, refusal: ({ reason }) => reason };
    const service = createService({ routes: [], envelope });
    const onSignal = async (signal) => {
      console.log(signal);
      await new Promise((resolve) => setTimeout(resolve, 300));
      console.log('done');
    };
    await runService(service, { host: '127.0.0.1', port: 0, name: 'test', onSignal });
    console.log('ready');`;
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) {
    const child = spawn(process.execPath, ['--input-type=module-typescript', '--eval', script], {
      cwd: import.meta.dirname,
    });
    // The handlers are in place once this line arrives; a signal sent earlier would kill the child
    // by default.
    await once(child.stdout, 'data');
    child.kill(signal);
    let said = String(await once(child.stdout, 'data'));
    child.stdout.on('data', (more) => {
      said += more;
    });
    child.kill(signal); // systemd tells the whole group, and whoever started the service tells it again
    // `close` comes after the output has ended, so `said` is whole; a second run of the handler
    // would print the signal's name twice.
    const [code] = await once(child, 'close');
    assert.deepEqual([said.trim(), code], [`${signal}\ndone`, 0]);
  }
});

test('a service whose output nobody reads any more works on quietly', async (t) => {
  // The count goes through a file, since both output pipes are gone by then.
  const faults = path.join(tempDir(t), 'faults');
  const script = `
    import fs from 'node:fs';
    import { outliveFaults } from '#server';
    let faults = 0;
    process.on('uncaughtException', () => { faults++; });
    outliveFaults('test');
    process.stdin.resume().on('end', async () => {
      for (let n = 0; n < 20; n++) {
        console.error('line');
        await new Promise(setImmediate);
      }
      fs.writeFileSync(${JSON.stringify(faults)}, String(faults));
      process.exit();
    });
    console.log('ready');`;
  const child = spawn(process.execPath, ['--input-type=module-typescript', '--eval', script], {
    cwd: import.meta.dirname,
  });
  await once(child.stdout, 'data');
  child.stdout.destroy();
  child.stderr.destroy();
  // Ending the input starts the child's writing, so it must follow the destroyed pipes.
  child.stdin.end();
  await once(child, 'exit');
  assert.equal(fs.readFileSync(faults, 'utf8'), '0');
});
