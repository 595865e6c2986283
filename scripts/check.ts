// Looks at the sources without running them: types, lint and format.
import { spawnSync } from 'node:child_process';
import path from 'node:path';
import { codeRoot } from '#common/install-root';

const bin = (name: string) => path.join(codeRoot, 'node_modules', '.bin', name);

/** Shows a program's own output below a title, and says whether it went well. */
export function runTitled(title: string, command: string, args: string[]): boolean {
  console.log(`\n── ${title}`);
  return spawnSync(command, args, { cwd: codeRoot, stdio: 'inherit' }).status === 0;
}

export function checkSources(): boolean {
  const results = [
    runTitled('types', bin('tsc'), ['-p', '.']),
    runTitled('types of the pages', bin('tsc'), ['-p', 'apps/web']),
    runTitled('types of the page tests', bin('tsc'), ['-p', 'apps/web/tsconfig.tests.json']),
    runTitled('lint and format', bin('biome'), ['check', '--error-on-warnings', '.']),
  ];
  return results.every(Boolean);
}

if (import.meta.main) process.exitCode = checkSources() ? 0 : 1;
