/*
 * Delivers a series of builds into one folder under a mocked clock, and checks after each which
 * shared scripts are still there.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { OutputFile } from 'esbuild';
import { tempDir } from '#tests/support';
import { deliverScripts } from './built-files.ts';

const MINUTE = 60_000;

test('an open page finds its scripts for an hour after they were replaced, however old they are', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const folder = tempDir(t);
  // `a` is replaced at minute 600. At 659 it is 59 minutes old and stays; at 661 it is past the
  // hour and goes. It returns at 1261 and is replaced again at 1271, so at 1326 only 55 minutes
  // count.
  const builds: [minutesLater: number, part: string, kept: string[]][] = [
    [0, 'a', ['a']],
    [600, 'b', ['a', 'b']],
    [59, 'b', ['a', 'b']],
    [2, 'b', ['b']],
    [600, 'a', ['a', 'b']],
    [10, 'b', ['a', 'b']],
    [55, 'b', ['a', 'b']], // it was in use again meanwhile
  ];
  for (const [minutesLater, part, kept] of builds) {
    t.mock.timers.tick(minutesLater * MINUTE);
    const files = { 'main.js': `import './shared/${part}.js';`, [`shared/${part}.js`]: part };
    const built = Object.entries(files).map(([name, text]) => ({ path: path.join(folder, name), text }) as OutputFile);
    deliverScripts(built, folder);
    assert.deepEqual(
      fs.readdirSync(path.join(folder, 'shared')).sort(),
      kept.map((name) => `${name}.js`),
    );
    assert.equal(fs.readFileSync(path.join(folder, 'main.js'), 'utf8'), files['main.js']);
  }
});
