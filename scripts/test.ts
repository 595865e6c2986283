// npm test              everything: types, lint, unit, integration and browser tests
// npm test -- <path> …  only the tests under these paths, without the checks
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot } from '#common/install-root';
import { buildPages } from './build-pages.ts';

const paths = process.argv.slice(2);
const bin = (name: string) => path.join(codeRoot, 'node_modules', '.bin', name);

function run(title: string, command: string, args: string[]): boolean {
  console.log(`\n── ${title}`);
  return spawnSync(command, args, { cwd: codeRoot, stdio: 'inherit' }).status === 0;
}

const checks = paths.length
  ? []
  : [
      () => run('types', bin('tsc'), ['-p', '.']),
      () => run('types of the pages', bin('tsc'), ['-p', 'apps/web']),
      () => run('types of the page tests', bin('tsc'), ['-p', 'apps/web/tsconfig.tests.json']),
      () => run('lint and format', bin('biome'), ['check', '--error-on-warnings', '.']),
    ];
const failed = checks.filter((check) => !check()).length;

await buildPages();
const found = (paths.length ? paths : ['packages', 'services', 'apps', 'plugins', 'scripts', 'tests']).flatMap(
  (place) =>
    fs.existsSync(place) && fs.statSync(place).isDirectory()
      ? fs.globSync(`${place}/**/*.test.ts`, { cwd: codeRoot, exclude: (name) => name === 'node_modules' })
      : [place],
);
const passed = run('tests', process.execPath, ['--test', '--test-reporter=spec', ...found.sort()]);
process.exit(failed || !passed ? 1 : 0);
