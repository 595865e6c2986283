// npm test              everything: types, lint, unit, integration and browser tests
// npm test -- <path> …  only the tests under these paths, without the checks
import './lib/test-env.ts';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codeRoot } from '#common/install-root';
import { buildPages } from './build-pages.ts';
import { checkSources } from './check.ts';
import { runTests } from './lib/run-tests.ts';

const paths = process.argv.slice(2);
const isSound = paths.length > 0 || checkSources();

await buildPages();
process.env.NODE_COMPILE_CACHE ??= path.join(codeRoot, 'node_modules/.cache/tests'); // they start services by the hundred
const found = (paths.length ? paths : ['packages', 'services', 'apps', 'plugins', 'scripts', 'tests']).flatMap(
  (place) =>
    fs.statSync(path.join(codeRoot, place), { throwIfNoEntry: false })?.isDirectory()
      ? fs.globSync(`${place}/**/*.test.ts`, { cwd: codeRoot, exclude: (name) => name === 'node_modules' })
      : [place],
);
const atOnce = Math.ceil(os.availableParallelism() * 1.5); // they often wait for the programs that they start
console.log('\n── tests');
const passed = await runTests(found.sort(), atOnce);
process.exit(isSound && passed ? 0 : 1);
