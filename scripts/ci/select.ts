// Decides by the changed files which checks a change needs, and runs them if asked to.
// git diff --name-only main | node scripts/run.mjs scripts/ci/select.ts --stdin --exec
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, describeError } from '#common';
import { execAll } from './execution.ts';
import { computeSelection, loadModules, type Selection, type SelectionOptions } from './selection.ts';

const USAGE = `用法：
  --changed <files…>  显式传变更文件（也可多行）
  --stdin             从 stdin 读（一行一个，CI 用）
  --all               全量
可选：--json（机器可读） --exec（顺序执行） --modules <file>（换模块表）`;

/**
 * `run` takes these fields out by name, and what is left over goes to the selection as its
 * options; a new field that concerns the command alone must be taken out there too.
 */
interface Options extends SelectionOptions {
  stdin?: boolean;
  json?: boolean;
  exec?: boolean;
  help?: boolean;
  modulesFile: string;
}

// The code is 0 for success, 1 when a planned check failed and 2 for anything thrown, such as an
// unknown argument or an unreadable table. Setting `exitCode` instead of calling `process.exit`
// lets pending output be written first.
try {
  process.exitCode = await run(readOptions(process.argv.slice(2)));
} catch (error) {
  console.error(`select: ${describeError(error)}\n${USAGE}`);
  process.exitCode = 2;
}

async function run({ help, stdin, json, exec, modulesFile, ...options }: Options): Promise<number> {
  if (help) {
    console.log(USAGE);
    return 0;
  }
  // `--stdin` passes even if nothing arrives there: the list of changes is then empty, no module
  // is hit, and the plan is the fallback plus what always runs.
  if (!options.all && !stdin && !options.changed.length) {
    throw new Error('没有变更文件：用 --changed / --stdin / --all 之一');
  }
  const table = loadModules(modulesFile);
  const changed = [...options.changed, ...(stdin ? readLines() : [])];
  const selection = computeSelection(table, { ...options, changed });
  if (!json) printHuman(selection);
  // This returns before the selection is printed as JSON, so `--json --exec` gives the summary of
  // the run instead.
  if (exec) return (await execAll(selection.tests, { json })) ? 0 : 1;
  const named = path.relative(codeRoot, path.resolve(codeRoot, modulesFile)).replaceAll('\\', '/');
  if (json) console.log(JSON.stringify({ ...selection, modulesFile: named }, null, 2));
  return 0;
}

function readOptions(args: string[]): Options {
  const options: Options = { changed: [], modulesFile: 'modules.json' };
  const left = [...args];
  // The comparison is with `undefined` because an empty argument is falsy and would otherwise end
  // the loop early. Options that take a value shift it off here, so it isn't read as a changed
  // file.
  for (let arg = left.shift(); arg !== undefined; arg = left.shift()) {
    if (arg === '--help' || arg === '-h') options.help = true;
    else if (arg === '--changed')
      continue; // the files follow
    else if (arg === '--stdin') options.stdin = true;
    else if (arg === '--all') options.all = true;
    else if (arg === '--json') options.json = true;
    else if (arg === '--exec') options.exec = true;
    else if (arg === '--include-manual') options.includeManual = true;
    else if (arg === '--platform') options.platform = left.shift();
    else if (arg === '--modules') options.modulesFile = left.shift() ?? fail('--modules 需要一个文件路径');
    else if (arg.startsWith('--')) fail(`未知参数：${arg}`);
    else options.changed.push(arg);
  }
  return options;
}

/**
 * The return type `never` lets a call stand after `??` where a string is expected.
 */
function fail(message: string): never {
  throw new Error(message);
}

function readLines(): string[] {
  try {
    // A line break at the end leaves an empty last entry, which the selection drops after
    // normalizing.
    return fs.readFileSync(process.stdin.fd, 'utf8').split(/\r?\n/);
  } catch {
    return []; // nothing is connected there
  }
}

function printHuman({ changed, modules, tests, always, fallback, full, skipped = [] }: Selection): void {
  console.log(`# 按 diff 选测试（${full ? '全量' : `${changed.length} 个变更文件`}）`);
  if (!full) for (const file of changed) console.log(`  变更 ${file}`);
  console.log(`命中模块：${modules.join(', ') || '（无 · 只跑 always + fallback）'}`);
  console.log(`计划执行 ${tests.length} 个：`);
  for (const entry of tests) {
    // An entry in both lists is marked `[always]`, since that is asked first.
    const mark = always.includes(entry) ? ' [always]' : fallback.includes(entry) ? ' [fallback]' : '';
    console.log(`  ${entry}${mark}`);
  }
  if (!skipped.length) return;
  console.log(`跳过 ${skipped.length} 个（需本地密钥 / 人工环境，加 --include-manual 才跑）：`);
  for (const entry of skipped) console.log(`  ${entry} [manual]`);
}
