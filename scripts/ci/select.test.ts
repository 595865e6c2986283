/*
 * Checks the choice of tests at three levels. A small made-up table goes straight through the
 * selection, so the expected plans can be worked out by hand; the project's real table is then
 * compared with the files on disk; and the command itself runs as a child process with temporary
 * tables and scripts, which shows its exit codes and its output.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { tempDir } from '#tests/support';
import { runScript } from '../lib/run.fixture.ts';
import { computeSelection, isScript, loadModules, type ModuleTable, normalizeFile } from './selection.ts';

/**
 * The paths have no slash at their end, so `src/pumps` also matches `src/pumps2/a.ts`. `live.ts`
 * belongs to a module and is manual as well, which lets one table show it being left out, skipped
 * and included.
 */
const TABLE: ModuleTable = {
  modules: {
    pumps: { paths: ['src/pumps'], exclude: ['src/pumps/docs'], tests: ['tests/pumps', 'live.ts'] },
    doors: { paths: ['src/doors'], tests: ['doors.ts', 'win.ts'] },
  },
  always: ['lint.ts'],
  fallback: ['smoke.ts', 'lint.ts'],
  manual: ['live.ts'],
  windowsOnly: ['win.ts'],
};

test('a change gets the checks of what it touches', () => {
  const everything = ['tests/pumps', 'doors.ts', 'win.ts', 'lint.ts'];
  // Each case holds changed files parted by spaces, the options, and the plan in its exact order.
  // For `src/doors/a.ts smoke.ts` the module gives `doors.ts` and `win.ts`, `always` adds
  // `lint.ts`, and the changed fallback entry brings in the whole fallback list, of which only
  // `smoke.ts` is still new and so comes last.
  const cases: [string, object, string[]][] = [
    ['src/pumps2/a.ts', {}, ['tests/pumps', 'lint.ts']],
    ['src/pumps/docs/a.md', {}, ['smoke.ts', 'lint.ts']],
    ['tests/pumps/a.test.ts', {}, ['tests/pumps', 'lint.ts']],
    ['tests/pumps-old/a.test.ts', {}, ['smoke.ts', 'lint.ts']],
    ['doors.ts', {}, ['doors.ts', 'win.ts', 'lint.ts']],
    ['src/doors/a.ts smoke.ts', {}, ['doors.ts', 'win.ts', 'lint.ts', 'smoke.ts']],
    ['modules.json', {}, everything],
    ['.ci/run', {}, everything],
    ['scripts/ci/select.ts', { includeManual: true }, ['tests/pumps', 'live.ts', 'doors.ts', 'win.ts', 'lint.ts']],
    ['src/doors/a.ts', { platform: 'windows' }, ['win.ts']],
    ['src/doors/a.ts', { platform: 'linux' }, ['doors.ts', 'lint.ts']],
  ];
  for (const [changed, options, plan] of cases) {
    const { tests } = computeSelection(TABLE, { changed: changed.split(' '), ...options });
    assert.deepEqual(tests, plan, changed + JSON.stringify(options));
  }
  assert.deepEqual(computeSelection(TABLE, { changed: ['src/pumps'] }).skipped, ['live.ts']);
  // The quoted name also has spaces around it, so trimming must come before the quotes are taken
  // off.
  assert.deepEqual(['.\\a\\b', " 'c/d' ", './e//f'].map(normalizeFile), ['a/b', 'c/d', 'e/f']);
});

test('the project’s own table names what is there, and every test', () => {
  const { modules, always, fallback, manual } = loadModules();
  // A manual entry counts as named here, so a test that needs a person still has its place in the
  // table.
  const entries = [...Object.values(modules).flatMap(({ tests }) => tests), ...always, ...fallback, ...manual];
  const places = [...entries, ...Object.values(modules).flatMap(({ paths }) => paths)];
  assert.deepEqual(
    places.filter((place) => !fs.existsSync(path.join(codeRoot, place))),
    [],
  );
  // Only folders are matched against the test files below; a `.test.ts` file that the table names
  // singly would still be reported as uncovered.
  const folders = entries.filter((entry) => !isScript(entry));
  const exclude = (name: string) => ['node_modules', 'var', 'dsh-home'].includes(path.basename(name));
  const tests = fs.globSync('**/*.test.ts', { cwd: codeRoot, exclude });
  // Without this, a pattern that finds nothing would let the next assertion pass on an empty list.
  assert.ok(tests.length > 0);
  assert.deepEqual(
    tests.filter((file) => !folders.some((folder) => file.startsWith(`${folder}/`))),
    [],
  );
});

test('the plan runs in its order, up to the first check that fails', async (t) => {
  const folder = tempDir(t);
  // The absolute path it returns still works when the command starts its children in the code
  // root.
  const write = (name: string, text: string) => {
    fs.writeFileSync(path.join(folder, name), text);
    return path.join(folder, name);
  };
  const good = write('good.ts', 'console.log("well")');
  // The unusual code 3 shows that the summary passes on the script's own code, while the command
  // itself ends with 1.
  const bad = write('bad.ts', 'process.exit(3)');
  const late = write('late.ts', '');
  const table = (tests: string[]) =>
    write('modules.json', JSON.stringify({ modules: { all: { paths: ['src/'], tests } } }));

  const failing = await runScript('ci/select.ts', ['--modules', table([good, bad, late]), 'src/a', '--exec', '--json']);
  // With `--exec` the JSON summary is printed after the output of the checks, so it is the last
  // line.
  const { ok, planned, passed, failed } = JSON.parse(failing.output.at(-1)!);
  assert.deepEqual([failing.code, ok, planned, passed, failed], [1, false, 3, 1, [{ test: bad, code: 3 }]]);
  const passing = await runScript('ci/select.ts', ['--modules', table([good]), '--changed', 'src/a', '--exec']);
  assert.equal(passing.code, 0);
  // `well` comes from the planned script, which proves that it ran and that its output got
  // through.
  assert.ok(passing.output.includes('命中模块：all') && passing.output.includes('well'), passing.output.join('\n'));
});

test('what can’t be planned is said, with the usage', async (t) => {
  const file = path.join(tempDir(t), 'modules.json');
  // The module has `paths` but no `tests`, so it is refused although the JSON is valid.
  fs.writeFileSync(file, '{"modules":{"a":{"paths":[]}}}');
  const cases: [string[], string][] = [
    [[], '没有变更文件：用 --changed / --stdin / --all 之一'],
    [['--all', '--modules'], '--modules 需要一个文件路径'],
    [['--all', '--modules', file], '模块 a 缺少 paths/tests 数组'],
    [['--all', '--modules', `${file}x`], `找不到模块表：${file}x`],
    [['--all', '--platform', 'mac'], '--platform 只能是 linux 或 windows'],
    [['--everything'], '未知参数：--everything'],
  ];
  for (const [args, message] of cases) {
    const { code, output } = await runScript('ci/select.ts', args);
    // The second line is the first line of the usage text; code 2 sets a bad call apart from a
    // failed check, which gives 1.
    assert.deepEqual([code, output.slice(0, 2)], [2, [`select: ${message}`, '用法：']]);
  }
});
