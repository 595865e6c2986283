// Started by containers.sh, once the engine runs.
import '../lib/test-env.ts';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot } from '#common/install-root';
import { runTitled } from '../check.ts';

/**
 * Naming files narrows the choice without bypassing the filter below: a named file whose text
 * lacks `installDocker(` is dropped too.
 */
const named = process.argv.slice(2);
const found = named.length ? named : fs.globSync(['services/**/*.test.ts', 'scripts/*.test.ts'], { cwd: codeRoot });
const textOf = (file: string) => fs.readFileSync(path.join(codeRoot, file), 'utf8');
const files = found.filter((file) => textOf(file).includes('installDocker(')).sort();

/**
 * An empty group counts as passed and starts nothing, because `node --test` without files would go
 * looking for tests itself.
 */
const run = (title: string, tests: string[], ...how: string[]) =>
  tests.length === 0 || runTitled(title, process.execPath, ['--test', '--test-reporter=spec', ...how, ...tests]);
const endsEngine = (file: string) => textOf(file).includes('stopEngine(');
/**
 * Both groups run before the results are judged, so a failure in the first doesn't hide one in the
 * second.
 */
const results = [
  run(
    'containers',
    files.filter((file) => !endsEngine(file)),
  ),
  run('containers whose engine ends', files.filter(endsEngine), '--test-concurrency=1'), // all share one
];
process.exit(results.every(Boolean) ? 0 : 1);
