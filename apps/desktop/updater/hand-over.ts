import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, isInside, whileFileLocked } from '#common';
import type { InstallRequest } from '../update-install/request.ts';
import type { Context } from './context.ts';
import { type PendingUpdate, readDocument, writeDocument } from './files.ts';
import { forgetRun, type InstallerRun, isAtWork, noteRun } from './installing.ts';

/**
 * Starts the process that installs a waiting update; the client has to end then. False when such a process is at work
 * already: of two starts at the same moment, one hands over.
 */
export async function launchInstaller(context: Context, pending: PendingUpdate): Promise<boolean> {
  const { files, options } = context;
  const { installDir, exeName, healthTimeoutMs } = options;
  const request: InstallRequest = {
    installer: pending.file,
    installDir,
    updatesDir: files.folder,
    exeName,
    targetVersion: pending.targetVersion,
    previousVersion: context.board.status.current,
    waitPid: process.pid,
    healthToken: randomBytes(16).toString('hex'),
    healthTimeoutMs,
    logFile: files.log,
    rollbackDir: files.rollback,
    resultFile: files.result,
    pendingFile: files.pending,
    installerArgs: ['--silent', '--no-launch', '--install-dir', installDir],
  };
  return start(context, request, `准备安装 ${pending.targetVersion}（静默，安装目录 ${installDir}）`);
}

/** Starts it to undo an installation that broke off. False as above. */
export async function launchUndo(context: Context, broken: InstallerRun & { snapshot: string }): Promise<boolean> {
  const before = readDocument(context.files.request) as unknown as InstallRequest;
  const request = { ...before, waitPid: process.pid, undo: broken.snapshot };
  const run = { ...broken, undone: (broken.undone ?? 0) + 1 };
  return start(context, request, `上次安装 ${before.targetVersion} 中断，先恢复原版本`, run);
}

async function start(
  context: Context,
  request: InstallRequest,
  words: string,
  broken?: InstallerRun,
): Promise<boolean> {
  const { files, log, options } = context;
  return whileFileLocked(files.installing, async () => {
    if (isAtWork(files)) return false;
    writeDocument(files.request, request);
    log(words);
    if (broken) noteRun(files, broken);
    else forgetRun(files);
    const child = await (options.spawnInstall?.(request, files.request) ?? spawnInstaller(context));
    const pid = (child as { pid?: unknown } | undefined)?.pid;
    if (typeof pid === 'number') noteRun(files, { ...broken, pid, at: Date.now() });
    return true;
  });
}

async function spawnInstaller({ files, options, env }: Context) {
  const { runtime, script } = copyProgram(files.installer, options);
  const child = spawn(runtime, [script, '--request', files.request], {
    cwd: files.folder,
    env,
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
  });
  await once(child, 'spawn'); // fails with the reason when there is no such program
  child.unref();
  return child;
}

const SCRIPT_FOLDER = path.relative(codeRoot, path.dirname(import.meta.dirname));

/** What the installer's process is made of, below the program's root. */
const MODULES = [
  'package.json',
  'packages/common/src',
  ...['update-install.ts', 'update-install', 'updater'].map((name) => path.join(SCRIPT_FOLDER, name)),
];

/**
 * The process replaces the folder that its own modules lie in, and a system that keeps running programs from being
 * replaced would refuse: a copy of them runs, with the runtime where it lies there too.
 */
function copyProgram(
  place: string,
  { installDir, runtimeExe }: Context['options'],
): { runtime: string; script: string } {
  const folder = path.join(place, String(Date.now())); // an earlier copy may still be closing
  for (const name of MODULES) fs.cpSync(path.join(codeRoot, name), path.join(folder, name), { recursive: true });
  const script = path.join(folder, SCRIPT_FOLDER, 'update-install.ts');
  if (!path.isAbsolute(runtimeExe) || !isInside(installDir, runtimeExe)) return { runtime: runtimeExe, script };
  const runtime = path.join(folder, path.basename(runtimeExe));
  fs.copyFileSync(runtimeExe, runtime, fs.constants.COPYFILE_FICLONE);
  return { runtime, script };
}
