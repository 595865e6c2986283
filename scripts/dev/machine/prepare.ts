/*
 * Fills the working copy with the agent runtime, the runtime executable and a `dsh-home` folder,
 * taken from the first source that `prepareSource` finds. The git exclude list and the folders
 * come first, then the runtime and the executable, and last a test that the entry file is there.
 * `fail` throws and so ends the command at once, while a missing executable only warns.
 */
import fs from 'node:fs';
import path from 'node:path';
import { installPath, isFile } from '#common';
import { agentEntryIn } from '#runtime';
import type { Options } from '../commands/options.ts';
import { DEV, fail, print, printLine } from '../print.ts';
import { ensureGitExclude } from './git.ts';
import { dshSources, type PrepareSource, prepareSource, resolveRuntimeNode, runtimeSources } from './runtimes.ts';
import { copyTree, isPresent, makeJunction, removePath } from './trees.ts';

/** Brings in what chatting with DSH and packaging need, and git doesn't hold. */
export function cmdPrepare(options: Options): void {
  const source = prepareSource() ?? nothingFound();
  const dsh = installPath('dsh');
  // The working copy is the last source tried, so here neither installation has a runtime.
  // Rebuilding would then read from the very folder it replaces.
  if (source.kind === 'working-copy') {
    if (options.force) fail('仓库随包 dsh 是唯一可用来源，无法自我重建；请先安装Tarnello 客户端或 DSH。');
    const advice = '（要重建加 --force，但需要已安装客户端或 DSH 安装作为来源）';
    print(`[dev prepare] 仓库已有随包 dsh：${dsh}${advice}`);
    return;
  }
  ensureGitExclude();
  // `copyFileSync` makes no folders, so `runtime` must exist before `bringExecutable` runs.
  for (const name of ['runtime', 'dsh-home']) fs.mkdirSync(installPath(name), { recursive: true });
  bringDsh(source, dsh, options);
  const hasExecutable = bringExecutable(source, Boolean(options.force));
  // Also catches an old `dsh` that was kept, such as a link whose target is gone.
  if (!isFile(agentEntryIn(dsh))) fail(`prepare 后校验失败：${agentEntryIn(dsh)} 不存在`);
  const way = fs.lstatSync(dsh).isSymbolicLink() ? '联接' : '复制';
  const executable = `${path.basename(source.executable)} ${hasExecutable ? '✓' : '缺'}`;
  print(`\n[dev prepare] 完成：dsh ${way} ✓ · ${executable} · dsh-home ✓`);
  print(`[dev prepare] 下一步：${DEV} doctor --slot 1`);
}

function nothingFound(): never {
  const places = dshSources().filter(({ kind }) => kind !== 'working-copy');
  const lines = places.map(({ label, file }) => `  ${label}：${file}`);
  return fail(['找不到可用的 DSH 运行时。', ...lines, '  也可以用 DAVUDOV_DSH_BIN 指向已有的入口文件。'].join('\n'));
}

function bringDsh(source: PrepareSource, dsh: string, { link, force }: Options): void {
  if (isPresent(dsh) && !force) {
    print(`[dev prepare] dsh 已存在：${dsh}（要重建加 --force）`);
    return;
  }
  // A copy that breaks off must neither cost the old one nor pass for a whole one.
  const fresh = installPath('var', 'dsh-new');
  removePath(fresh);
  if (link) {
    print(`[dev prepare] 建目录联接 dsh → ${source.dsh}（本机开发用；打包前建议改成真实复制）`);
    // A link can't be made in a missing folder; `copyTree` sees to the parent itself.
    fs.mkdirSync(path.dirname(fresh), { recursive: true });
    makeJunction(fresh, source.dsh);
  } else {
    print(`[dev prepare] 从「${source.label}」复制 dsh（约 402 MB，一次性）…`);
    copyTree(source.dsh, fresh);
  }
  // The old folder goes only now, with the new one complete, and must go because the rename needs
  // its name.
  if (isPresent(dsh)) {
    print('[dev prepare] 移除旧 dsh …');
    removePath(dsh);
  }
  fs.renameSync(fresh, dsh);
}

/** Gives whether the working copy has the executable now. */
function bringExecutable(source: PrepareSource, force: boolean): boolean {
  // Relies on `runtimeSources` listing the working copy first.
  const own = runtimeSources()[0]!.file;
  const from = isFile(source.executable) ? source.executable : resolveRuntimeNode()?.file;
  // When the source has no executable, the fallback may find the working copy's own file; `from
  // !== own` keeps it from being copied onto itself.
  if (from && from !== own && (force || !isFile(own))) {
    print(`[dev prepare] 复制 ${path.basename(own)}（约 89 MB）…`);
    fs.copyFileSync(from, own);
  }
  if (isFile(own)) return true;
  printLine('warn', `没有找到 ${path.basename(own)}：打包会缺随包 runtime，在仓库里运行不受影响`);
  return false;
}
