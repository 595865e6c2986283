import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';

test('a service whose output nobody reads any more works on quietly', async (t) => {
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
  child.stdin.end();
  await once(child, 'exit');
  assert.equal(fs.readFileSync(faults, 'utf8'), '0');
});
