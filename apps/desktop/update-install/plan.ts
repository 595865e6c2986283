/*
 * Carries an update through from request to result: check the request, wait for the client to end,
 * check the disk, take a snapshot, run the installer, start the new version and wait for its
 * health marker. Until the snapshot exists a problem is a refusal, as nothing has been changed.
 * From then on `install` and `comeUp` report a problem as a `Fault`, and `runInstallPlan` answers
 * it with a rollback to the snapshot. `finish` clears up only after success.
 */
import fs from 'node:fs';
import path from 'node:path';
import { describeError, isInside, textOf } from '#common';
import { checkDiskSpaceForInstall } from '../updater/disk.ts';
import { readDocument, updateFiles } from '../updater/files.ts';
import { type Fault, rollback, undo } from './rollback.ts';
import {
  conclude,
  type GivenRequest,
  type InstallOutcome,
  noteProgress,
  prepare,
  type Run,
  refuse,
  waitForClient,
} from './run.ts';
import { appFolder, keepOwnFiles, pruneSnapshots, removeQuietly, takeSnapshot } from './snapshot.ts';
import type { InstallSteps } from './steps.ts';

/** Installs one verified update, and undoes it when the new version doesn't come up. */
export async function runInstallPlan(given: GivenRequest, deps: Partial<InstallSteps> = {}): Promise<InstallOutcome> {
  const { installer, installDir, updatesDir, targetVersion } = given;
  // Returned before `prepare`, so this outcome leaves no progress note or result; the caller
  // recognizes it by its reason.
  if (!installer || !installDir || !updatesDir || !targetVersion) return { ok: false, reason: 'bad_request' };
  const run = prepare(given, deps);
  noteProgress(run);
  // Taken before the installer is looked at, since bringing back the earlier version doesn't need
  // that file.
  if (given.undo) return undo(run, given.undo);
  // An empty relative path means that the installer is the updates folder itself, which is refused
  // too.
  const outside = !isInside(updatesDir, installer) || path.relative(updatesDir, installer) === '';
  if (outside) return refuse(run, 'bad_installer_path', { detail: '安装包不在 updates 目录内' });
  if (!fs.existsSync(installer)) return refuse(run, 'installer_missing');
  await waitForClient(run);
  // Read after the wait, during which the file may have gone; the size is then 0 instead of an
  // exception.
  const installerSize = fs.statSync(installer, { throwIfNoEntry: false })?.size ?? 0;
  const { statfsImpl } = run.steps;
  const disk = await checkDiskSpaceForInstall({ updatesDir, installDir, installerSize, statfsImpl });
  if (!disk.ok) {
    const { need, free, detail } = disk;
    return refuse(run, 'disk', { need, free, ...(detail && { detail }) });
  }
  let snapshot: string;
  try {
    snapshot = snapshotOf(run);
  } catch (error) {
    // A disk that fills up during the copy is reported like one that was too small from the start.
    const full = (error as NodeJS.ErrnoException).code === 'ENOSPC';
    return refuse(run, full ? 'disk' : 'snapshot', { detail: describeError(error) });
  }
  // The snapshot is noted before the installer changes anything.
  noteProgress(run, snapshot);
  // `comeUp` runs only when `install` gave null; a fault there goes straight to the rollback, and
  // the new version isn't started.
  const fault = (await install(run, snapshot)) ?? (await comeUp(run));
  return fault ? rollback(run, snapshot, fault) : finish(run);
}

function snapshotOf({ request, steps }: Run): string {
  const { installDir, rollbackDir, targetVersion, previousVersion } = request;
  const snapshot = takeSnapshot(installDir, rollbackDir, { targetVersion, previousVersion, at: steps.now() });
  steps.log(`已快照 resources/app -> ${snapshot}`);
  return snapshot;
}

async function install({ request, steps }: Run, snapshot: string): Promise<Fault | null> {
  const { installer, installDir, targetVersion } = request;
  const args = request.installerArgs ?? ['--silent', '--no-launch', '--install-dir', installDir];
  steps.log(`运行安装包：${path.basename(installer)} ${args.join(' ')}`);
  const { code, error = '' } = await steps.spawnInstaller(installer, args);
  if (code !== 0) return { reason: 'install_failed', code, detail: error };
  // Exit code 0 isn't enough: the version is read back from the installed files, so an installer
  // that left the old ones in place counts as failed.
  const installedVersion = textOf(readDocument(path.join(appFolder(installDir), 'version.json'))?.version);
  if (installedVersion !== targetVersion) return { reason: 'version_mismatch', installedVersion, targetVersion };
  try {
    keepOwnFiles(installDir, snapshot);
    return null;
  } catch (error) {
    return { reason: 'install_failed', code, detail: describeError(error) };
  }
}

/** Starts the new version and waits until it says that it is well. */
async function comeUp(run: Run): Promise<Fault | null> {
  const { request, steps } = run;
  noteProgress(run);
  const { updatesDir, installDir, exeName, healthToken, targetVersion } = request;
  if (!healthToken) return { reason: 'no_health_token' };
  const marker = path.join(updateFiles(updatesDir).health, `${healthToken}.ok`);
  // A marker left by an earlier attempt with the same token would pass for an answer of the
  // version started now.
  fs.rmSync(marker, { force: true });
  fs.mkdirSync(path.dirname(marker), { recursive: true });
  let pid: number | undefined;
  try {
    const args = ['--updated', '--health-token', healthToken];
    ({ pid } = await steps.launchApp(path.join(installDir, exeName), args, installDir));
  } catch (error) {
    return { reason: 'launch_failed', detail: describeError(error) };
  }
  steps.log(`已启动新版本等待健康检查（${steps.healthTimeoutMs / 1000}s）`);
  const health = await steps.waitForHealth(marker, steps.healthTimeoutMs);
  if (health?.version === targetVersion) return null;
  // The new version may still be running, and has to end before the rollback puts the earlier
  // files back.
  if (pid) await steps.killTree(pid);
  return health
    ? { reason: 'version_mismatch', healthVersion: health.version, targetVersion }
    : { reason: 'health_timeout' };
}

function finish(run: Run): InstallOutcome {
  const { request, steps } = run;
  const { targetVersion, previousVersion, rollbackDir, updatesDir } = request;
  // The result is recorded before anything is removed.
  const result = conclude(run, { status: 'installed', targetVersion, previousVersion, healthVersion: targetVersion });
  for (const file of [request.pendingFile, run.requestFile]) removeQuietly(file);
  pruneSnapshots(rollbackDir);
  const { downloads } = updateFiles(updatesDir);
  for (const name of fs.existsSync(downloads) ? fs.readdirSync(downloads) : []) {
    // With target 1.4.0, a download whose name contains `1.4.0` stays and the others go.
    if (!name.includes(targetVersion)) removeQuietly(path.join(downloads, name));
  }
  steps.log(`安装成功：v${targetVersion}（健康检查通过）`);
  return { ok: true, result };
}
